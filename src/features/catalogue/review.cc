/*
 * Offers a release file of a game only when a bundled review document lists exactly that file; the
 * three other categories named below pass without a look at it. The document is read on first use
 * and shared by all lookups. Tag, name, id, size and address settle which file it is, and digest
 * and dependency are compared on top of that when deciding whether it may stay in a release.
 */
#include "catalogue/review.h"
#include "base/text.h"
#include "catalogue/documents.h"
#include "catalogue/games.h"
#include <algorithm>
#include <span>

namespace catalogue {
namespace {

bool needs_no_review(const Game& game) {
    return game.category == "Apps" || game.category == "Emulators" || game.category == "Tools";
}

std::span<const ReviewedAsset> reviewed_assets(std::string_view game) {
    const auto& reviewed = distribution_review().game_assets;
    auto found = reviewed.find(game);
    return found == reviewed.end() ? std::span<const ReviewedAsset>() : found->second;
}

bool same_dependency(const std::optional<ReviewedDependency>& reviewed, const std::optional<Dependency>& dependency) {
    // Two missing dependencies count as the same, but one missing and one present do not, so a
    // file that gains or loses its dependency no longer fits its review.
    if (!reviewed || !dependency) return !reviewed && !dependency;
    return agree(reviewed->asset_id, dependency->asset_id) && reviewed->archive_sha256 == dependency->sha256;
}

// Whether it is that file by all but its content. Addresses that were not copied from the host may write the names of
// owner and project in other letter case than it does.
bool is_same_file(const ReviewedAsset& reviewed, std::string_view tag, const ReleaseAsset& asset) {
    return reviewed.tag == tag && reviewed.name == asset.name && agree(reviewed.asset_id, asset.id) &&
           agree(reviewed.size, asset.size) &&
           (reviewed.url == asset.url ||
            (reviewed.asset_id == 0 && same_ignoring_ascii_case(reviewed.url, asset.url)));
}

}

const DistributionReview& distribution_review() {
    static const auto read_once =
        read_document<DistributionReview>("distribution-review.json", "Invalid bundled distribution review");
    return read_once;
}

bool has_reviewed_distribution(const Game& game) {
    return needs_no_review(game) || (game.category == "Games" && !reviewed_assets(game.id).empty());
}

bool is_reviewed_release_asset(const Game& game, std::string_view tag, const ReleaseAsset& asset) {
    if (game.category != "Games") return needs_no_review(game);
    // One entry has to fit in full. The digest is compared here and not in is_same_file, so that
    // reviewed_asset_sha256 can still find the entry of a file whose digest is not known yet.
    return std::ranges::any_of(reviewed_assets(game.id), [&](const ReviewedAsset& reviewed) {
        return is_same_file(reviewed, tag, asset) && reviewed.sha256 == asset.sha256 &&
               same_dependency(reviewed.dependency, asset.dependency);
    });
}

// The pointer leads into the shared review document, which lives until the program ends; callers
// must not free it. Null means that no entry fits.
const std::string* reviewed_asset_sha256(std::string_view game, std::string_view tag, const ReleaseAsset& asset) {
    for (const ReviewedAsset& reviewed : reviewed_assets(game))
        if (is_same_file(reviewed, tag, asset)) return &reviewed.sha256;
    return nullptr;
}

void normalize_release_assets(ReleaseInfo& release) {
    const Game* game = find_game(release.game_id);
    std::erase_if(release.assets, [&](const ReleaseAsset& asset) {
        // A release whose game is not in the catalogue loses all its files.
        return !game || !is_reviewed_release_asset(*game, release.tag, asset);
    });
}

}
