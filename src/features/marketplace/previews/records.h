#pragma once
#include "files/owned_file.h"
#include "json/table.h"

// Private previews: builds of games to come, which an account may play before they are out.
namespace previews {

using files::Path;

// The preview that a page means.
struct Target {
    std::string account_key, listing_id, publication_id, architecture;
    std::uint64_t archive_bytes = 0;
    std::string version;
    bool original_data_required = false;
    static const json::Record table;
};

// What a preview needs of a game that the player owns.
struct OriginalData {
    bool is_required = false;
    std::string instructions, source_url;
    bool operator==(const OriginalData&) const = default;
    static const json::Record table;
};

// A build as it was reviewed. Only exactly this is installed and played.
struct Recipe {
    std::string account_key, listing_id, publication_id, build_id, architecture, version;
    std::uint64_t archive_bytes = 0;
    std::string archive_sha256;
    std::string launch_path, launch_sha256;                   // the program, below the preview's files
    std::uint64_t file_count = 0, expanded_bytes = 0;
    OriginalData original_data;
    bool operator==(const Recipe&) const = default;
    static const json::Record table;
};

// What stands beside an installed preview, in `installation.json`.
struct Installation {
    Recipe recipe;
    std::vector<files::OwnedFile> files;
    static const json::Record table;
};

// How far an installation or repair is. Pages hear of it by this event.
enum class Phase : std::uint8_t { verifying, downloading, extracting, preparing_repair, checking_access, restoring };
struct Progress {
    std::string publication_id;
    Phase phase = Phase::verifying;
    std::uint64_t done = 0, total = 0;                        // both 0 where nothing is counted
    static const json::Record table;
};
inline constexpr std::string_view progress_event = "marketplace-preview-progress";

// How it ended.
enum class Outcome : std::uint8_t { already_installed, installed, repaired };
struct InstallResult {
    std::string publication_id, version;
    Outcome state = Outcome::installed;
    std::uint64_t installed_bytes = 0;
    std::optional<std::string> backup_folder;                 // what repairs moved aside, if anything
    static const json::Record table;
};

// What pages show of a preview on this computer.
enum class LocalStatus : std::uint8_t { unsupported, available, installed, damaged, running };

// ---- saves, which a player carries over from an earlier preview

struct Release {
    std::string publication_id, build_id, version, archive_sha256, launch_path;
    bool operator==(const Release&) const = default;
    static const json::Record table;
};

// The earlier previews of a target's listing, as the service tells them.
struct History {
    std::string account_key, listing_id, publication_id, architecture;
    std::vector<Release> sources;
    static const json::Record table;
};

// One that can give saves.
struct SaveSource {
    std::string publication_id, version;
    static const json::Record table;
};

// A save in an earlier preview, and its place in the new one.
enum class SaveState : std::uint8_t {
    ready,
    existing,                                                 // something is there already and stays
    blocked,                                                  // no file can be there
    packaged,                                                 // the new preview brought a file of that name
};
struct Save {
    std::string path, destination;
    std::uint64_t bytes = 0;
    std::string sha256;
    SaveState state = SaveState::ready;
    static const json::Record table;
};

// One that the player chose.
struct Selection {
    std::string path, sha256;
    std::uint64_t bytes = 0;
    static const json::Record table;
};

struct CopyResult {
    std::uint64_t copied = 0, kept = 0;                       // kept: something was there already
    static const json::Record table;
};

}

template <> inline constexpr json::Spelling json::names<previews::Phase>[] = {
    "verifying", "downloading", "extracting", "preparing-repair", "checking-access", "restoring"};
template <> inline constexpr json::Spelling json::names<previews::Outcome>[] = {
    "already-installed", "installed", "repaired"};
template <> inline constexpr json::Spelling json::names<previews::LocalStatus>[] = {
    "unsupported", "available", "installed", "damaged", "running"};
template <> inline constexpr json::Spelling json::names<previews::SaveState>[] = {
    "ready", "existing", "blocked", "packaged"};
