/*
 * Answers the upscaler commands of the overlay and of the library pages. The overlay's handlers
 * ask for a signed-in account, find the game under the overlay and reply with a `SessionState`;
 * the library's reply with a `Status`. Handlers that take `Core` work on it directly, while those
 * that take `Store` lock it themselves and let go before a start or an installation. The table at
 * the end ties each handler to its name and arguments.
 */
#include "account/session.h"
#include "launch/state.h"
#include "launch/tracking.h"
#include "preferences/online.h"
#include "upscaler/automatic.h"
#include "web_gaming/settings.h"
#include "web_gaming/tuning.h"

using namespace commands;

namespace upscaler {
namespace {

using std::optional, std::string;
using Byte = optional<std::uint8_t>;
using overlay::Overlay;

constexpr const char* offline =
    "Enable online features in Settings before downloading the verified NVIDIA Streamline SDK.";

Result<> check_signed_in(const Core& core) {
    return account::live_caller(core) ? Result<>() : fail("Sign in to use your overlay controls.");
}

// ---- in the overlay

Result<SessionState> session_state(Upscaler& upscaler, Overlay& overlay, const Core& core) {
    // Having no window, or one that belongs to no known game, is no failure: the target fields
    // then keep their defaults and the page still gets hardware, session and profile.
    SessionState now{.upscaler = TRY(upscaler.upscaler_status()), .profile = core.web_gaming->stored->profile};
    const auto window = TRY(overlay.game_window());
    const auto game = window ? TRY(overlay.identify(core, *window)) : std::nullopt;
    if (!game) return now;
    now.target_available = true;
    now.target_game_id = game->game_id;
    now.target_title = game->title;
    const auto& active = now.upscaler.active;
    // Either the ids agree or the session draws this very window. The second test needs both pid
    // and window id to match, and finds a session that runs under another game id.
    now.attached_to_current =
        active && (active->game_id == game->game_id ||
                   (active->target_pid == window->pid && active->target_hwnd == std::int64_t(window->id)));
    return now;
}

// The picture changes at once. Where that cannot be kept for the next time, the overlay says nothing.
void use_profile(Upscaler& upscaler, Core& core, const GpuProfile& next, bool with_sharpness = true) {
    upscaler.push_profile(next, with_sharpness);
    // The comparison spares a write when nothing was changed.
    if (next != core.web_gaming->stored->profile) (void)replace_web_gaming_profile(*core.web_gaming, next);
}

Result<SessionState> overlay_upscaler_status(Upscaler& upscaler, Overlay& overlay, Core& core) {
    TRY(check_signed_in(core));
    return session_state(upscaler, overlay, core);
}

Result<SessionState> overlay_upscaler_tune(Upscaler& upscaler, Overlay& overlay, Core& core, Byte sharpness,
                                           optional<NeuralPreset> preset, Byte intensity, Byte local_tone,
                                           Byte structure, Byte skin_hud_protect, optional<bool> split) {
    TRY(check_signed_in(core));
    // Tuning starts from the stored profile, and the values are passed by position, so their order
    // must be the one that `tuned` expects. The last argument tells `push_profile` whether this
    // call brought a sharpness at all.
    use_profile(upscaler, core,
                web_gaming::tuned(core.web_gaming->stored->profile,
                                  {sharpness, preset, intensity, local_tone, structure, skin_hud_protect, split}),
                sharpness.has_value());
    return session_state(upscaler, overlay, core);
}

Result<> start_over_game(Upscaler& upscaler, Overlay& overlay, Store& store, optional<QualityPreset> preset,
                         Byte sharpness) {
    // The lock is held from here to `release`, so that the account, the game and the profile are
    // read from one state.
    auto core = TRY(store.lock());
    TRY(check_signed_in(*core));
    const auto window = TRY(overlay.game_window());
    const auto game = window ? TRY(overlay.identify(*core, *window)) : std::nullopt;
    if (!game)
        return fail("Launch a game through Tolvu or attach its running window before enabling super-resolution.");
    GpuProfile profile = web_gaming::tuned(core->web_gaming->stored->profile, {.sharpness = sharpness});
    // Without a preset the stored one stays. The profile is then put to use before the session
    // starts, so a changed profile is kept even if the start fails.
    profile.quality_preset = preset.value_or(profile.quality_preset);
    use_profile(upscaler, *core, profile);
    Target target = target_of(*core, game->game_id, game->program);
    // `target_of` took the title from the library; the one that the overlay recognised replaces
    // it.
    target.title = game->title;
    // All that is used below is a local copy. Starting a session with the lock still held would
    // keep others from the store meanwhile.
    core.release();
    TRY(upscaler.start_session(std::move(target), *window, wish_of(profile)));
    return {};
}

Result<SessionState> overlay_upscaler_toggle(Upscaler& upscaler, Overlay& overlay, Store& store, bool enabled,
                                             optional<QualityPreset> preset, Byte sharpness) {
    // A failed start returns its error instead of a state. When switching off, preset and
    // sharpness are ignored. The lock is taken afresh for the answer, as `start_over_game` has
    // given its own back.
    if (enabled) TRY(start_over_game(upscaler, overlay, store, preset, sharpness));
    else upscaler.stop_session();
    return session_state(upscaler, overlay, *TRY(store.lock()));
}

Result<SessionState> overlay_install_streamline(Upscaler& upscaler, Overlay& overlay, Store& store,
                                                std::stop_token stop) {
    TRY(ensure_online(store, offline));
    // This lock lives only for the one statement, so the installation on the next line runs
    // without it.
    TRY(check_signed_in(*TRY(store.lock())));
    TRY(upscaler.install_streamline_guarded(stop));
    return session_state(upscaler, overlay, *TRY(store.lock()));
}

// ---- in the library

Result<Status> web_gaming_install_streamline(Upscaler& upscaler, Store& store, std::stop_token stop) {
    TRY(ensure_online(store, offline));
    return upscaler.install_streamline_guarded(stop);
}

Result<Status> web_gaming_probe_hardware(Upscaler& upscaler) {
    // The status is read after the refresh, and a refresh that fails ends the command with its
    // error.
    TRY(upscaler.refresh_hardware());
    return upscaler.upscaler_status();
}

Result<Status> web_gaming_upscaler_sharpness(Upscaler& upscaler, std::uint8_t sharpness) {
    return upscaler.set_live_sharpness(sharpness);
}

Result<Status> web_gaming_upscaler_stop(Upscaler& upscaler) {
    upscaler.stop_session();
    return upscaler.upscaler_status();
}

// Web games come before others.
Result<string> choose_running_game(const Core& core) {
    // The check for an empty list must come first, because the last line reads the first entry.
    // With a native game listed before a browser game the latter is chosen; with native games
    // alone, the first.
    const auto& games = core.launch->games;
    if (games.empty()) return fail("Launch a web game or library game first to attach GPU super-resolution.");
    for (auto& [game, tracked] : games) if (tracked.launch.is_in_browser()) return game;
    return games.begin()->first;
}

// A game that was started outside the launcher is known by its folder.
Result<Target> find_running(const Core& core, platform::Desktop& desktop, const string& game) {
    // A tracked game brings its program along. Otherwise the target starts with an empty program
    // id, a window is sought with the help of the library's folder, and the owner of that window
    // becomes the program. Without a folder there is nothing to search by, and the command fails.
    if (const auto* tracked = launch::running_game(core, game)) return target_of(core, game, tracked->process.id());
    Target target = target_of(core, game, {});
    const auto window = target.folder ? find_window(desktop, target) : std::nullopt;
    const auto program = window ? platform::find_program(window->pid) : std::nullopt;
    if (!program) return fail("That game or browser session is not currently running.");
    target.program = *program;
    return target;
}

Result<Status> web_gaming_upscaler_start(Upscaler& upscaler, shell::Shell& shell, Store& store, optional<string> game,
                                         std::stop_token stop) {
    auto core = TRY(store.lock());
    // A given id is taken as it is; only without one does the launcher choose among its running
    // games.
    const string id = game ? *game : TRY(choose_running_game(*core));
    const Target target = TRY(find_running(*core, shell.desktop(), id));
    const Wish wish = wish_of(core->web_gaming->stored->profile);
    // Attaching takes a stop token and may last, so the store is given back first. `target` and
    // `wish` are copies and do not need it.
    core.release();
    return upscaler.attach_to_process(target, wish, stop);
}

constexpr const char *from_overlay = "Open super-resolution controls from the in-game overlay.",
                     *sdk_interrupted = "NVIDIA Streamline SDK installation was interrupted.";

// The quoted arguments follow the order of the handler's last parameters: "enabled",
// "qualityPreset", "sharpness" belong to `enabled`, `preset`, `sharpness`. Whoever adds a
// parameter must add its name at the same place. Handlers that lock the store themselves, and
// those that take a stop token, run as tasks.
constexpr Command rows[] = {
    command<overlay_install_streamline>("overlay_install_streamline", Run::task)
        .only("game-overlay", from_overlay).when_interrupted(sdk_interrupted),
    command<overlay_upscaler_status>("overlay_upscaler_status", Run::at_once).only("game-overlay", from_overlay),
    command<overlay_upscaler_toggle>("overlay_upscaler_toggle", Run::task, "enabled", "qualityPreset", "sharpness")
        .only("game-overlay", from_overlay).when_interrupted("Super-resolution toggle was interrupted."),
    command<overlay_upscaler_tune>("overlay_upscaler_tune", Run::at_once, "sharpness", "neuralPreset",
                                   "neuralIntensity", "neuralLocalTone", "neuralStructure", "neuralSkinHudProtect",
                                   "splitCompare")
        .only("game-overlay", from_overlay),
    command<web_gaming_install_streamline>("web_gaming_install_streamline", Run::task)
        .when_interrupted(sdk_interrupted),
    command<web_gaming_probe_hardware>("web_gaming_probe_hardware", Run::task),       // reads the whole SDK
    command<web_gaming_upscaler_sharpness>("web_gaming_upscaler_sharpness", Run::at_once, "sharpness"),
    command<web_gaming_upscaler_start>("web_gaming_upscaler_start", Run::task, "gameId")
        .when_interrupted("Starting GPU super-resolution was interrupted."),
    command<web_gaming_upscaler_stop>("web_gaming_upscaler_stop", Run::task),
};

}
}

// A constant at namespace scope is otherwise visible in its own file only; this declaration lets
// others link to it. `constinit` on the definition has it ready before any code runs at start.
extern const std::span<const Command> upscaler_commands;
constinit const std::span<const Command> upscaler_commands = upscaler::rows;
