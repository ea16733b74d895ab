/*
 * Lays the player's changes during a game over a copy of the graphics profile. The preset comes
 * first, and the single values given are set after it, so they win.
 */
#include "web_gaming/tuning.h"
#include <algorithm>

namespace web_gaming {
namespace {

// The intensity is optional so that a preset can leave the profile's own in place.
struct PresetValues { std::optional<std::uint8_t> intensity; std::uint8_t local_tone, structure, skin_hud_protect; };

PresetValues values_of(NeuralPreset preset) {
    switch (preset) {
    case NeuralPreset::natural: return {45, 32, 28, 86};
    case NeuralPreset::balanced: return {58, 46, 42, 82};
    case NeuralPreset::cinematic: return {74, 66, 56, 74};
    default: return {{}, 0, 0, 80};                           // off keeps the intensity
    }
}

}

GpuProfile tuned(GpuProfile profile, const Tuning& tuning) {
    const auto set = [](std::uint8_t& value, std::optional<std::uint8_t> given) {
        if (given) value = std::min<std::uint8_t>(*given, 100);
    };
    set(profile.sharpness, tuning.sharpness);
    // The skin and HUD protection is not among these: given alone with a preset, it replaces just
    // that one value of the preset.
    const auto own = {tuning.neural_intensity, tuning.neural_local_tone, tuning.neural_structure};
    const bool has_own = std::ranges::any_of(own, [](auto& value) { return value.has_value(); });
    if (tuning.neural_preset) {
        profile.neural_preset = *tuning.neural_preset;
        // Balanced alone sets 58, 46, 42 and 82. Balanced with an intensity of 30 sets the
        // preset's name and the 30, and leaves local tone and structure as the profile had them.
        if (!has_own && *tuning.neural_preset != NeuralPreset::custom) {
            const PresetValues preset = values_of(*tuning.neural_preset);
            profile.neural_intensity = preset.intensity.value_or(profile.neural_intensity);
            profile.neural_local_tone = preset.local_tone;
            profile.neural_structure = preset.structure;
            profile.neural_skin_hud_protect = preset.skin_hud_protect;
        }
    } else if (profile.neural_preset == NeuralPreset::off &&
               std::ranges::any_of(own, [](auto& value) { return value.value_or(0) > 0; })) {
        // A value above zero turns the effect on from off, as custom. Zeros leave it off.
        profile.neural_preset = NeuralPreset::custom;
    }
    set(profile.neural_intensity, tuning.neural_intensity);
    set(profile.neural_local_tone, tuning.neural_local_tone);
    set(profile.neural_structure, tuning.neural_structure);
    set(profile.neural_skin_hud_protect, tuning.neural_skin_hud_protect);
    profile.split_compare = tuning.split_compare.value_or(profile.split_compare);
    return profile;
}

}
