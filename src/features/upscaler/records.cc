/*
 * Ties the fields of the upscaler's records to their JSON keys and makes a live tuning out of a
 * stored profile. The tables nest: a `SessionState` holds a `Status`, which holds the `Hardware`
 * and perhaps an `ActiveSession`.
 */
#include "upscaler/records.h"
#include <algorithm>

namespace upscaler {

using json::required;

// Percentages above 100 are cut, so 130 becomes 100; being unsigned, they cannot fall below 0. The
// type is spelled out for `std::min` because the bare 100 is an `int` and the two would not agree.
LiveTuning::LiveTuning(const GpuProfile& profile)
    : sharpness(std::min<std::uint8_t>(profile.sharpness, 100)), neural_preset(profile.neural_preset),
      neural_intensity(std::min<std::uint8_t>(profile.neural_intensity, 100)),
      neural_local_tone(std::min<std::uint8_t>(profile.neural_local_tone, 100)),
      neural_structure(std::min<std::uint8_t>(profile.neural_structure, 100)),
      neural_skin_hud_protect(std::min<std::uint8_t>(profile.neural_skin_hud_protect, 100)),
      split_compare(profile.split_compare) {}

// The compiler checks the members but not the keys: a key that is renamed here must be renamed
// wherever it is read. `constinit` has the table built before the program starts, whatever the
// order of files.
constinit const json::Record Hardware::table = {"UpscalerHardware", json::strict, {
    required("adapterName", &Hardware::adapter_name),
    required("vendor", &Hardware::vendor),
    required("vendorId", &Hardware::vendor_id),
    required("deviceId", &Hardware::device_id),
    required("vramMb", &Hardware::vram_mb),
    required("architecture", &Hardware::architecture),
    required("dlss5Capable", &Hardware::dlss5_capable),
    required("dlss4Capable", &Hardware::dlss4_capable),
    required("frameGenCapable", &Hardware::frame_gen_capable),
    required("wgcD3d11Supported", &Hardware::wgc_d3d11_supported),
    required("ngxDriver", &Hardware::ngx_driver),
    required("streamlineSdk", &Hardware::streamline_sdk),
    required("recommendedTier", &Hardware::recommended_tier),
    required("activeBackendLabel", &Hardware::active_backend_label)}};

constinit const json::Record LiveTuning::table = {"LiveTuning", json::strict, {
    required("sharpness", &LiveTuning::sharpness),
    required("neuralPreset", &LiveTuning::neural_preset),
    required("neuralIntensity", &LiveTuning::neural_intensity),
    required("neuralLocalTone", &LiveTuning::neural_local_tone),
    required("neuralStructure", &LiveTuning::neural_structure),
    required("neuralSkinHudProtect", &LiveTuning::neural_skin_hud_protect),
    required("splitCompare", &LiveTuning::split_compare)}};

// `tuning` is listed without a key of its own. Its keys stand in `LiveTuning::table`, and the two
// tables have none in common; a new key here should keep it so.
constinit const json::Record ActiveSession::table = {"UpscalerSessionStatus", json::strict, {
    required("gameId", &ActiveSession::game_id),
    required("title", &ActiveSession::title),
    required("targetPid", &ActiveSession::target_pid),
    required("targetHwnd", &ActiveSession::target_hwnd),
    required("backend", &ActiveSession::backend),
    required("qualityPreset", &ActiveSession::quality_preset),
    required("renderScalePercent", &ActiveSession::render_scale_percent),
    json::beside(&ActiveSession::tuning),
    required("captureSize", &ActiveSession::capture_size),
    required("outputSize", &ActiveSession::output_size),
    required("framesUpscaled", &ActiveSession::frames_upscaled),
    required("fps", &ActiveSession::fps),
    required("gpuPassMs", &ActiveSession::gpu_pass_ms),
    required("foregroundActive", &ActiveSession::foreground_active),
    required("lastError", &ActiveSession::last_error)}};

// `active` is an optional, yet its key is listed as required like the other.
constinit const json::Record Status::table = {"UpscalerStatus", json::strict, {
    required("hardware", &Status::hardware),
    required("active", &Status::active)}};

// `profile` is what is stored for the next time, while the tuning inside `upscaler` belongs to the
// running session. Game id and title are empty when the overlay lies over no known game.
constinit const json::Record SessionState::table = {"UpscalerSessionState", json::strict, {
    required("upscaler", &SessionState::upscaler),
    required("profile", &SessionState::profile),
    required("targetAvailable", &SessionState::target_available),
    required("targetGameId", &SessionState::target_game_id),
    required("targetTitle", &SessionState::target_title),
    required("attachedToCurrent", &SessionState::attached_to_current)}};

}
