/*
 * Compares release assets with a bundled review document and drops those that it does not list.
 * Games need an exact entry there, while three other categories pass without one and the remaining
 * categories are refused. The document is read at the first question and kept until the program
 * ends, so spans and pointers into it stay valid.
 */
#include "catalogue/review.h"
#include "catalogue/documents.h"
#include "catalogue/games.h"
#include <algorithm>
#include <span>

namespace catalogue {
namespace {

bool needs_no_review(const Game& game) {
    return game.category == "Apps" || game.category == "Emulators" || game.category == "Tools";
}

// A game without an entry gets an empty span, so a search in it finds nothing and the asset is
// refused.
std::span<const ReviewedAsset> reviewed_assets(std::string_view game) {
    const auto& reviewed = distribution_review().game_assets;
    auto found = reviewed.find(game);
    return found == reviewed.end() ? std::span<const ReviewedAsset>() : found->second;
}

bool same_dependency(const std::optional<ReviewedDependency>& reviewed, const std::optional<Dependency>& dependency) {
    // Two absent dependencies are equal; one present and one absent are not.
    if (!reviewed || !dependency) return !reviewed && !dependency;
    return reviewed->asset_id == dependency->asset_id && reviewed->archive_sha256 == dependency->sha256;
}

}

const DistributionReview& distribution_review() {
    static const auto read_once =
        read_document<DistributionReview>("distribution-review.json", "Invalid bundled distribution review");
    return read_once;
}

bool has_reviewed_distribution(const Game& game) {
    // An entry with an empty list counts as no review.
    return needs_no_review(game) || (game.category == "Games" && !reviewed_assets(game.id).empty());
}

bool is_reviewed_release_asset(const Game& game, std::string_view tag, const ReleaseAsset& asset) {
    if (game.category != "Games") return needs_no_review(game);
    return std::ranges::any_of(reviewed_assets(game.id), [&](const ReviewedAsset& reviewed) {
        // All fields must agree. An asset with the reviewed name and URL but another size or hash
        // is refused.
        return reviewed.tag == tag && reviewed.asset_id == asset.id && reviewed.name == asset.name &&
               reviewed.size == asset.size && reviewed.url == asset.url && reviewed.sha256 == asset.sha256 &&
               same_dependency(reviewed.dependency, asset.dependency);
    });
}

const std::string* reviewed_asset_sha256(std::string_view game, std::string_view tag, std::uint64_t asset_id,
                                         std::string_view url, std::string_view name, std::uint64_t size) {
    // The hash is not compared here but handed back, so that the caller has the reviewed value for
    // a file known by its other fields. Null means that no entry matches.
    for (const ReviewedAsset& reviewed : reviewed_assets(game))
        if (reviewed.tag == tag && reviewed.asset_id == asset_id && reviewed.url == url && reviewed.name == name &&
            reviewed.size == size)
            return &reviewed.sha256;
    return nullptr;
}

void normalize_release_assets(ReleaseInfo& release) {
    const Game* game = find_game(release.game_id);
    // A game that the catalogue does not know loses all its assets.
    std::erase_if(release.assets, [&](const ReleaseAsset& asset) {
        return !game || !is_reviewed_release_asset(*game, release.tag, asset);
    });
}

}
