#pragma once
#include "files/files.h"

namespace platform {

// For what must not stay: a new folder among the temporary ones, gone with the value. When the launcher is killed, it
// goes as soon as no program uses it any more.
class PrivateFolder {
public:
    enum class Of : std::uint8_t { browser, clip };           // what its name tells
    static std::optional<PrivateFolder> make(Of what);        // nothing where there is no room
    PrivateFolder(PrivateFolder&&) = default;
    PrivateFolder& operator=(PrivateFolder&&) = delete;
    ~PrivateFolder() { if (lock) (void)files::remove_tree(path); }

    // Patiently: a program's last processes may hold on to it for a moment.
    bool remove() const;
    int descriptor() const { return lock.fd(); }              // a program that inherits it uses the folder too

    const files::Path path;

private:
    PrivateFolder(files::Path path, files::File lock) : path(std::move(path)), lock(std::move(lock)) {}
    files::File lock;                                         // held by whoever uses the folder
};

// Those that nobody uses any more: the computer may have gone off in between.
void remove_abandoned_private_folders();

}
