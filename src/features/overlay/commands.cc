/*
 * Lets the windows of the app call the overlay and its pinned note. Several functions merely pass
 * the call on; the overview and the pin commands decide something themselves. The rows at the end
 * say which window may call a command, what another one is told, and whether the command runs at
 * once or as a task.
 */
#include "account/session.h"
#include "desktop_api/service.h"
#include "overlay/overlay.h"
#include "overlay/overview.h"
#include "overlay/pinned_note.h"

using namespace commands;

namespace {

using overlay::Overlay, overlay::PinnedNote;

Result<> overlay_close(Overlay& overlay) { return overlay.close(); }
Result<overlay::Status> overlay_status(Overlay& overlay) { return overlay.status(); }
Result<overlay::Status> overlay_arm_window(Overlay& overlay) { return overlay.arm_window(); }
Result<overlay::Context> overlay_context(Overlay& overlay) { return overlay.context(); }
Result<overlay::Status> overlay_configure(Overlay& overlay, overlay::Config config) {
    return overlay.configure(config);
}
Result<> overlay_preview(Overlay& overlay) { return overlay.toggle_overlay(true); }

struct NoGame { bool preview = true; static const json::Record table; };
struct GameOver { bool ended = true; static const json::Record table; };
struct AttachedGame { bool attached = true; std::string title; static const json::Record table; };
// What the overlay shows in place of, or as, the overview. The first three carry a flag that is
// true by default and named differently in each, so the answer itself shows which case it is.
struct Shown : std::variant<NoGame, GameOver, AttachedGame, overlay::Overview> {
    using variant::variant;
    static const json::Choice table;
};
constinit const json::Record NoGame::table = {"NoGame", json::strict, {json::required("preview", &NoGame::preview)}};
constinit const json::Record GameOver::table = {"GameOver", json::strict, {json::required("ended", &GameOver::ended)}};
constinit const json::Record AttachedGame::table = {"AttachedGame", json::strict, {
    json::required("attached", &AttachedGame::attached), json::required("title", &AttachedGame::title)}};
constinit const json::Choice Shown::table = {"Shown", "", "", {}};

// Goes from the target to one of four answers: no target gives `NoGame`, one that is no longer
// found gives `GameOver`, an attached game gives only its title, and any other gets the full
// overview.
Result<Shown> overlay_overview(Overlay& overlay, shell::Shell& shell, Core& core, desktop_api::Service& tools) {
    const auto game = TRY(overlay.target());
    // Comes before the first answer, so even the preview without a game needs a live account.
    if (!account::live_caller(core))
        return fail("Reconnect your Tolvu account to view game progress.");
    if (!game) return NoGame();
    // The target may date from earlier, so it is looked up anew. From here on only `now` is used,
    // not `game`.
    const auto now = overlay::refresh_game_target(*game, core, shell.desktop());
    if (!now) return GameOver();
    if (now->kind == overlay::GameTarget::Kind::attached)
        return AttachedGame{.title = now->title};
    auto overview = overlay::game_overview(core, *now);
    // Added afterwards, because `game_overview` is not given the service that knows the panels.
    overview.plugin_panels = tools.integration_panels_for_game(core, now->game_id);
    return overview;
}

// Leaving out the panel is how a caller unpins the note.
Result<> overlay_pin_set(PinnedNote& note, std::optional<overlay::Panel> panel) {
    return panel ? note.pin(std::move(*panel)) : note.unpin();
}
Result<> overlay_pin_arrange(PinnedNote& note, const Window& window, bool arranging) {
    // The row lets the pinned window call this too, but only to end arranging; starting it is left
    // to the overlay. With `arranging` false, both windows get through.
    if (arranging && window.label != Overlay::window) return fail("Arrange the panel from the overlay.");
    return note.arrange(arranging);
}
Result<std::optional<overlay::PanelSnapshot>> overlay_pin_snapshot(PinnedNote& note) { return note.snapshot(); }

// The names after the way of running are the arguments that the caller sends; the overlay, the
// note, the core and the window are not among them. Each row that runs as a task also has a
// message for when it is interrupted. `overlay_status` is the one row that is not bound to a
// window.
constexpr Command rows[] = {
    command<overlay_arm_window>("overlay_arm_window", Run::at_once)
        .only("main", "Attach a game from your library settings."),
    command<overlay_close>("overlay_close", Run::at_once)
        .only("game-overlay", "Close the overlay from its own controls.").with(Needs::nothing),
    command<overlay_configure>("overlay_configure", Run::task, "config")
        .only("main", "Change overlay settings in your library.")
        .when_interrupted("Overlay settings were interrupted."),
    command<overlay_context>("overlay_context", Run::at_once)
        .only("game-overlay", "This context belongs to the overlay."),
    command<overlay_overview>("overlay_overview", Run::at_once)
        .only("game-overlay", "Open your game overview in the overlay."),
    command<overlay_pin_arrange>("overlay_pin_arrange", Run::task, "arranging")
        .only("game-overlay", "game-pin", "Arrange the panel from the overlay.")
        .when_interrupted("Moving the pinned panel was interrupted."),
    command<overlay_pin_set>("overlay_pin_set", Run::task, "panel")
        .only("game-overlay", "Pin notes from the game overlay.")
        .when_interrupted("Updating the pinned panel was interrupted."),
    command<overlay_pin_snapshot>("overlay_pin_snapshot", Run::task)
        .only("game-pin", "This note belongs to the pinned panel.")
        .when_interrupted("Reading the pinned panel was interrupted."),
    command<overlay_preview>("overlay_preview", Run::task)
        .only("main", "Preview the overlay from your library.")
        .when_interrupted("Opening the overlay was interrupted."),
    command<overlay_status>("overlay_status", Run::at_once).in_chat(),
};

}

// A constant at namespace scope is visible only in its own source file unless it was declared
// `extern` before, so this declaration is what lets others link to the table.
extern const std::span<const Command> overlay_commands;
constinit const std::span<const Command> overlay_commands = rows;
