/*
 * Keeps one note in a window of its own above the running game. `pin` checks the note, finds the
 * game's window and the account, then makes or reuses the window and stores both together under
 * the lock of `note`. From then on `follow_game`, a step of the overlay's upkeep, shows, hides,
 * moves or closes the window by what `look_at_game` finds. `arrange` switches between a note that
 * lets clicks through and one that takes them, and `snapshot` hands the content to its page.
 */
#include "overlay/pinned_note.h"
#include "account/session.h"
#include "base/text.h"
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

// Empty when nobody is signed in and also while offline, so going offline ends a pinned note in
// the next round that can read the library.
std::optional<std::string> active_account(const Core& core) {
    const auto* account = core.sessions->signed_in();
    return account && !core.preferences->is_offline() ? std::optional(account->account_key) : std::nullopt;
}

}

const std::string PinnedNote::window = note_window.label;

// The id and the timer are measured in bytes, title and body in characters. Opacity has a lower
// bound of 35 so that the note stays visible.
bool validate_panel(const Panel& panel) {
    return !panel.game_id.empty() && panel.game_id.size() <= 180 && count_characters(panel.title) <= 80 &&
           count_characters(panel.body) <= 12'000 && panel.opacity >= 35 && panel.opacity <= 100 &&
           json::compact(panel.timer).size() <= 512;
}

PinnedNote::PinnedNote(shell::Shell& shell, Store& store, Overlay& overlay)
    : shell(shell), store(store), overlay(overlay) {
    // The step holds `this`, so the upkeep has to be stopped before this object ends.
    overlay.upkeep.add([this] { follow_game(); });
}

Result<> PinnedNote::pin(Panel panel) {
    if (!validate_panel(panel)) return fail("That pinned note is too large or invalid.");
    const auto game = TRY(overlay.game_window());
    auto account = TRY(store.read(active_account));
    if (!account) return fail("Sign in again to pin notes.");
    // Without a game window there is no target, and the next test refuses it just like a window of
    // another game.
    auto target = game ? TRY(overlay.identify(*game)) : std::nullopt;
    if (!target || target->game_id != panel.game_id)
        return fail("Launch a game through Tolvu or attach its running window before pinning a note.");

    auto now = TRY(note.lock());
    // Pinning again over the same game replaces the content but keeps the window's place and
    // whether it is being arranged. Another game, or a window that had to be made anew, places it
    // afresh.
    const bool is_same_game = *now && same_game_target((*now)->target, *target);
    const bool is_new = !shell.window(window);
    if (is_new && !shell.open_window(note_window)) return fail("Could not create the pinned panel.");
    if (is_new || !is_same_game) place_above(*game);
    // Built aside and moved into `now` at the very end, so a failure below leaves the stored note
    // as it was.
    Note next{std::move(*target), std::move(*account), std::move(panel)};
    if (!set_arranging(next, is_same_game && (*now)->arranging)) {
        if (is_new) shell.destroy(window);                    // it would keep the clicks from the game
        return fail("Could not make the panel click-through.");
    }
    // The point makes this a floating division: 35 percent becomes 0.35, where whole numbers would
    // give 0.
    shell.set_ground(window, next.panel.opacity / 100.);
    *now = std::move(next);
    return {};
}

Result<> PinnedNote::unpin() {
    auto now = TRY(note.lock());
    // Note and window go under the same lock, so `follow_game` cannot meet one without the other
    // halfway through.
    now->reset();
    shell.destroy(window);
    return {};
}

void PinnedNote::place_above(const platform::ForeignWindow& game) {
    const auto place = place_note(game.place, note_window.width, note_window.height, shell.monitors());
    if (place) shell.place(window, *place);
}

// The window comes first: when it refuses, neither the flag nor the page changes. The page hears
// of a switch just when the flag really changes, so asking twice for the same state emits one
// event.
bool PinnedNote::set_arranging(Note& pinned, bool on) {
    if (!shell.accept_clicks(window, on)) return false;
    if (std::exchange(pinned.arranging, on) != on) shell.emit("tolvu-pin-mode", on ? "true" : "false");
    return true;
}

Result<> PinnedNote::arrange(bool on) {
    const auto game = TRY(overlay.game_window());
    auto now = TRY(note.lock());
    if (!*now) return fail("Pin a note first.");
    // Switching off has no need of the overlay, so arranging can still be ended once that is
    // closed.
    if (on && !shell.window(Overlay::window)) return fail("Open the overlay to arrange your panel.");
    const auto panel = shell.window(window);
    if (!panel) return fail("The pinned panel is closed.");
    if (!set_arranging(**now, on)) return fail("Could not change pinned panel controls.");
    // Whether the window stays visible is now up to the next round of `follow_game`.
    if (!on) return {};
    if (game && !is_on_screen(panel->place, shell.monitors())) place_above(*game);
    shell.show(window);
    return {};
}

Result<std::optional<PanelSnapshot>> PinnedNote::snapshot() {
    // Takes a copy, so the note's lock is free again before the store is read. Signed out or
    // offline, the account is empty and differs from the note's, which gives nothing.
    const auto pinned = TRY(note.read([](auto& now) { return now; }));
    const auto account = TRY(store.read(active_account));
    if (!pinned || account != pinned->account) return std::nullopt;
    return PanelSnapshot{pinned->panel, pinned->arranging};
}

// The game is in front with any of its windows: it may make the one anew that the note was pinned above. Nothing while
// the library is busy.
std::optional<PinnedNote::Game> PinnedNote::look_at_game(const Note& pinned, const Front& front) {
    if (!overlay.is_enabled()) return Game::ended;
    const auto core = store.try_lock();
    if (!core) return std::nullopt;
    if (active_account(**core) != pinned.account || !is_still_running(pinned.target, **core)) return Game::ended;
    // No window in front, or one that cannot be identified, counts as `behind`: the note hides but
    // is not lost.
    const auto game = front ? overlay.identify(**core, *front).value_or(std::nullopt) : std::nullopt;
    return game && same_game_target(*game, pinned.target) ? Game::in_front : Game::behind;
}

void PinnedNote::follow_game() {
    // While `pin`, `unpin` or `arrange` holds the note, this round is skipped instead of waiting;
    // the next one catches up.
    const auto now = note.try_lock();
    if (!now || !**now) return;
    Note& pinned = ***now;
    const auto panel = shell.window(window);
    const Front front = shell.desktop().front();
    const auto game = look_at_game(pinned, front);
    // A window that was closed takes its note along, even in a round in which the library was
    // busy.
    if (!panel || game == Game::ended) {
        shell.destroy(window);
        return (*now)->reset();
    }
    const auto open = pinned.arranging ? shell.window(Overlay::window) : std::nullopt;
    // With the overlay gone the player has left arranging, so clicks go through to the game again.
    if (pinned.arranging && !open) set_arranging(pinned, false);
    // Below this line `game` has a value, and `in_front` means that `front` has one too, which the
    // call of `covers` needs.
    if (!game) return;                                        // the next round tells
    // A game that fills the screen stays in front below the overlay, whose own buttons the note would cover.
    const bool shows = pinned.arranging ? game == Game::in_front || (open && open->focused)
                                        : game == Game::in_front && !overlay.covers(front->id);
    // Brings back a note whose monitor has gone. While arranging it stays where the player moves
    // it.
    if (shows && !pinned.arranging && !is_on_screen(panel->place, shell.monitors()))
        if (const auto below = overlay.game_window().value_or(std::nullopt)) place_above(*below);
    // Compared with what the window was at the start of the round, so an unchanged state causes no
    // call.
    if (shows != panel->visible) shows ? shell.show(window) : shell.hide(window);
}

}
