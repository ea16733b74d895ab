/*
 * Makes folders that are marked as in use by a `flock` on the folder itself. The system drops that
 * lock when its holder dies, so a folder whose lock can be had at once is abandoned and may be
 * removed.
 */
#include "files/staging_folder.h"
#include <fcntl.h>
#include <sys/file.h>

namespace files {
namespace {

File open_folder(const Path& path) {
    return File(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

void remove_abandoned(const Path& parent, std::string_view prefix) {
    Failure failure;
    for (std::filesystem::directory_iterator entry(parent, failure), end; entry != end; entry.increment(failure)) {
        const std::string name = entry->path().filename();
        // Only the prefix with exactly six more characters counts, so a longer name that begins
        // alike is left alone.
        if (!name.starts_with(prefix) || name.size() != prefix.size() + 6) continue;
        const File folder = open_folder(entry->path());
        if (folder && ::flock(folder.fd(), LOCK_EX | LOCK_NB) == 0) (void)remove_tree(entry->path());
    }
}

}

std::expected<StagingFolder, Failure> StagingFolder::make(const Path& parent, std::string_view prefix) {
    remove_abandoned(parent, prefix);
    while (true) {
        auto made = make_fresh_folder(parent, prefix);
        if (!made) return std::unexpected(made.error());
        File lock = open_folder(*made);
        if (!lock && errno != ENOENT) return std::unexpected(Failure(errno, std::system_category()));
        if (lock) (void)::flock(lock.fd(), LOCK_EX);
        // A lock can also be had on a folder that was removed after it was opened, so the path is
        // checked again under the lock.
        if (lock && kind_of(*made) == Kind::folder) return StagingFolder(std::move(*made), std::move(lock));
        // Someone else took it for abandoned before it was locked.
    }
}

}
