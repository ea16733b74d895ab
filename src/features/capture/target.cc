/*
 * Ties a capture to one account and one run of a game, and tells later whether both still hold.
 * Resolving fills a target from the window the player is at; the checks then compare that target
 * with the present account, windows, overlay and store, and change nothing in it.
 */
#include "capture/target.h"
#include "account/session.h"
#include "base/digest.h"

namespace capture {

using overlay::GameTarget;
using platform::ForeignWindow;

Result<std::string> capture_owner(State& state) {
    const auto status = TRY(state.account.account_status());
    if (status.phase != account::AccountStatus::Phase::signed_in || !status.account_key)
        return fail("Sign in to use your captures.");
    // The same key gives the same mark, so a target can be compared with an account without
    // holding its key.
    return sha256_hex(*status.account_key);
}

Result<> check_capture_owner(State& state, std::string_view owner) {
    // Being signed out, or a status that cannot be had, fails here just as another account does.
    if (const auto now = capture_owner(state); now && *now == owner) return {};
    return fail("Your Tolvu account changed. Reopen Recordings.");
}

Result<CaptureTarget> resolve_capture_target(State& state, Seen seen) {
    CaptureTarget target{.owner = TRY(capture_owner(state))};
    std::optional<ForeignWindow> window;
    if (seen == Seen::in_front) window = state.shell.desktop().front();
    else window = TRY(state.overlay.game_window());

    // The lock lasts until the return, so the caller and the game are judged under the same hold
    // of the store.
    const auto core = TRY(state.store.lock());
    if (!account::live_caller(*core)) return fail("Sign in to use your captures.");
    auto game = window ? TRY(state.overlay.identify(*core, *window)) : std::nullopt;
    if (!game) return fail("Launch a game through Tolvu or attach its running window before capturing.");
    target.graphics_capture = game->kind == GameTarget::Kind::attached || game->is_browser_game;
    target.game_session = std::move(*game);
    target.window = window->id;
    target.process_id = window->pid;
    return target;
}

bool capture_session_valid(State& state, const CaptureTarget& target) {
    if (state.end.stop_requested() || !check_capture_owner(state, target.owner)) return false;
    // Id and process must both match: a window id that another process has taken since does not
    // pass.
    const auto window = state.shell.desktop().find(target.window, target.process_id);
    if (!window || !state.overlay.is_enabled()) return false;
    const auto core = state.store.lock();
    if (!core || !account::live_caller(**core)) return false;
    const auto game = state.overlay.identify(**core, *window);
    return game && *game && same_game_target(**game, target.game_session);
}

bool target_in_foreground(State& state, const CaptureTarget& target) {
    const auto front = state.shell.desktop().front();
    // An overlay that is still opening over the game already counts as covering it.
    return front && front->id == target.window && front->pid == target.process_id &&
           !state.overlay.covers(target.window) && !state.overlay.barrier.is_opening_over(target.window);
}

bool is_in_overlay(State& state, const CaptureTarget& target) {
    const auto open = state.shell.window(overlay::Overlay::window);
    const auto front = state.shell.desktop().front();         // the game, when he clicks its frame beside the overlay
    return open && (open->focused || (front && front->id == target.window)) && state.overlay.covers(target.window);
}

}
