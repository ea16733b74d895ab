#pragma once
#include "downloads/packages.h"

// What a player made in a game's folder moves with him to the next version.
namespace downloads {

// A version of a game on the disk, with the files that its package brought.
struct GameFiles {
    const Path &root, &executable;
    std::span<const OwnedFile> files;
};

// Copies into the new version, which is still being staged, the files that did not come with the old one, and settings
// that were changed. Answers how many.
Result<std::uint64_t> carry_user_files(const GameFiles& old, const GameFiles& next);

bool is_settings_file(const Path& path);

}
