#pragma once
#include "json/table.h"
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

// What the reference documents say about games, and the one form in which releases are known, whatever their source.
namespace catalogue {

struct Game {
    std::string id;                                           // lower-case letters, digits and hyphens
    std::string title;
    std::string source;                                       // address of the project; empty when it is unknown
    std::string category;                                     // "Games", "Emulators", "Tools" or "Apps"
    // "available", "source-only", "experimental", "build-kit" or "development"
    std::string status;
    std::string kind;                                         // "Source port", "Engine recreation" and so on
    std::string original;                                     // the platform on which the game first appeared
    std::optional<std::string> discovery_title;               // games that share it count as one in suggestions
    std::optional<std::string> discovery_system;
    std::string requirements;                                 // what the player must supply
    std::optional<std::string> setup_guide;
    std::string description;
    std::string genre;
    std::string image, hero;                                  // artwork among the pages' files
    std::string developer;
    static const json::Record table;
};

// Ids and sizes that only the release host knows are 0 in our documents until somebody has asked there. 0 fits any.
constexpr bool agree(std::uint64_t one, std::uint64_t other) { return one == 0 || other == 0 || one == other; }

// A package of another project that is installed together with a game's own.
struct Dependency {
    std::string repository;                                   // "OWNER/NAME"
    std::uint64_t release_id = 0, asset_id = 0;
    std::string name;
    std::uint64_t bytes = 0;
    std::string url;
    std::string sha256;
    std::string required_tag;                                 // of the game's own release that it belongs to
    std::string module;                                       // path of the part that the game uses
    bool operator==(const Dependency&) const = default;
    static const json::Record table;
};
// Whether both are the same package, as far as their numbers are known.
bool is_same_package(const Dependency& one, const Dependency& other);

// One exact file of one exact release that somebody has reviewed.
struct Pin {
    std::uint64_t release_id = 0, asset_id = 0;
    std::string name;
    std::uint64_t bytes = 0;
    std::string sha256;
    std::optional<std::string> executable;                    // of this build, when it differs from the recipe's
    std::optional<std::string> tag;                           // of the release, where its id is not known
    static const json::Record table;
};

enum class InstallerPayload : std::uint8_t { inno, gt4nsis, xerengeinno };
enum class CpuRequirement : std::uint8_t { avx2, ssse3_and_sse4_1 };
enum class ManagedProfile : std::uint8_t {
    stella, ymir, applewin, pcsx2, dolphin, rpcs3, shadps4, retroarch, playnite, sunshine, lararadu, kartraradu
};

// Which of a game's releases counts: the host's newest one, the one that is called "nightly", or the first that fits
// among the last ten, prereleases included, or among all others.
enum class Channel : std::uint8_t { stable, nightly, prerelease, stable_windows };

// How the launcher installs a game: which file of which release it takes, and what it starts.
struct Recipe {
    std::optional<InstallerPayload> installer_payload;        // the file is an installer: how it is unpacked
    std::string executable;
    std::optional<std::string> executable_path;               // inside the package, when the program is not at its top
    std::optional<std::string> executable_directory_version;  // the part of that path that follows the release's tag
    std::optional<CpuRequirement> cpu_requirement;
    std::optional<ManagedProfile> managed_profile;
    std::string format;                                       // "zip", "7z" or "exe"
    std::vector<std::string> includes, excludes;              // lower-case pieces of the file's name
    Channel channel = Channel::stable;
    std::vector<std::string> arguments;
    std::string setup;
    std::vector<Pin> pins;
    std::optional<Dependency> dependency;                     // of releases that the next list does not name
    std::vector<Dependency> historical_dependencies;
    static const json::Record table;
};

struct Support {
    std::string mode;                                         // "engine", "setup" or "manual"
    std::string notes;
    std::optional<Recipe> recipe;
    static const json::Record table;
};
using InstallerRegistry = std::map<std::string, Support, std::less<>>;           // by game

struct ReviewedDependency {
    std::uint64_t asset_id = 0;
    std::string archive_sha256;
    static const json::Record table;
};

// A file whose distribution has been reviewed: only such files of games are installed.
struct ReviewedAsset {
    std::string tag;
    std::uint64_t asset_id = 0;
    std::string url;
    std::string name;
    std::uint64_t size = 0;
    std::string sha256;
    std::optional<ReviewedDependency> dependency;
    static const json::Record table;
};

struct DistributionReview {
    std::map<std::string, std::vector<ReviewedAsset>, std::less<>> game_assets;  // by game
    static const json::Record table;
};

// A reviewed build that its project publishes on a server of its own.
struct OfficialPin {
    std::string version;
    std::uint64_t release_id = 0, asset_id = 0;
    std::string name;
    std::uint64_t bytes = 0;
    std::string sha256;
    std::string url;
    std::string release_url;
    bool testing = false;
    static const json::Record table;
};
using OfficialDistributions = std::map<std::string, std::vector<OfficialPin>, std::less<>>;      // oldest first

struct ReleaseAsset {
    std::uint64_t id = 0;
    std::string name;
    std::uint64_t size = 0;
    std::string url;
    std::optional<std::string> sha256;
    bool managed = false;                                     // the launcher itself may install it
    // Where the digest comes from: "github", "reviewed-pinned", "distribution-review" or "reviewed-official-https".
    std::string integrity_source;
    std::optional<Dependency> dependency;
    static const json::Record table;
};

struct ReleaseInfo {
    std::string game_id;
    std::uint64_t release_id = 0;
    std::string tag, name, body, url;
    std::string published_at;                                 // as the source writes it
    std::uint64_t checked_at = 0;                             // ms since 1970
    std::vector<ReleaseAsset> assets;
    bool prerelease = false;
    std::optional<std::string> newer_tag;                     // of a release that holds nothing reviewed yet
    static const json::Record table;
};
using Releases = std::map<std::string, ReleaseInfo, std::less<>>;                // by game

}

template <>
inline constexpr json::Spelling json::names<catalogue::InstallerPayload>[] = {"inno", "gt4nsis", "xerengeinno"};
template <>
inline constexpr json::Spelling json::names<catalogue::Channel>[] = {
    "stable", "nightly", "prerelease", "stable-windows"};
template <> inline constexpr json::Spelling json::names<catalogue::CpuRequirement>[] = {"avx2", "ssse3-sse4.1"};
template <> inline constexpr json::Spelling json::names<catalogue::ManagedProfile>[] = {
    "stella", "ymir", "applewin", "pcsx2", "dolphin", "rpcs3", "shadps4", "retroarch", "playnite", "sunshine",
    "lararadu", json::also("zararadu"), "kartraradu"};
