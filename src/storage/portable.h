#pragma once
#include "library/records.h"

namespace storage {

// The package that a portable backup of the version would name in place of the game's own files. Only exact builds that
// somebody has reviewed can be fetched again on another computer.
Result<catalogue::ReleaseAsset> portable_package(std::string_view game, const library::InstalledVersion& version);

}
