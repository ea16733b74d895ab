/*
 * Finds the two folders in which a game's versions begin to differ, and carries paths over from
 * one to the other.
 */
#include "files/version_folders.h"
#include "files/guards.h"
#include "files/known_paths.h"

namespace files {

VersionFolders version_folders(const Path& old_program, const Path& next_program) {
    if (old_program.empty() || next_program.empty()) return {};         // not known: all keeps its path
    VersionFolders folders{old_program.parent_path(), next_program.parent_path()};
    const auto end_alike = [&] {
        return is_same_path(folders.old.filename().native(), folders.next.filename().native());
    };
    // Stops at the first pair of names that differ, or at the root: "boats-1/bin" and
    // "boats-2/bin" give "boats-1" and "boats-2".
    while (folders.old.has_filename() && end_alike())
        folders = {folders.old.parent_path(), folders.next.parent_path()};
    return folders;
}

Path place_in_next(const VersionFolders& folders, const Path& place) {
    const auto inside = path_inside(folders.old, place);
    if (!inside) return place;
    // Joining an empty path would leave a "/" at the end.
    return inside->empty() ? folders.next : folders.next / *inside;
}

}
