/*
 * Binds the enhancer's settings structs to the JSON keys they are stored under; the tables nest
 * from Settings to a game's settings to its Tuning.
 */
#include "enhancer/records.h"

namespace enhancer {

using json::defaulted, json::required;

// A key missing from the file leaves the struct's initial value in place: without
// "neuralIntensity" the member stays 55.
constinit const json::Record Tuning::table = {"ExperimentalDlss5Tuning", json::lenient, {
    defaulted("preset", &Tuning::preset),
    defaulted("preSrPass", &Tuning::pre_sr_pass),
    defaulted("temporalStabilize", &Tuning::temporal_stabilize),
    defaulted("modelScalePercent", &Tuning::model_scale_percent),
    defaulted("neuralIntensity", &Tuning::neural_intensity),
    defaulted("localTone", &Tuning::local_tone),
    defaulted("structureIntensity", &Tuning::structure_intensity),
    defaulted("skinUiProtection", &Tuning::skin_ui_protection),
    defaulted("frameGenMode", &Tuning::frame_gen_mode),
    defaulted("toggleKey", &Tuning::toggle_key)}};

// The strings are the stored format and differ from the member names, so members can be renamed
// but keys cannot without losing stored values.
constinit const json::Record GameEnhancerSettings::table = {"ExeRtxSettings", json::lenient, {
    defaulted("autoAttachUpscaler", &GameEnhancerSettings::auto_attach_upscaler),
    required("qualityPreset", &GameEnhancerSettings::quality_preset),
    required("sharpness", &GameEnhancerSettings::sharpness),
    required("dlssUpgradedVersion", &GameEnhancerSettings::dlss_upgraded_version),
    required("upgradedAt", &GameEnhancerSettings::upgraded_at),
    required("experimentalPackSource", &GameEnhancerSettings::experimental_pack_source),
    required("experimentalAppliedAt", &GameEnhancerSettings::experimental_applied_at),
    defaulted("experimentalTuning", &GameEnhancerSettings::experimental_tuning)}};

// Without "games" the map stays empty.
constinit const json::Record Settings::table = {"ExeRtxDocument", json::lenient, {
    defaulted("games", &Settings::games)}};

}
