#pragma once
#include "files/files.h"

namespace files {

// Two versions of a game lie in folders of their own, and the folder in a package often bears the version, too. These are
// the two below their versions in which everything has the same place: "boats-1" and "boats-2".
struct VersionFolders { Path old, next; };

// Found by where the programs lie below their versions. Names with which both ways there end say nothing:
// "boats-1/bin/boats.exe" and "boats-2/bin/boats.exe".
VersionFolders version_folders(const Path& old_program, const Path& next_program);

// Where a place of the old version is in the next one, both below their versions. What lies elsewhere keeps its path.
Path place_in_next(const VersionFolders& folders, const Path& place);

}
