#pragma once
#include "files/files.h"
#include "library/records.h"
#include "web_gaming/records.h"

// What the enhancer keeps: of each game in `exe-rtx-v1.json`, and beside the originals of files that it replaced.
namespace enhancer {

using web_gaming::QualityPreset;

// The first of each is the usual one.
inline constexpr std::string_view tuning_presets[] = {"anti-slop-balanced", "natural", "cinematic", "custom"};
inline constexpr std::string_view frame_gen_modes[] = {"off", "2x", "3x", "4x"}, toggle_keys[] = {"F6", "F7", "F8"};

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

// What the player brought along to be put into games: one pack for all of them.
enum class PackRole : std::uint8_t { dlss5_core, optiscaler_proxy, renodx_addon, companion_upscaler, config_ini };

struct PackFile {
    std::string file_name;
    PackRole role = PackRole::config_ini;
    std::string label;
    std::uint64_t bytes = 0;
    std::string sha256;
    static const json::Record table;
};

struct PackStatus {                                           // `pack-manifest.json`; the empty one is no pack
    bool installed = false;
    std::string source_name;
    std::uint64_t imported_at = 0;
    bool has_dlss5_binary = false, has_optiscaler_proxy = false, has_renodx_addon = false;
    std::vector<PackFile> files;
    static const json::Record table;
};

// A library of a game that a newer one can replace.
struct DlssTarget {
    std::string relative_path, file_name, feature_label;
    std::uint64_t bytes = 0;
    std::string current_sha256;
    bool is_x64 = false, sdk_replacement_available = false, already_latest = false;
    static const json::Record table;
};

// All that a page learns of a game.
struct ScanReport {
    std::string game_id, executable, scan_root;
    GameEnhancerSettings settings;
    std::string recommended_mode, recommended_summary;
    std::set<std::string> anti_cheat_detected;
    bool dll_upgrade_allowed = false;
    std::vector<DlssTarget> dlss_targets;
    std::uint64_t upgradable_count = 0, already_latest_count = 0;              // of 64-bit ones
    std::set<std::string> other_upscalers;
    bool backup_present = false;
    std::uint64_t backed_up_files = 0;
    bool streamline_sdk_ready = false, streamline_sdk_reviewed = false;     // it is there, and it can be fetched
    std::string streamline_pinned_version;
    PackStatus experimental_pack;
    bool experimental_allowed = false, experimental_active = false;
    std::uint64_t experimental_deployed_files = 0;
    static const json::Record table;
};

// A game as the library has it, for work that goes on without the library lock.
struct Subject {
    std::string id;
    files::Path executable;
    bool is_managed = false;                                  // its files are the launcher's own
    files::Path data_folder, sdk;
    std::shared_ptr<const library::Document> library;         // with the games whose files are not this one's

    files::Path backups() const { return data_folder / "exe-dlss-backups"; }                  // those of all games
    files::Path pack() const { return data_folder / "experimental-dlss5-pack"; }
};

}

template <> inline constexpr json::Spelling json::names<enhancer::PackRole>[] = {
    "dlss5-core", "optiscaler-proxy", "renodx-addon", "companion-upscaler", "config-ini"};
