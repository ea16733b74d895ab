#pragma once
#include "web_gaming/records.h"
#include <optional>

namespace web_gaming {

// What the player changes of the upscaler while a game runs. Values above 100 count as 100.
struct Tuning {
    std::optional<std::uint8_t> sharpness;
    std::optional<NeuralPreset> neural_preset;                // brings its own values, unless some are given
    std::optional<std::uint8_t> neural_intensity, neural_local_tone, neural_structure, neural_skin_hud_protect;
    std::optional<bool> split_compare;
};
GpuProfile tuned(GpuProfile profile, const Tuning& tuning);

}
