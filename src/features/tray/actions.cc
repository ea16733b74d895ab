/*
 * Carries out the row that the player chose in the tray's menu. `run` finds the action by the
 * row's id and ignores ids it does not know. Pages, chat and the download rows need somebody
 * signed in; otherwise they just bring up the main window. The library lock is never held while a
 * window or page is opened.
 */
#include "tray/actions.h"
#include "account/session.h"
#include "downloads/queue.h"
#include "downloads/waits.h"
#include "launch/state.h"
#include "library/document.h"
#include "preferences/document.h"
#include "storage/game_work.h"
#include "tray/rows.h"
#include "windows/main_window.h"
#include <algorithm>
#include <ranges>

namespace tray {
namespace {

using community::LibrarySection, windows::report_tray_error, windows::reveal_main_window;

// A store that cannot be read counts as nobody signed in.
bool is_signed_in(Store& store) {
    return store.read([](const Core& core) { return core.sessions->signed_in() != nullptr; }).value_or(false);
}

// By quitting. All of this may also go on while nobody is signed in.
bool would_end_something(Store& store) {
    // Looks at download jobs, work on games and launched previews. Other launched games do not
    // count.
    return store.read([](const Core& core) {
        const auto is_running = [](auto& work) { return work.state == storage::WorkState::running; };
        const auto is_preview = [](auto& tracked) { return tracked.launch.is_preview(); };
        return std::ranges::any_of(core.downloads->jobs(), downloads::goes_on, &downloads::Job::status) ||
               std::ranges::any_of(storage::list_game_work(core), is_running) ||
               std::ranges::any_of(core.launch->games | std::views::values, is_preview);
    }).value_or(false);
}

}

// The rows of recent games carry the game's id behind `recent_prefix`; the other ids have to match
// as a whole.
void Actions::run(std::string_view row) const {
    if (row == "tolvu-open") (void)reveal_main_window(shell);
    else if (row == "tolvu-library") open_page(LibrarySection::library);
    else if (row == "tolvu-mods") open_page(LibrarySection::mods);
    else if (row == "tolvu-downloads") open_page(LibrarySection::downloads);
    else if (row == "tolvu-settings") open_page(LibrarySection::settings);
    else if (row == "tolvu-friends") open_friends();
    else if (row == "tolvu-pause") steer_downloads(downloads::ActionForAll::pause);
    else if (row == "tolvu-resume") steer_downloads(downloads::ActionForAll::resume);
    else if (row == "tolvu-quit") quit();
    else if (row.starts_with(recent_prefix)) open_recent_game(row.substr(recent_prefix.size()));
}

void Actions::open_page(community::LibraryTarget page) const {
    if (!is_signed_in(store)) (void)reveal_main_window(shell);
    else if (!pages.open(std::move(page)))
        report_tray_error(shell, "Could not open that page. Open Tolvu and try again.");
}

// When the library does not have the game, or cannot be read, nothing opens and nothing is told.
void Actions::open_recent_game(std::string_view id) const {
    const auto is_there = store.read([&](const Core& core) { return core.library->find(id) != nullptr; });
    if (is_there.value_or(false)) open_page(community::GamePage{std::string(id)});
}

void Actions::open_friends() const {
    if (!is_signed_in(store)) (void)reveal_main_window(shell);
    else if (!chat.open()) report_tray_error(shell, "Could not open Friends & Chat. Please try again.");
}

void Actions::steer_downloads(downloads::ActionForAll action) const {
    if (!is_signed_in(store)) return (void)reveal_main_window(shell);
    // The lock lives only inside this lambda. It has to be gone before `open_page`, which reads
    // the store again.
    const bool is_saved = [&] {
        auto core = store.lock();
        // Nothing was tried, so no failed save is reported; the page opens all the same.
        if (!core) return true;
        auto& queue = *(*core)->downloads;
        if (action == downloads::ActionForAll::pause) return pause_all_jobs(queue).has_value();
        // While offline nothing is resumed, and that is not an error. Pausing works either way.
        return (*core)->preferences->is_offline() || resume_all_jobs(queue, downloads::held_job_ids(**core));
    }();
    if (!is_saved) report_tray_error(shell, "The download queue could not be saved. Open Downloads and try again.");
    open_page(LibrarySection::downloads);
}

// Something may go on, or a text in Friends & Chat not be sent yet: the page asks then.
void Actions::quit() const {
    // Quits at once only if nobody is signed in, nothing would end and no chat window exists. A
    // backup that runs while signed out is enough to bring up the main window instead. The request
    // goes to the page only when that window could be shown.
    if (!is_signed_in(store) && !would_end_something(store) && !shell.window(community::ChatWindow::label)) shell.quit();
    else if (reveal_main_window(shell)) shell.emit("tolvu-request-quit");
}

}
