/*
 * Ties the members of the stored JSON to the fields of the structs. Settings is the outermost
 * record and reaches the others through its fields. The quoted names are what stored files
 * contain: a field can be renamed freely, but a changed name here no longer finds what was written
 * under the old one.
 */
#include "web_gaming/records.h"

namespace web_gaming {

using json::defaulted, json::required;

// No fallback values are named here; they are the ones the fields start with in records.h.
constinit const json::Record GpuProfile::table = {"WebGamingProfile", json::lenient, {
    defaulted("rtxVsr", &GpuProfile::rtx_vsr),
    defaulted("highPerformanceGpu", &GpuProfile::high_performance_gpu),
    defaulted("webgpuEnabled", &GpuProfile::webgpu_enabled),
    defaulted("unlockFrameRate", &GpuProfile::unlock_frame_rate),
    defaulted("backgroundThrottle", &GpuProfile::background_throttle),
    defaulted("upscalerTier", &GpuProfile::upscaler_tier),
    defaulted("qualityPreset", &GpuProfile::quality_preset),
    defaulted("sharpness", &GpuProfile::sharpness),
    defaulted("autoAttachUpscaler", &GpuProfile::auto_attach_upscaler),
    defaulted("neuralPreset", &GpuProfile::neural_preset),
    defaulted("neuralIntensity", &GpuProfile::neural_intensity),
    defaulted("neuralLocalTone", &GpuProfile::neural_local_tone),
    defaulted("neuralStructure", &GpuProfile::neural_structure),
    defaulted("neuralSkinHudProtect", &GpuProfile::neural_skin_hud_protect),
    defaulted("splitCompare", &GpuProfile::split_compare)}};

// Without "allowCrossOrigin" a game keeps to its own site, as the field starts as false. A
// category is held to the texts in categories.
constinit const json::Record PinnedGame::table = {"PinnedWebGame", json::lenient, {
    required("id", &PinnedGame::id),
    required("title", &PinnedGame::title),
    required("url", &PinnedGame::url),
    required("origin", &PinnedGame::origin),
    defaulted("category", &PinnedGame::category).one_of(categories),
    defaulted("allowCrossOrigin", &PinnedGame::allow_cross_origin),
    required("addedAt", &PinnedGame::added_at)}};

constinit const json::Record Visit::table = {"HistoryItem", json::lenient, {
    required("url", &Visit::url),
    required("origin", &Visit::origin),
    required("title", &Visit::title),
    required("visitedAt", &Visit::visited_at)}};

// With every member defaulted, an empty object stands for version 1, the default profile, no
// pinned games and no visits.
constinit const json::Record Settings::table = {"WebGamingSettings", json::lenient, {
    defaulted("version", &Settings::version),
    defaulted("profile", &Settings::profile),
    defaulted("pinnedGames", &Settings::pinned_games),
    defaulted("history", &Settings::history)}};

}
