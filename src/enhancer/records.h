#pragma once
#include "web_gaming/records.h"

// What the enhancer keeps: of each game in `exe-rtx-v1.json`, and beside the originals of files that it replaced.
namespace enhancer {

using web_gaming::QualityPreset;

// How a neural pack draws a game: `dlss5.ini` beside its program.
struct Tuning {
    std::string preset = "anti-slop-balanced";
    bool pre_sr_pass = true, temporal_stabilize = true;
    std::uint8_t model_scale_percent = 67, neural_intensity = 55, local_tone = 45, structure_intensity = 40,
                 skin_ui_protection = 82;
    std::string frame_gen_mode = "off", toggle_key = "F6";
    static const json::Record table;
};

struct GameEnhancerSettings {
    bool auto_attach_upscaler = false;                        // its picture is drawn anew from Play on
    std::optional<QualityPreset> quality_preset;              // none of these two: as for every game
    std::optional<std::uint8_t> sharpness;
    std::optional<std::string> dlss_upgraded_version;         // of the libraries that we put into it
    std::optional<std::uint64_t> upgraded_at;                 // Unix ms, as all times here
    std::optional<std::string> experimental_pack_source;
    std::optional<std::uint64_t> experimental_applied_at;
    Tuning experimental_tuning;
    static const json::Record table;
};

struct Settings {                                             // `exe-rtx-v1.json`
    std::map<std::string, GameEnhancerSettings, std::less<>> games;
    static const json::Record table;
};

}
