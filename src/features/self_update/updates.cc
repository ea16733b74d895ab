/*
 * Looks for updates, fetches them and tells how far it is. `work` loops until it is stopped and
 * runs a cycle when a look is due or a wish is left in `wanted`; the cycle takes what is ready or
 * goes from the feeds through fetch to stage_update. The player's calls leave a wish and ring the
 * bell, or install what is ready. `is_busy` keeps a cycle and an installation apart, `state` holds
 * the status under a lock, and a raised `generation` makes a running download pause at its next
 * question.
 */
#include "self_update/updates.h"
#include "base/text.h"
#include "base/turn.h"
#include "base/version.h"
#include "community/chat_window.h"
#include "downloads/fetch_offer.h"
#include "files/look.h"
#include "json/read.h"
#include "marketplace/publishing/builds.h"
#include "overlay/overlay.h"
#include "preferences/document.h"
#include "preferences/online.h"
#include "self_update/blockers.h"
#include "self_update/download.h"
#include "store/state_files.h"

namespace self_update {
namespace {

using namespace std::chrono_literals;

constexpr auto between_looks = 900s;
constexpr auto between_notices = 220ms;
constexpr const char* paused = "paused";                      // the code of a refusal that is no failure

// Unless the player chose otherwise it looks by itself.
bool is_automatic(const Path& folder) {
    const Path settings = folder / store::update_settings.name;
    // Whatever keeps the choice from being read, such as a link in its place or a broken file,
    // counts as automatic.
    if (!check_storage_entry(settings)) return true;
    const auto options = store::read_state_file<Options>(settings, store::update_settings.limit);
    return !options || options->automatic;
}

}

LauncherUpdates::LauncherUpdates(Surroundings surroundings, const Path& data_folder)
    : around(std::move(surroundings)), folder(data_folder / "launcher-updates-v1") {
    change([&](Status& now) {
        now.current_version = program_version;
        now.automatic = is_automatic(folder);
    });
}

// ---- The status

template <class F> void LauncherUpdates::change(F&& edit) {
    // The edit runs under the status lock, so `around.changed()` is called after it and not
    // inside. When the lock cannot be had, the edit is dropped without a word.
    if (auto now = state.lock()) edit(**now);
}

Result<> LauncherUpdates::ensure_restart_possible(const char* library_blocker) {
    if (library_blocker) return fail(library_blocker);
    TRY(around.uploads.hold_for_restart());                   // and let go at once
    TRY(around.builds.hold_for_restart());
    if (around.shell.window(community::ChatWindow::label)) return fail(community::ChatWindow::closes_first);
    if (around.shell.window(overlay::Overlay::window)) return fail(overlay_is_open);
    return {};
}

Result<Status> LauncherUpdates::status() {
    const auto [library_blocker, is_offline] = TRY(around.store.read([](const Core& core) {
        return std::pair(core_restart_blocker(core), core.preferences->is_offline());
    }));
    // What follows alters this copy alone. The kept status goes on holding the real step, so
    // `offline` vanishes from the answer once that mode is left.
    Status now = TRY(state.read([](const Status& now) { return now; }));
    now.offline = is_offline;
    if (!now.error) now.error_code.clear();                   // a pause has one too, and what failed may be over
    if (now.offline && now.status != Step::ready && now.status != Step::installing) now.status = Step::offline;
    if (now.status == Step::installing) return now;           // the restart holds what would be asked
    if (auto possible = ensure_restart_possible(library_blocker); !possible)
        now.restart_blocked = std::move(possible.error().text);
    return now;
}

void LauncherUpdates::mark_ready(const StagedUpdate& update) {
    change([&](Status& now) {
        now.status = Step::ready;
        now.version = update.release.version;
        now.notes = update.release.notes.value_or("");
        now.downloaded = update.package.size();
        now.total = now.downloaded;
        now.error.reset();
    });
}

void LauncherUpdates::mark_failed(Error failure) {
    change([&](Status& now) {
        // A refusal with one of these codes becomes a pause without an error text. Another, such
        // as `no_updater`, becomes an error with text and code.
        const bool is_paused = is_one_of(failure.code, {paused, "offline"});
        now.status = is_paused ? Step::paused : Step::error;
        now.error = is_paused ? std::nullopt : std::optional(std::move(failure.text));
        now.error_code = std::move(failure.code);
    });
}

// ---- What the player asks

void LauncherUpdates::want(Wanted wish) {
    // A wish made during a cycle or an installation is dropped. Otherwise it takes the place of
    // one that was not picked up yet.
    if (is_busy) return;
    wanted = wish;
    bell.ring();
}

void LauncherUpdates::check() { want(Wanted::by_player); }

Result<> LauncherUpdates::save_update_preferences(bool automatic) {
    {
        // The lock spans the write and the change, so the file and the status agree. If the write
        // fails, neither the status nor `generation` is touched.
        auto now = TRY(state.lock());
        TRY(write_storage_file(folder, store::update_settings.name, json::compact(Options{automatic})));
        now->automatic = automatic;
        // A download under way compares this number before each piece and pauses when it has
        // changed, even if the same choice was saved again.
        ++generation;
    }
    if (automatic) want(Wanted::by_choice);
    return {};
}

Result<> LauncherUpdates::install_staged_update(const std::function<Result<>(const StagedUpdate&)>& install) {
    if (is_busy.exchange(true)) return fail("Wait for the updater to finish checking or downloading.");
    const Turn turn{is_busy};
    const auto update = TRY(load_update());
    if (!update) {
        // Set directly, since want drops a wish while `is_busy` is on, as it is here; work picks
        // it up in a later round.
        wanted = Wanted::by_choice;                           // the status may still offer one
        return fail("No downloaded update is ready. Check for updates first.");
    }
    change([](Status& now) { now.status = Step::installing, now.error.reset(); });
    auto installed = install(*update);
    if (!installed) {
        mark_ready(*update);                                  // a release that was refused since has left its own words
        wanted = Wanted::newer;
    }
    return installed;
}

// What a restart leads to: the update that was fetched, or a newer program that the player has installed by hand.
Result<std::optional<StagedUpdate>> LauncherUpdates::load_update() const {
    auto staged = load_staged_update(folder, around.client.endpoints(), around.program);
    if (staged && *staged) return staged;
    auto version = newer_in_place(around.program);
    // With nothing newer in place the staged result goes out as it came, failure included, because
    // look_and_fetch clears the folder on a failure but not on an empty result.
    return version ? std::optional(StagedUpdate{{.version = std::move(*version)}, {}}) : std::move(staged);
}

// ---- Looking and fetching

void LauncherUpdates::work(std::stop_token stop) {
    auto due = steady_now();
    bool was_offline = true;
    auto installed = files::look_of(around.program);
    do {
        const bool is_offline = ::is_offline(around.store).value_or(true);
        const Wanted wish = wanted.exchange(Wanted::nothing);
        const auto program = files::look_of(around.program);  // another when the player has installed one by hand
        // The exchange stands first because `||` stops at the first true operand, and `installed`
        // must be brought up to date in every round.
        const bool is_due = program != std::exchange(installed, program) || steady_now() >= due ||
                            (was_offline && !is_offline);
        if (is_due || wish != Wanted::nothing) {
            run_update_cycle(wish);
            // A wish alone leaves the schedule as it was. But if it comes at 899 s and its cycle
            // lasts 5 s, the look has fallen due meanwhile, and a new 900 s begin instead of a
            // second look at once.
            if (is_due || steady_now() >= due) due = steady_now() + between_looks;
        }
        was_offline = is_offline;
    } while (bell.wait(stop, 2s));
}

void LauncherUpdates::run_update_cycle(Wanted wish) {
    if (is_busy.exchange(true)) return;
    const Turn turn{is_busy};
    try {
        if (auto done = look_and_fetch(wish); !done) mark_failed(std::move(done.error()));
    } catch (const std::exception&) {
        const auto fetched = state.read([](const Status& now) { return now.status == Step::downloading; });
        mark_failed(fetched.value_or(false) ? "The update download was interrupted."
                                            : "Update recovery was interrupted.");
    }
    around.changed();
}

Result<> LauncherUpdates::check_download_pause(std::uint64_t started) {
    if (generation != started) return fail("Update download paused. Check again to retry.", paused);
    return ensure_online(around.store, "Update download paused in offline mode. Check again when online.");
}

Result<> LauncherUpdates::look_and_fetch(Wanted wish) {
    // A check by the player looks even with automatic updates off; the other wishes and a look
    // that is merely due depend on the setting.
    const bool looks = wish == Wanted::by_player ||
                       state.read([](const Status& now) { return now.automatic; }).value_or(false);
    const net::Endpoints& endpoints = around.client.endpoints();
    const auto staged = load_update();
    // An update that is ready ends the cycle here, so the feeds are not asked again unless its
    // installation has failed.
    if (staged && *staged) {
        mark_ready(**staged);
        return wish == Wanted::newer ? replace_refused((*staged)->release) : Result<>();
    }
    if (!staged) TRY(clear_staged_update(folder));            // it is fetched anew
    if (!looks) return change([](Status& now) { now.status = Step::idle; }), Result<>();

    // The number is taken before the feeds are asked and handed on to fetch, so a choice saved at
    // any point in between stops the work.
    const std::uint64_t started = generation;
    TRY(check_download_pause(started));
    change([](Status& now) {
        now.status = Step::checking;
        now.error.reset(), now.version.reset(), now.total.reset();
        now.downloaded = 0;
    });
    around.changed();
    TRY(ensure_updater_available(endpoints, around.program));
    auto release = TRY(find_release(around.client, around.program));
    TRY(check_download_pause(started));
    change([&](Status& now) {
        now.checked_at = now_unix_ms();
        if (!release) now.status = Step::current, now.notes.clear();
    });
    return release ? fetch(std::move(*release), started, wish) : Result<>();
}

// A release that cannot start here would otherwise stand in the way of the one that mends it.
Result<> LauncherUpdates::replace_refused(const Release& refused) {
    const std::uint64_t started = generation;
    // Failures before the fetch are swallowed, so the status stays at the `ready` that mark_ready
    // set. With 1.3.0 refused, an offered 1.4.0 is fetched, and 1.3.0 again is not.
    if (!check_download_pause(started)) return {};
    auto release = find_release(around.client, around.program);
    if (!release || !*release || !is_update(**release, refused.version)) return {};
    return fetch(std::move(**release), started, Wanted::newer);
}

Result<> LauncherUpdates::fetch(Release release, std::uint64_t started, Wanted wish) {
    const auto addresses = TRY(check_release_package(around.client.endpoints(), release));
    change([&](Status& now) {
        now.version = release.version;
        now.notes = release.notes.value_or("");
    });
    std::uint64_t size = 0;                                   // once it is told
    const auto may_go_on = [&]() -> Result<> {
        TRY(check_download_pause(started));
        return files::ensure_free_space(folder.parent_path(), size, "this update");
    };
    // The first call is told at once because `last_notice` starts a second back. With calls at 0,
    // 100 and 250 ms, the one at 100 is held back; the one where `downloaded` equals `total` is
    // told regardless.
    const auto progress = [&, last_notice = steady_now() - 1s](auto downloaded, auto total) mutable {
        size = total.value_or(0);
        change([&](Status& now) { now.downloaded = downloaded, now.total = total; });
        if (steady_now() < last_notice + between_notices && downloaded != total) return;
        last_notice = steady_now();
        around.changed();
    };
    StagedUpdate update{std::move(release), {}};
    const auto download = [&] {
        change([](Status& now) { now.status = Step::downloading; });
        around.changed();
        return download_with_fallback({around.client, update.release, may_go_on, progress}, addresses);
    };
    const std::string offer = update.release.version + ' ' + update.release.signature;
    const auto asker = wish == Wanted::by_player ? downloads::Asker::player : downloads::Asker::launcher;
    update.package = TRY(downloads::fetch_offer(around.store, asker, "launcher", offer, download));
    // Ready is told after both files are written, so that an installation, which loads them from
    // disk, finds what the status offers.
    TRY(stage_update(folder, update));
    mark_ready(update);
    return {};
}

}
