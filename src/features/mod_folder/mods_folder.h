#pragma once
#include "files/files.h"
#include "mod_folder/records.h"

namespace catalogue { struct ModAdapter; }

// Where a game's mods lie, and what may be touched there: plain files in plain folders, never links.
namespace mod_folder {

using files::Path;

// The folder `mods` beside a portable game, or else below the user's application data, `data_root`. It is made when
// `create` says so; otherwise it may lack. Without an `install_root` the game's folder is the program's.
Result<Path> resolve_mods_folder(const Path& executable, const std::optional<Path>& install_root, const Path& data_root,
                                 const catalogue::ModAdapter& adapter, bool create);

Result<Path> local_game_folder(const Path& path);             // canonical
Result<Path> ensure_child_folder(const Path& folder, std::string_view name);

// The size of a plain file, or nothing when nothing is there. All else is a conflict.
Result<std::optional<std::uint64_t>> inspect_file(const Path& path);

// Whether a plain file is there and is exactly the pack's. Reads it only when it may have changed since the last time.
Result<bool> file_matches_pack(const Path& path, const Pack& pack);

}
