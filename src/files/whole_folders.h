#pragma once
#include "files/files.h"
#include <set>

namespace files {

// Folders of which no file comes or goes alone: parts of two worlds in one folder would be none. All paths lie below one
// version of a game. In its program's folder and those above it everybody has files, so these never count.
class WholeFolders {
public:
    explicit WholeFolders(const Path& program) : shared(program.parent_path()) {}
    void add(const Path& file);                               // with its folder
    // Whether the file's folder is one of them, or one of the two lies in the other.
    bool have(const Path& file) const;

private:
    bool is_shared(const Path& folder) const;

    Path shared;
    std::set<Path> folders;
};

}
