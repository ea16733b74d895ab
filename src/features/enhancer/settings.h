#pragma once
#include "core/core.h"
#include "enhancer/records.h"
#include "store/document.h"

// How each game's picture is to be made better, as the player wants it. Whoever calls holds the library lock.
namespace enhancer {

struct State {
    store::Document<Settings> stored;
};
Result<Owned<State>> load_enhancer_settings(const files::Path& data_folder);

GameEnhancerSettings game_settings_or_default(const Core& core, std::string_view game);

// A preset or sharpness that is not given stays as it was.
Result<> set_auto_upscale(Core& core, const std::string& game, bool enabled,
                          std::optional<QualityPreset> preset = {}, std::optional<std::uint8_t> sharpness = {});

// The same for what else is kept of a game.
template <class F> Result<> change_game_settings(Core& core, const std::string& game, F&& edit) {
    return core.enhancer->stored.change([&](Settings& next) { edit(next.games[game]); });
}

}
