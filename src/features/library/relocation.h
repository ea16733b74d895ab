#pragma once
#include "library/records.h"

namespace library {

// The folders of a version, each with the one of the next in which the same lies.
files::RelocatedRoots folders_of_next(const InstalledVersion& old, const InstalledVersion& next);

// Where an earlier version had its program, below its folder, as far as the entry remembers that; else empty.
Path program_of_earlier(const Entry& entry, const Path& root);

// The game's files are there now, whether they were moved or another version took the place of the old one. What the
// entry says of the old folders follows, and it remembers both: that is how launch profiles follow.
void follow_files(Entry& entry, files::RelocatedRoots new_folders);
// The same, and the versions themselves lie there too.
void move_versions(Entry& entry, const files::RelocatedRoots& new_folders);
void move_versions(UninstalledGame& game, const files::RelocatedRoots& new_folders);
// The same while the old folders are still there, however somebody spelled them.
Result<> relocate(Entry& entry, const std::map<Path, Path>& new_folders);

// Arguments that name a path below a folder that was moved, "-data=/old/place" too, name the new place.
std::vector<std::string> rebase_path_arguments(const std::vector<std::string>& arguments,
                                               const files::RelocatedRoots& roots);

// Whether an argument has the path of the folder, or of something in it, however its program reads that.
bool is_named(const std::vector<std::string>& arguments, const Path& folder);

}
