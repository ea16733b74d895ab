/*
 * Remembers the folders of added files, except the program's folder and those above it, and tells
 * whether another file's folder is, holds or lies in one of them.
 */
#include "files/whole_folders.h"
#include "files/guards.h"

namespace files {

bool WholeFolders::is_shared(const Path& folder) const { return path_inside(folder, shared).has_value(); }

void WholeFolders::add(const Path& file) {
    if (const Path folder = file.parent_path(); !is_shared(folder)) folders.insert(folder);
}

bool WholeFolders::have(const Path& file) const {
    const Path own = file.parent_path();
    if (is_shared(own)) return false;
    // Paths are ordered name by name, so looking at this one entry is enough.
    const auto below = folders.lower_bound(own);              // what lies in a folder comes after it
    if (below != folders.end() && path_inside(own, *below)) return true;
    for (Path folder = own; !is_shared(folder); folder = folder.parent_path())
        if (folders.contains(folder)) return true;
    return false;
}

}
