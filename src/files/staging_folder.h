#pragma once
#include "files/files.h"

namespace files {

// A new folder for what is not finished, gone with the value. Folders of the same prefix that a killed program left
// beside it are removed on the way.
class StagingFolder {
public:
    static std::expected<StagingFolder, Failure> make(const Path& parent, std::string_view prefix);
    StagingFolder(StagingFolder&&) = default;
    StagingFolder& operator=(StagingFolder&&) = delete;
    ~StagingFolder() { if (lock) (void)remove_tree(path); }

    const Path path;

private:
    StagingFolder(Path path, File lock) : path(std::move(path)), lock(std::move(lock)) {}
    File lock;                                                // held by whoever uses the folder
};

}
