/*
 * Compares a release with the version that an entry would replace, and derives from it what is
 * held back, whether there is an update, and which file a policy may take unasked. Dotted numbers
 * settle which version is higher, while ids and digests settle whether a package is the installed
 * one. Nothing is stored here, so an answer holds only until the entry, the release or the job
 * changes.
 */
#include "downloads/update_policy.h"
#include "base/text.h"
#include "catalogue/games.h"
#include "catalogue/review.h"
#include <algorithm>
#include <array>
#include <charconv>
#include <ranges>

namespace downloads {
namespace {

using library::InstalledVersion, library::version_to_replace;
using library::UpdateMode;
using catalogue::Dependency, catalogue::ReleaseAsset, catalogue::ReleaseInfo;

// The dependency's digest counts too: the same asset with another dependency is not the installed
// one. Two missing dependencies are equal.
bool is_installed(const InstalledVersion& installed, const ReleaseInfo& release, const ReleaseAsset& asset) {
    auto digest = [](const std::optional<Dependency>& dependency) {
        return dependency ? std::optional(dependency->sha256) : std::nullopt;
    };
    return installed.release_id == release.release_id && installed.asset_id == asset.id &&
           asset.sha256 == installed.digest && digest(asset.dependency) == digest(installed.dependency);
}

// The prefix is a view into the parsed text, which must outlive it.
struct DottedVersion {
    std::string_view prefix;                                  // before the first digit
    std::array<std::uint64_t, 4> numbers{};
};

// `v1.10` gives the prefix `v` and the numbers 1, 10, 0, 0, and so equals `v1.10.0`. More than
// four parts, a number too large for 64 bits, or a tail as in `1.2-beta` give nothing.
std::optional<DottedVersion> parse_dotted_version(std::string_view text) {
    text = trim(text);
    const std::size_t start = text.find_first_of("0123456789");
    if (start == text.npos) return std::nullopt;
    DottedVersion version{text.substr(0, start)};
    const auto parts = split(text.substr(start), '.');
    if (parts.size() > version.numbers.size()) return std::nullopt;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        auto [end, problem] = std::from_chars(parts[i].begin(), parts[i].end(), version.numbers[i]);
        if (problem != std::errc() || end != parts[i].end()) return std::nullopt;
    }
    return version;
}

// A job from a launch runs under any mode but manual, others only under automatic or priority. A
// change from on_launch to automatic thus keeps a launch job, while the reverse change holds an
// automatic one.
bool admits(UpdateMode mode, Origin origin) {
    return origin == Origin::on_launch ? mode != UpdateMode::manual
                                       : mode == UpdateMode::automatic || mode == UpdateMode::priority;
}

}

std::optional<std::strong_ordering> compare_versions(std::string_view one, std::string_view other) {
    const auto a = parse_dotted_version(one), b = parse_dotted_version(other);
    if (!a || !b || !same_ignoring_ascii_case(a->prefix, b->prefix)) return std::nullopt;
    return a->numbers <=> b->numbers;
}

// Versions that cannot be compared do not count as older, since an empty result is not equal to
// `less`.
static bool is_older(const ReleaseInfo& release, const InstalledVersion& installed) {
    return compare_versions(release.tag, installed.version) == std::strong_ordering::less;
}

// Age comes first, so an older release is refused with or without a hold. Under a hold the very
// file that is installed still passes, and without a version to replace nothing is held.
std::optional<Wait> why_held(const library::Entry* entry, const ReleaseInfo& release, std::uint64_t asset_id) {
    const InstalledVersion* installed = entry ? version_to_replace(*entry) : nullptr;
    if (installed && is_older(release, *installed)) return Wait::older;
    if (!installed || !entry->updates.hold) return std::nullopt;
    auto asset = std::ranges::find(release.assets, asset_id, &ReleaseAsset::id);
    if (asset != release.assets.end() && is_installed(*installed, release, *asset)) return std::nullopt;
    return Wait::hold;
}

// A job that the player asked for answers only to age and hold. Others also need a version to
// replace, and are held by policy once there is none.
std::optional<Wait> why_held(const library::Entry* entry, const Job& job) {
    if (const auto held = why_held(entry, job.release, job.asset.id)) return held;
    if (job.origin == Origin::manual) return std::nullopt;
    if (entry && version_to_replace(*entry) && admits(entry->updates.mode, job.origin)) return std::nullopt;
    return Wait::policy;
}

bool update_available(const library::Entry& entry, const ReleaseInfo& release) {
    const InstalledVersion* installed = version_to_replace(entry);
    auto packages = release.assets | std::views::filter(&ReleaseAsset::managed);
    if (!installed || packages.empty() || is_older(release, *installed)) return false;
    return std::ranges::none_of(packages, [&](const ReleaseAsset& asset) {
        return is_installed(*installed, release, asset);
    });
}

std::optional<std::uint64_t> policy_update_candidate(const library::Entry& entry, const ReleaseInfo& release) {
    if (release.prerelease || !update_available(entry, release)) return std::nullopt;
    // Stricter than `update_available`, which also admits versions that are equal or cannot be
    // compared. Its success also ensures that there is a version to replace, so the pointer may be
    // followed.
    if (compare_versions(release.tag, version_to_replace(entry)->version) != std::strong_ordering::greater)
        return std::nullopt;
    const auto* game = catalogue::find_game(entry.game_id);
    std::optional<std::uint64_t> only;
    for (const ReleaseAsset& asset : release.assets) {
        if (!game || !asset.managed || !is_reviewed_release_asset(*game, release.tag, asset)) continue;
        // A second reviewed file leaves a choice open, so none is taken rather than the first.
        if (only) return std::nullopt;
        only = asset.id;
    }
    return only;
}

}
