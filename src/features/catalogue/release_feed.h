#pragma once
#include "base/address.h"
#include "base/result.h"
#include "catalogue/records.h"
#include "net/client.h"
#include <string_view>

// The newest releases of games, as GitHub's public interface tells them.
namespace catalogue {

struct GitHubAsset {
    std::uint64_t id = 0;
    std::string name;
    std::uint64_t size = 0;
    std::string browser_download_url;
    std::optional<std::string> digest;                        // "sha256:" and 64 digits
    static const json::Record table;
};

struct GitHubRelease {
    std::uint64_t id = 0;
    std::string tag_name;
    std::optional<std::string> name, body;
    std::string html_url;
    std::optional<std::string> published_at;
    std::vector<GitHubAsset> assets;
    bool prerelease = false, draft = false;
    static const json::Record table;
};

// How the launcher downloads a release's file. `site` tells the host who asks.
net::Profile github_download_profile(std::string_view site);

// Until when somebody waits for an answer, however many questions it takes.
using Deadline = std::chrono::steady_clock::time_point;

// Asks for the newest release on the game's channel. Blocks; stores nothing.
Result<ReleaseInfo> fetch_latest_release(net::Client& client, std::string_view game, Deadline end = Deadline::max());
inline constexpr char asked_too_often[] = "asked_too_often";  // the code when the host answers nobody here for an hour
// Whether that failed because there is no such release.
bool is_missing_release(const Error& refusal);
// The same for the release of that tag.
Result<ReleaseInfo> fetch_tagged_release(net::Client& client, std::string_view game, std::string_view tag,
                                         Deadline end);

// The first release of a page that the game can use, or nothing.
const GitHubRelease* pick_feed_release(const std::vector<GitHubRelease>& page, const Recipe& recipe);
Result<ReleaseInfo> release_info_from_github(std::string_view game, const GitHubRelease& release);

// Whether an address is a page ("tag/") or a file ("download/") among the repository's releases.
bool is_repository_release_url(std::string_view address, std::string_view repository, std::string_view kind);

struct ReleaseContext {
    std::string_view game, repository;
    const Recipe* recipe;                                     // may be missing
    std::uint64_t release_id;
    std::string_view tag;
};
// The file as the launcher may offer it, or nothing.
std::optional<ReleaseAsset> select_release_asset(const ReleaseContext& release, const GitHubAsset& asset);

}
