/*
 * Binds the enhancer's records to JSON: each table pairs a key with the member that holds its
 * value. The tables nest, so Settings reaches GameEnhancerSettings through its map and that one
 * reaches Tuning, while ScanReport carries settings, targets and the pack status. Keys are spelled
 * apart from the members, so a member can be renamed freely, but a changed key no longer matches
 * what was written before. Being constinit, the tables are ready before any dynamic initialization
 * runs, whichever source file that belongs to.
 */
#include "enhancer/records.h"

namespace enhancer {

using json::defaulted, json::required;

// The three texts are tied to the lists in records.h, so a new choice has to be added there. The
// numbers have no bound here but that of their type, 0 to 255.
constinit const json::Record Tuning::table = {"ExperimentalDlss5Tuning", json::lenient, {
    defaulted("preset", &Tuning::preset).one_of(tuning_presets),
    defaulted("preSrPass", &Tuning::pre_sr_pass),
    defaulted("temporalStabilize", &Tuning::temporal_stabilize),
    defaulted("modelScalePercent", &Tuning::model_scale_percent),
    defaulted("neuralIntensity", &Tuning::neural_intensity),
    defaulted("localTone", &Tuning::local_tone),
    defaulted("structureIntensity", &Tuning::structure_intensity),
    defaulted("skinUiProtection", &Tuning::skin_ui_protection),
    defaulted("frameGenMode", &Tuning::frame_gen_mode).one_of(frame_gen_modes),
    defaulted("toggleKey", &Tuning::toggle_key).one_of(toggle_keys)}};

// The required keys belong to the std::optional members, where empty means that nothing was chosen
// or done yet. The two defaulted ones have a starting value in the struct.
constinit const json::Record GameEnhancerSettings::table = {"ExeRtxSettings", json::lenient, {
    defaulted("autoAttachUpscaler", &GameEnhancerSettings::auto_attach_upscaler),
    required("qualityPreset", &GameEnhancerSettings::quality_preset),
    required("sharpness", &GameEnhancerSettings::sharpness),
    required("dlssUpgradedVersion", &GameEnhancerSettings::dlss_upgraded_version),
    required("upgradedAt", &GameEnhancerSettings::upgraded_at),
    required("experimentalPackSource", &GameEnhancerSettings::experimental_pack_source),
    required("experimentalAppliedAt", &GameEnhancerSettings::experimental_applied_at),
    defaulted("experimentalTuning", &GameEnhancerSettings::experimental_tuning)}};

constinit const json::Record Settings::table = {"ExeRtxDocument", json::lenient, {
    defaulted("games", &Settings::games)}};

// A role is spelled by json::names in records.h, which follows the order of the enumerators: a new
// role needs its spelling at the same position.
constinit const json::Record PackFile::table = {"ExperimentalPackFile", json::lenient, {
    required("fileName", &PackFile::file_name),
    required("role", &PackFile::role),
    required("label", &PackFile::label),
    required("bytes", &PackFile::bytes),
    required("sha256", &PackFile::sha256)}};

constinit const json::Record PackStatus::table = {"ExperimentalPackStatus", json::lenient, {
    required("installed", &PackStatus::installed),
    required("sourceName", &PackStatus::source_name),
    required("importedAt", &PackStatus::imported_at),
    required("hasDlss5Binary", &PackStatus::has_dlss5_binary),
    required("hasOptiscalerProxy", &PackStatus::has_optiscaler_proxy),
    required("hasRenodxAddon", &PackStatus::has_renodx_addon),
    required("files", &PackStatus::files)}};

// As scan.cc fills it, alreadyLatest implies both flags before it, so a 32-bit library has it
// false whatever its digest.
constinit const json::Record DlssTarget::table = {"DlssTarget", json::lenient, {
    required("relativePath", &DlssTarget::relative_path),
    required("fileName", &DlssTarget::file_name),
    required("featureLabel", &DlssTarget::feature_label),
    required("bytes", &DlssTarget::bytes),
    required("currentSha256", &DlssTarget::current_sha256),
    required("isX64", &DlssTarget::is_x64),
    required("sdkReplacementAvailable", &DlssTarget::sdk_replacement_available),
    required("alreadyLatest", &DlssTarget::already_latest)}};

// scan_executable fills these except settings and streamline_sdk_reviewed, which keep their
// defaults until its caller sets them.
constinit const json::Record ScanReport::table = {"ExeScanReport", json::lenient, {
    required("gameId", &ScanReport::game_id),
    required("executable", &ScanReport::executable),
    required("scanRoot", &ScanReport::scan_root),
    required("settings", &ScanReport::settings),
    required("recommendedMode", &ScanReport::recommended_mode),
    required("recommendedSummary", &ScanReport::recommended_summary),
    required("antiCheatDetected", &ScanReport::anti_cheat_detected),
    required("dllUpgradeAllowed", &ScanReport::dll_upgrade_allowed),
    required("dlssTargets", &ScanReport::dlss_targets),
    required("upgradableCount", &ScanReport::upgradable_count),
    required("alreadyLatestCount", &ScanReport::already_latest_count),
    required("otherUpscalers", &ScanReport::other_upscalers),
    required("backupPresent", &ScanReport::backup_present),
    required("backedUpFiles", &ScanReport::backed_up_files),
    required("streamlineSdkReady", &ScanReport::streamline_sdk_ready),
    required("streamlineSdkReviewed", &ScanReport::streamline_sdk_reviewed),
    required("streamlinePinnedVersion", &ScanReport::streamline_pinned_version),
    required("experimentalPack", &ScanReport::experimental_pack),
    required("experimentalAllowed", &ScanReport::experimental_allowed),
    required("experimentalActive", &ScanReport::experimental_active),
    required("experimentalDeployedFiles", &ScanReport::experimental_deployed_files)}};

}
