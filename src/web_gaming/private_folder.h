#pragma once
#include "files/files.h"

namespace web_gaming {

// Where a private session keeps what its pages save: a new folder among the temporary ones, gone with the value. When
// the player is killed, it goes as soon as the browser has ended.
class PrivateFolder {
public:
    // "Could not create private browser storage."
    static Result<PrivateFolder> make();
    PrivateFolder(PrivateFolder&&) = default;
    PrivateFolder& operator=(PrivateFolder&&) = delete;
    ~PrivateFolder() { if (lock) (void)files::remove_tree(path); }

    // Patiently: the browser's last processes may hold on to it for a moment.
    Result<> remove() const;
    int descriptor() const { return lock.fd(); }              // a program that inherits it uses the folder too

    const files::Path path;

private:
    PrivateFolder(files::Path path, files::File lock) : path(std::move(path)), lock(std::move(lock)) {}
    files::File lock;                                         // held by whoever uses the folder
};

// Those that nobody uses any more: the computer may have gone off in the middle of a session.
void remove_abandoned_private_folders();

}
