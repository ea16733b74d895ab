#pragma once
#include "core/core.h"
#include "library/records.h"

// The reviewed OpenTTD as the launcher installed it. Its language, its music and the testing build beside it are there
// for this package alone.
namespace engines::openttd {

using files::Path;

inline constexpr std::string_view game_id = "openttd";

// What is recorded of the installed package, while it still is the reviewed one. Reads no files.
Result<const library::InstalledVersion*> reviewed_package(const library::Entry& entry);

// The game in the library, reviewed or not: "Install OpenTTD Stable first."
Result<std::shared_ptr<const library::Entry>> library_entry(const Core& core);
Result<std::shared_ptr<const library::Entry>> reviewed_entry(const Core& core);
// The game's folder, which holds all its versions.
Result<Path> managed_folder(const Core& core);

// Whether a file of the package that was installed in that folder is unchanged.
bool is_as_installed(const Path& root, const files::OwnedFile& file);

}
