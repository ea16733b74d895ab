/*
 * Loads the enhancer settings of the games from one state file, answers those of a single game and
 * changes them. A lookup copies and never inserts, so an unknown game gets defaults without an
 * entry, whereas a change creates one. Changes go through the stored document.
 */
#include "enhancer/settings.h"
#include "base/text.h"
#include "store/state_files.h"

namespace enhancer {

Result<Owned<State>> load_enhancer_settings(const files::Path& data_folder) {
    const auto& [name, limit] = store::exe_rtx_file;
    const files::Path path = data_folder / name;
    auto settings = TRY(store::load_state_file<Settings>(path, limit));
    // Adds no rule beyond the record's table.
    const auto accept = [](const Settings&) { return Result<>(); };
    return Owned<State>::make(State{{path, limit, accept, std::move(settings)}});
}

GameEnhancerSettings game_settings_or_default(const Core& core, std::string_view game) {
    const auto& games = core.enhancer->stored->games;
    const auto found = games.find(game);
    return found == games.end() ? GameEnhancerSettings() : found->second;
}

Result<> set_auto_upscale(Core& core, const std::string& game, bool enabled, std::optional<QualityPreset> preset,
                          std::optional<std::uint8_t> sharpness) {
    if (!is_game_id(game)) return fail("Invalid game identifier.");
    return change_game_settings(core, game, [&](GameEnhancerSettings& settings) {
        settings.auto_attach_upscaler = enabled;
        if (preset) settings.quality_preset = preset;
        // A value above 100 is cut, not refused: 180 is kept as 100.
        if (sharpness) settings.sharpness = std::min<std::uint8_t>(*sharpness, 100);
    });
}

}
