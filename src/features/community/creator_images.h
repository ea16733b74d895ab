#pragma once
#include "files/files.h"

namespace community {

// A picture of the player's own for their pages on the web: checked, and as it is, in a data address.
Result<std::string> read_creator_image(const files::Path& path);

}
