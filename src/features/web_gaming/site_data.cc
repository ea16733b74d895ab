/*
 * Finds, locks and deletes the folders in which the browser keeps site data. The lock is a file
 * beside the folder, not in it, so it can be held while the whole folder is deleted. Clearing
 * takes the lock like a browser does and gives up after two seconds.
 */
#include "web_gaming/site_data.h"
#include "base/clock.h"
#include "base/text.h"
#include <sys/file.h>
#include <sys/stat.h>
#include <thread>

namespace web_gaming {
namespace {

// Appends to the last name without a separator: "games/a" gives "games/a.lock".
files::Path lock_of(files::Path folder) { return folder += ".lock"; }

// Tells whether the path still names the opened file, by inode. `lstat` looks at a link itself,
// not at its target.
bool lies_at(const files::Path& path, const files::File& file) {
    struct stat here{}, there{};
    return ::fstat(file.fd(), &here) == 0 && ::lstat(path.c_str(), &there) == 0 && here.st_ino == there.st_ino;
}

}

Result<files::Path> site_data_folder(const files::Path& data_folder, std::string_view id) {
    // The id becomes a folder name, so it is checked before it joins the path. The browser's
    // shared session is let through by name.
    if (id != browser_session && !is_game_id(id)) return fail("Invalid browser storage identifier.");
    return data_folder / "browser-games" / id;
}

Result<files::File> lock_site_data(const files::Path& folder, std::chrono::milliseconds patience) {
    // One deadline for all rounds of the loop, also those that start over with a new lock file.
    const auto end = steady_now() + patience;
    if (files::make_folders(folder.parent_path())) return fail("its folder cannot be made.");
    while (true) {
        auto lock = files::create(lock_of(folder), false, 0600);
        if (!lock) return fail("its folder cannot be locked.");
        // The lock is tried without blocking, every 20 ms, since a blocking `flock` could outlast
        // the patience.
        for (; ::flock(lock->fd(), LOCK_EX | LOCK_NB) != 0; std::this_thread::sleep_for(std::chrono::milliseconds(20)))
            if (steady_now() > end) return fail("another browser still uses its folder.");
        // Whoever held it may have deleted it with the site data: then it keeps nobody out any more.
        if (lies_at(lock_of(folder), *lock)) return std::move(*lock);
    }
}

Result<> clear_browser_storage(const files::Path& data_folder, std::string_view id) {
    const files::Path folder = TRY(site_data_folder(data_folder, id));
    if (files::is_link(folder.parent_path())) return fail("Browser storage folder cannot be a link.");
    if (files::is_link(folder)) return fail("Browser session folder cannot be a link.");
    // Nothing stored counts as cleared, and no lock file is made for it.
    if (files::kind_of(folder) == files::Kind::missing) return {};
    const auto lock = lock_site_data(folder, std::chrono::seconds(2));
    if (!lock || files::remove_tree(folder))
        return fail("Close the active browser window before clearing its stored site data.");
    (void)files::remove(lock_of(folder));
    return {};
}

}
