/*
 * Makes temporary folders that are locked for as long as they are used, and deletes those that
 * nobody holds. The lock on the open folder is what all parts share: make takes it, programs may
 * inherit its descriptor, and both the waiting helper and the clean-up delete only after getting
 * it.
 */
#include "platform/private_folder.h"
#include "base/clock.h"
#include "base/text.h"
#include "platform/processes.h"
#include <algorithm>
#include <cstdlib>
#include <fcntl.h>
#include <sys/file.h>
#include <thread>

namespace platform {

using namespace std::chrono_literals;

namespace {

// In the order of PrivateFolder::Of, whose value is the index.
constexpr std::string_view prefixes[] = {"tolvu-private-player-", "tolvu-profile-video-"};

files::File open_folder(const files::Path& path) {
    return files::File(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

// Whoever is killed removes nothing. So a program of its own waits until nobody holds the folder, and deletes what there
// still is.
void leave_to_heir(const files::Path& folder) {
    (void)Process::start({"flock", {folder, "rm", "-rf", folder}});
}

}

void remove_abandoned_private_folders() {
    files::Failure failure;
    const files::Path parent = std::filesystem::temp_directory_path(failure);
    for (std::filesystem::directory_iterator entry(parent, failure), end; entry != end; entry.increment(failure)) {
        const std::string name = entry->path().filename();
        if (std::ranges::none_of(prefixes, [&](auto prefix) { return is_temporary_name(name, prefix); })) continue;
        const files::File folder = open_folder(entry->path());
        // Does not wait: a folder that is still held is passed over. The lock is kept until the
        // tree is gone.
        if (folder && ::flock(folder.fd(), LOCK_EX | LOCK_NB) == 0) (void)files::remove_tree(entry->path());
    }
}

std::optional<PrivateFolder> PrivateFolder::make(Of what) {
    files::Failure failure;
    const files::Path parent = std::filesystem::temp_directory_path(failure);
    while (true) {
        std::string path = (parent / prefixes[std::size_t(what)]).native() + "XXXXXX";
        if (failure || !::mkdtemp(path.data())) return std::nullopt;
        files::File lock = open_folder(path);
        // ENOENT means that a clean-up deleted the new folder before it was opened; then another
        // is made.
        if (!lock && errno != ENOENT) return std::nullopt;
        // Getting the lock may mean waiting for a clean-up that then deletes the folder, so it
        // must still be there afterwards.
        if (lock && ::flock(lock.fd(), LOCK_EX) == 0 && files::kind_of(path) == files::Kind::folder) {
            leave_to_heir(path);
            return PrivateFolder(std::move(path), std::move(lock));
        }
        // A launcher that started took it for abandoned before it was locked.
    }
}

bool PrivateFolder::remove() const {
    // Tries again every 100 ms while deleting fails, and gives up after five seconds.
    for (const auto patience = steady_now() + 5s; files::remove_tree(path); std::this_thread::sleep_for(100ms))
        if (steady_now() > patience) return false;
    return true;
}

}
