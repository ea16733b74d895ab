/*
 * Gathers what is known of a running game into a `Target` and a `Wish` and hands both to
 * `Upscaler::attach_later`. The two entry points go quietly home when attaching is switched off or
 * the game is not tracked as running; the other two functions are also used by the commands.
 */
#include "upscaler/automatic.h"
#include "enhancer/settings.h"
#include "launch/tracking.h"
#include "library/document.h"
#include "library/game_folder.h"
#include "web_gaming/settings.h"

namespace upscaler {

Wish wish_of(const GpuProfile& profile) {
    return {profile.quality_preset, profile.sharpness, profile.unlock_frame_rate};
}

// The title falls back to the game's id. `folder` stays unset for a game that the library lacks or
// whose executable gives no root.
Target target_of(const Core& core, const std::string& game, const platform::ProgramId& program) {
    Target target{game, overlay::title_of(core, game), program};
    if (target.title.empty()) target.title = game;
    if (const auto* entry = core.library->find(game))
        if (auto folder = library::executable_scan_root(entry->now.executable)) target.folder = std::move(*folder);
    return target;
}

void auto_attach_on_launch(Upscaler& upscaler, const Core& core, const std::string& game) {
    const auto settings = enhancer::game_settings_or_default(core, game);
    const auto* tracked = launch::running_game(core, game);
    if (!settings.auto_attach_upscaler || !tracked) return;
    // The stored profile is the ground and the game's settings replace single values: with 75 in
    // the profile and no sharpness of its own, a game gets 75. The frame rate wish comes from the
    // profile alone.
    Wish wish = wish_of(core.web_gaming->stored->profile);
    wish.quality_preset = settings.quality_preset.value_or(wish.quality_preset);
    wish.sharpness = settings.sharpness.value_or(wish.sharpness);
    upscaler.attach_later(target_of(core, game, tracked->process.id()), wish);
}

void auto_attach_with_profile(Upscaler& upscaler, const Core& core, const std::string& game, const std::string& title) {
    const GpuProfile& profile = core.web_gaming->stored->profile;
    const auto* tracked = launch::running_game(core, game);
    if (!profile.auto_attach_upscaler || profile.upscaler_tier == UpscalerTier::native_only || !tracked) return;
    Target target = target_of(core, game, tracked->process.id());
    if (!title.empty()) target.title = title;
    upscaler.attach_later(std::move(target), wish_of(profile));
}

}
