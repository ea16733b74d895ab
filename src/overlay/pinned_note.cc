/*
 * Keeps one note in a small window over the game it was pinned for. `pin` checks the panel, game
 * and account, then opens or reuses the window and stores the note; `follow_game`, run by the
 * overlay's upkeep, shows, hides or ends it from then on. The note's lock guards both note and
 * window. No method here waits for the store while it holds that lock: `pin` and `snapshot` take
 * the two one after the other, and `has_ended` only tries.
 */
#include "overlay/pinned_note.h"
#include "base/text.h"
#include "community/session.h"
#include "overlay/placement.h"
#include "preferences/document.h"

namespace overlay {

namespace {

const shell::WindowOptions note_window = {
    .label = "game-pin",
    .title = "Tolvu · Pinned note",
    .page = "/pin.html",
    .width = 320,
    .height = 260,
    .least_width = 240,
    .least_height = 180,
    .visible = false,                                         // until the game is in front
    .decorated = false,
    .in_task_bar = false,
    .takes_focus = false,
    .floating = true,
};

// Being offline counts as signed out, so it also hides the snapshot and ends a pinned note.
std::optional<std::string> active_account(const Core& core) {
    const auto* account = core.sessions->signed_in();
    return account && !core.preferences->is_offline() ? std::optional(account->account_key) : std::nullopt;
}

}

const std::string PinnedNote::window = note_window.label;

// The game's id and the timer are measured in bytes, title and body in characters. Opacity is in
// percent, and its lower bound keeps the panel from fading out of sight.
bool validate_panel(const Panel& panel) {
    return !panel.game_id.empty() && panel.game_id.size() <= 180 && count_characters(panel.title) <= 80 &&
           count_characters(panel.body) <= 12'000 && panel.opacity >= 35 && panel.opacity <= 100 &&
           json::compact(panel.timer).size() <= 512;
}

PinnedNote::PinnedNote(shell::Shell& shell, Store& store, Overlay& overlay)
    : shell(shell), store(store), overlay(overlay) {
    // The callback holds a bare `this`, so the object must stay where it is for as long as upkeep
    // can call it.
    overlay.upkeep.add([this] { follow_game(); });
}

Result<> PinnedNote::pin(Panel panel) {
    if (!validate_panel(panel)) return fail("That pinned note is too large or invalid.");
    // The id and pid are looked up again below, because the window may have closed or its id may
    // belong to another program by now.
    const auto [id, pid] = TRY(overlay.game_window());
    auto account = TRY(store.read(active_account));
    if (!account) return fail("Sign in again to pin notes.");
    const auto game = shell.desktop().find(id, pid);
    auto target = game ? TRY(overlay.identify(*game)) : std::nullopt;
    if (!target || target->game_id != panel.game_id)
        return fail("Launch a game through Tolvu or attach its running window before pinning a note.");

    // All that can be refused without touching the window has been checked by here, so a refused
    // panel leaves an earlier note as it was.
    auto now = TRY(note.lock());
    const bool is_new = !shell.window(window);
    if (is_new) {
        auto options = note_window;
        // Only a new window is placed; one that is already open stays where the player moved it.
        options.position = place_note(game->place, options.width, options.height, shell.monitors());
        if (!shell.open_window(options)) return fail("Could not create the pinned panel.");
    }
    // A new note for the same game window keeps the arranging mode, so that an edit does not take
    // the controls away halfway.
    const bool arranging = *now && (*now)->arranging && (*now)->game_window.id == id;
    Note next{std::move(*target), {id, pid}, std::move(*account), std::move(panel)};
    if (!set_arranging(next, arranging)) {
        if (is_new) shell.destroy(window);                    // it would keep the clicks from the game
        return fail("Could not make the panel click-through.");
    }
    // The window takes a fraction: 35 becomes 0.35. This must come before `next` is moved from.
    shell.set_ground(window, next.panel.opacity / 100.);
    *now = std::move(next);
    return {};
}

Result<> PinnedNote::unpin() {
    auto now = TRY(note.lock());
    now->reset();
    shell.destroy(window);
    return {};
}

// The window is changed first, so the flag never claims a mode that the shell refused. The page
// hears of it only when the mode differs from before. The caller holds the note's lock.
bool PinnedNote::set_arranging(Note& pinned, bool on) {
    if (!shell.accept_clicks(window, on)) return false;
    if (std::exchange(pinned.arranging, on) != on) shell.emit("tolvu-pin-mode", on ? "true" : "false");
    return true;
}

Result<> PinnedNote::arrange(bool on) {
    auto now = TRY(note.lock());
    if (!*now) return fail("Pin a note first.");
    // Only switching on needs the overlay; switching off works without it.
    if (on && !shell.window(Overlay::window)) return fail("Open the overlay to arrange your panel.");
    if (!shell.window(window)) return fail("The pinned panel is closed.");
    if (!set_arranging(**now, on)) return fail("Could not change pinned panel controls.");
    if (on) shell.show(window);
    return {};
}

Result<std::optional<PanelSnapshot>> PinnedNote::snapshot() {
    // Copies the note and lets go of its lock before the store is read.
    const auto pinned = TRY(note.read([](auto& now) { return now; }));
    const auto account = TRY(store.read(active_account));
    // Another account's note is reported as no note, not as a failure.
    if (!pinned || account != pinned->account) return std::nullopt;
    return PanelSnapshot{pinned->panel, pinned->arranging};
}

// Runs under the note's lock, so it must not wait for the store. If the store is busy, the note
// lives on until a later round.
bool PinnedNote::has_ended(const Note& pinned) {
    const auto game = shell.desktop().find(pinned.game_window.id, pinned.game_window.pid);
    if (!game || !overlay.is_enabled()) return true;
    const auto core = store.try_lock();
    if (!core) return false;                                  // the next round tells
    if (active_account(**core) != pinned.account) return true;
    // A failure to identify the game counts as no game, and ends the note.
    const auto target = overlay.identify(**core, *game).value_or(std::nullopt);
    return !target || !same_game_target(*target, pinned.target);
}

void PinnedNote::follow_game() {
    // Skips the round when somebody else has the note, rather than hold up the overlay's upkeep.
    const auto now = note.try_lock();
    if (!now || !**now) return;
    Note& pinned = ***now;
    const auto panel = shell.window(window);
    // A panel window that was closed ends the note as well.
    if (!panel || has_ended(pinned)) {
        shell.destroy(window);
        return (*now)->reset();
    }
    const auto open = shell.window(Overlay::window);
    if (pinned.arranging && !open) set_arranging(pinned, false);
    // `front` gives none while a window of the launcher's own has the focus, so arranging needs
    // its own condition below.
    const auto front = shell.desktop().front();
    const bool is_playing = front && front->id == pinned.game_window.id && front->pid == pinned.game_window.pid;
    const bool shows = is_playing || (pinned.arranging && open->focused);
    // The shell is called only on a change, not in every round.
    if (shows != panel->visible) shows ? shell.show(window) : shell.hide(window);
}

}
