#pragma once
#include "json/table.h"
#include <map>
#include <string>
#include <vector>

// Web games: how the gaming browser draws them, which ones the player pinned, and where the player has been.
namespace web_gaming {

// The game identifier under which the gaming browser runs.
inline constexpr std::string_view browser_id = "tolvu-web-browser";

enum class UpscalerTier : std::uint8_t { automatic, dlss5_neural, dlss4_transformer, spatial_fsr, native_only };
enum class QualityPreset : std::uint8_t { native_aa, ultra_quality, quality, balanced, performance };
enum class NeuralPreset : std::uint8_t { off, natural, balanced, cinematic, custom };

struct GpuProfile {
    bool rtx_vsr = true;                                      // video super resolution
    bool high_performance_gpu = true;
    bool webgpu_enabled = true;
    bool unlock_frame_rate = false;
    bool background_throttle = true;
    UpscalerTier upscaler_tier = UpscalerTier::automatic;
    QualityPreset quality_preset = QualityPreset::quality;
    std::uint8_t sharpness = 75;                              // this and the neural values: per cent
    bool auto_attach_upscaler = false;
    NeuralPreset neural_preset = NeuralPreset::off;
    std::uint8_t neural_intensity = 58, neural_local_tone = 0, neural_structure = 0, neural_skin_hud_protect = 82;
    bool split_compare = false;
    bool operator==(const GpuProfile&) const = default;
    static const json::Record table;
};

inline constexpr std::string_view categories[] = {"WebGPU / 3D", "Cloud Gaming", "Emulator / Retro", "Indie Web"};

struct PinnedGame {
    std::string id;                                           // "web-game-…"
    std::string title, url, origin, category;
    bool allow_cross_origin = false;                          // the game may lead to other sites
    std::uint64_t added_at = 0;                               // Unix ms
    static const json::Record table;
};

struct Visit {
    std::string url, origin, title;
    std::uint64_t visited_at = 0;                             // Unix ms
    static const json::Record table;
};

struct Settings {                                             // `web-gaming-v1.json`
    std::uint32_t version = 1;
    GpuProfile profile;
    std::map<std::string, PinnedGame, std::less<>> pinned_games;                 // by id
    std::vector<Visit> history;                               // newest first, each address once
    static const json::Record table;
};

}

template <> inline constexpr json::Spelling json::names<web_gaming::UpscalerTier>[] =
    {"auto", "dlss5-neural", "dlss4-transformer", "spatial-fsr", "native-only"};
template <> inline constexpr json::Spelling json::names<web_gaming::QualityPreset>[] =
    {"native-aa", "ultra-quality", "quality", "balanced", "performance"};
template <> inline constexpr json::Spelling json::names<web_gaming::NeuralPreset>[] =
    {"off", "natural", "balanced", "cinematic", "custom"};
