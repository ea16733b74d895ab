/*
 * Makes, removes and sweeps up temporary folders whose use is shown by a lock on the folder
 * itself. The lock lasts as long as any process holds the inherited descriptor, so a browser can
 * outlive the player and still keep its folder.
 */
#include "web_gaming/private_folder.h"
#include "base/clock.h"
#include "platform/processes.h"
#include <cstdlib>
#include <fcntl.h>
#include <sys/file.h>
#include <thread>

namespace web_gaming {

using namespace std::chrono_literals;

namespace {

constexpr std::string_view prefix = "tolvu-private-player-";

// Close-on-exec matters for the heir: with this descriptor inherited, it would keep alive the very
// lock it waits for.
files::File open_folder(const files::Path& path) {
    return files::File(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

// Whoever is killed removes nothing. So a program of its own waits until neither the player nor its browser holds the
// folder, and deletes what there still is.
void leave_to_heir(const files::Path& folder) {
    (void)platform::Process::start({"flock", {folder, "rm", "-rf", folder}});
}

}

void remove_abandoned_private_folders() {
    files::Failure failure;
    const files::Path parent = std::filesystem::temp_directory_path(failure);
    for (std::filesystem::directory_iterator entry(parent, failure), end; entry != end; entry.increment(failure)) {
        if (!entry->path().filename().native().starts_with(prefix)) continue;
        const files::File folder = open_folder(entry->path());
        // Getting the lock without waiting proves that nobody uses the folder. It stays held
        // during the removal.
        if (folder && ::flock(folder.fd(), LOCK_EX | LOCK_NB) == 0) (void)files::remove_tree(entry->path());
    }
}

Result<PrivateFolder> PrivateFolder::make() {
    files::Failure failure;
    const files::Path parent = std::filesystem::temp_directory_path(failure);
    while (true) {
        std::string path = (parent / prefix).native() + "XXXXXX";
        if (failure || !::mkdtemp(path.data())) return fail("Could not create private browser storage.");
        files::File lock = open_folder(path);
        if (!lock && errno != ENOENT) return fail("Could not create private browser storage.");
        // The sweep of another launcher can delete the folder before it is opened or before it is
        // locked. In both cases the loop starts over with a new name.
        if (lock && ::flock(lock.fd(), LOCK_EX) == 0 && files::kind_of(path) == files::Kind::folder) {
            leave_to_heir(path);
            return PrivateFolder(std::move(path), std::move(lock));
        }
        // A launcher that started took it for abandoned before it was locked.
    }
}

Result<> PrivateFolder::remove() const {
    // remove_tree gives a failure while something is left, so this retries every 100 ms for about
    // five seconds.
    for (const auto patience = steady_now() + 5s; files::remove_tree(path); std::this_thread::sleep_for(100ms))
        if (steady_now() > patience) return fail("Could not remove the private browser session directory.");
    return {};
}

}
