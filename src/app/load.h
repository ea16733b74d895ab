#pragma once
#include "core/core.h"

namespace app {

// What the features remember, read one file after the other. The first that cannot be read ends the start.
Result<Core> load(const files::Path& data_folder);

}
