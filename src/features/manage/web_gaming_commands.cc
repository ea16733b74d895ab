/*
 * Carries out what pages ask of web gaming: saving and tuning the graphics profile, pinning and
 * removing games, clearing data, and starting the browser or a pinned game. Settings live in
 * `core.web_gaming`, and handlers that change the profile or clear data answer with a fresh
 * snapshot. Starting a browser comes first and attaching the upscaler second. The handlers that
 * delete site data take the `Store`, so that they can let go of its lock while they delete.
 */
#include "manage/web_gaming_view.h"
#include "preferences/games.h"
#include "storage/busy.h"
#include "upscaler/automatic.h"
#include "web_gaming/player_start.h"
#include "web_gaming/settings.h"
#include "web_gaming/site_data.h"
#include "web_gaming/tuning.h"

using namespace commands;

namespace manage {
namespace {

using namespace web_gaming;
using std::optional, std::string;
using upscaler::Upscaler;

Result<WebGamingView> web_gaming_save_profile(Core& core, Upscaler& upscaler, GpuProfile profile) {
    // Copied before the profile is replaced, as the stored value is the new one afterwards.
    const auto before = core.web_gaming->stored->profile.sharpness;
    TRY(replace_web_gaming_profile(*core.web_gaming, profile));
    // The running upscaler is told only when the sharpness differs. Its result is dropped, because
    // the profile is already saved and a failure here does not undo that.
    if (profile.sharpness != before) (void)upscaler.set_live_sharpness(profile.sharpness);
    return build_web_gaming_snapshot(core, &upscaler);
}

// A pinned game shows in the library. It stays pinned where that cannot be noted.
Result<PinnedGame> web_gaming_pin_game(Core& core, optional<string> id, string title, string url,
                                       optional<string> category, optional<bool> allow_cross_origin) {
    PinnedGame game = TRY(pin_web_game(*core.web_gaming, {id, title, url, category.value_or(""),
                                                          allow_cross_origin.value_or(false)}));
    (void)preferences::save_game_to_library(*core.preferences, game.id);
    return game;
}

// Both checks run under the lock that is handed back, so they still hold while the caller keeps
// it. On a failure the lock is not handed out.
Result<Store::Locked> lock_pinned_game(Store& store, const string& id) {
    auto core = TRY(store.lock());
    TRY(storage::ensure_game_not_busy(*core, id));
    TRY(ensure_pinned(*core->web_gaming, id));
    return core;
}

// Site data goes first: a full disk may have no room for the list before. It can be large, so nobody holds the library
// lock meanwhile. What keeps it there keeps no game pinned.
Result<> web_gaming_remove_game(Store& store, string id, optional<bool> clear_site_data) {
    // Copies the path and gives up the lock at the end of this statement. Holding on to a
    // reference into the core would not do, as the lock is gone by the next line.
    const files::Path data_folder = TRY(lock_pinned_game(store, id))->data_folder;
    const auto cleared = clear_site_data.value_or(false) ? clear_browser_storage(data_folder, id) : Result<>();
    // Checks everything again, since the game may have been started or unpinned while the lock was
    // free.
    const auto core = TRY(lock_pinned_game(store, id));
    TRY(remove_pinned_web_game(*core->web_gaming, id));
    auto choices = preferences::game_preferences(core->preferences->document(), id);
    // Writes the preferences only if the game was marked as saved in the library. The game is
    // unpinned by now, so a failed write is not reported.
    if (std::exchange(choices.library_saved, false)) (void)store_game_preferences(*core->preferences, id, choices);
    // A failure to clear is told only now, after the game has been removed. If clearing was not
    // asked for, this is a success.
    return cleared;
}

Result<WebGamingView> web_gaming_clear_data(Store& store, Upscaler& upscaler, bool clear_history,
                                            bool clear_session_storage) {
    // The session is cleared first, and a failure there returns before the history is touched. The
    // browser must not be busy, and the lock is released before files are deleted.
    if (clear_session_storage) {
        auto core = TRY(store.lock());
        TRY(storage::ensure_game_not_busy(*core, browser_id));
        const files::Path data_folder = core->data_folder;
        core.release();
        TRY(clear_browser_storage(data_folder, browser_session));
    }
    auto core = TRY(store.lock());
    if (clear_history) TRY(clear_web_gaming_history(*core->web_gaming));
    return build_web_gaming_snapshot(*core, &upscaler);
}

Result<std::uint32_t> web_gaming_open_url(Core& core, Upscaler& upscaler, string url, optional<string> title,
                                          optional<bool> is_private) {
    const auto pid = TRY(open_gaming_browser(core, url, title, is_private.value_or(false)));
    // Reached only when the browser has started. The browser has one fixed id for all addresses,
    // so the title is passed along as well, empty if there is none.
    auto_attach_with_profile(upscaler, core, string(browser_id), title.value_or(""));
    return pid;
}

Result<std::uint32_t> launch_browser_game(Core& core, Upscaler& upscaler, string game, optional<bool> is_private) {
    const auto pid = TRY(start_browser_game(core, game, is_private.value_or(false)));
    auto_attach_with_profile(upscaler, core, game);
    return pid;
}

using Byte = optional<std::uint8_t>;
Result<WebGamingView> web_gaming_upscaler_tune(Core& core, Upscaler& upscaler, Byte sharpness,
                                               optional<NeuralPreset> preset, Byte intensity, Byte local_tone,
                                               Byte structure, Byte skin_hud_protect, optional<bool> split) {
    // A reference to the stored profile, not a copy. It must be compared with `next` before the
    // stored one is replaced.
    const GpuProfile& profile = core.web_gaming->stored->profile;
    const GpuProfile next =
        tuned(profile, {sharpness, preset, intensity, local_tone, structure, skin_hud_protect, split});
    // The second argument tells whether this call named a sharpness, even one equal to the old.
    // The push comes before the save, so a failed save leaves the new values pushed.
    upscaler.push_profile(next, sharpness.has_value());
    // Nothing is written when the values stay the same, such as when a slider returns to where it
    // was.
    if (next != profile) TRY(replace_web_gaming_profile(*core.web_gaming, next));
    return build_web_gaming_snapshot(core, &upscaler);
}

// Argument names follow the order of the handlers' parameters, so "splitCompare" at the end fills
// `split`. Swapping two names of the same type would still compile and mix up the values.
constexpr Command rows[] = {
    command<web_gaming_save_profile>("web_gaming_save_profile", Run::at_once, "profile"),
    command<web_gaming_pin_game>("web_gaming_pin_game", Run::at_once, "id", "title", "url", "category",
                                 "allowCrossOrigin"),
    command<web_gaming_remove_game>("web_gaming_remove_game", Run::task, "gameId", "clearSiteData"),
    command<web_gaming_clear_data>("web_gaming_clear_data", Run::task, "clearHistory", "clearSessionStorage"),
    command<web_gaming_open_url>("web_gaming_open_url", Run::task, "url", "title", "privateSession")
        .when_interrupted("Opening the gaming browser was interrupted."),
    command<launch_browser_game>("launch_browser_game", Run::task, "gameId", "privateSession")
        .only("main", "Open the player from your library.").when_interrupted("Opening the player was interrupted."),
    command<web_gaming_upscaler_tune>("web_gaming_upscaler_tune", Run::at_once, "sharpness", "neuralPreset",
                                      "neuralIntensity", "neuralLocalTone", "neuralStructure", "neuralSkinHudProtect",
                                      "splitCompare"),
};

}
}

extern const std::span<const Command> web_gaming_commands;
constinit const std::span<const Command> web_gaming_commands = manage::rows;
