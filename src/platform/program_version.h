#pragma once
#include "files/files.h"

namespace platform {

// What a launcher's program answers to `--version`. Nothing when it cannot start here, or takes longer than ten
// seconds.
std::optional<std::string> version_of(const files::Path& program);

}
