#pragma once
#include "base/workers.h"
#include "core/core.h"
#include "net/client.h"
#include "self_update/records.h"
#include "self_update/staged.h"
#include <atomic>

namespace publishing { class BuildUploads; }
namespace uploads { class Uploads; }

namespace self_update {

// The launcher's own updates. It looks for a newer release every quarter of an hour, fetches and checks it, and keeps
// it until the player restarts into it.
class LauncherUpdates {
public:
    struct Surroundings {
        shell::Shell& shell;
        Store& store;
        net::Client& client;
        uploads::Uploads& uploads;
        publishing::BuildUploads& builds;
        Path program;                                         // that an update replaces
        std::function<void()> changed;                        // called without any lock, on the updater's thread
    };
    LauncherUpdates(Surroundings around, const Path& data_folder);

    void work(std::stop_token stop);                          // may wait for an answer until the client's end

    // Looks and fetches soon, unless that goes on already. Nobody waits: what comes of it stands in the status.
    void check();

    // What the updater does, and the first reason why the launcher cannot restart now.
    Result<Status> status();
    // Whether it looks by itself. Each answer pauses what is being fetched.
    Result<> save_update_preferences(bool automatic);

    // Hands the update that is ready to `install`, while nobody looks or fetches. What `install` refuses stays ready,
    // until there is a newer one; otherwise the status stays "installing".
    Result<> install_staged_update(const std::function<Result<>(const StagedUpdate&)>& install);

private:
    enum class Wanted : std::uint8_t {
        nothing,
        by_choice,                                            // by the player's choice that it looks by itself
        by_player,
        newer,                                                // than the update that is ready and was refused
    };

    void want(Wanted wish);
    void run_update_cycle(Wanted wish);
    Result<std::optional<StagedUpdate>> load_update() const;
    Result<> look_and_fetch(Wanted wish);
    Result<> replace_refused(const Release& refused);
    Result<> fetch(Release release, std::uint64_t started, Wanted wish);

    Result<> ensure_restart_possible(const char* library_blocker);
    Result<> check_download_pause(std::uint64_t started);
    template <class F> void change(F&& edit);                 // nothing when the lock is broken
    void mark_ready(const StagedUpdate& update);
    void mark_failed(Error failure);

    const Surroundings around;
    const Path folder;
    Guarded<Status> state{Rank::leaf, "Update state is busy."};
    std::atomic<std::uint64_t> generation = 0;                // raised whenever the preferences are saved
    std::atomic<bool> is_busy = false;                        // looking, fetching or installing
    std::atomic<Wanted> wanted = Wanted::nothing;
    Bell bell;
};

}
