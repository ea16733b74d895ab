#pragma once
#include "catalogue/records.h"
#include <string_view>

// Which files of games may be offered: those whose distribution somebody has reviewed. Emulators, tools and
// applications need no review.
namespace catalogue {

const DistributionReview& distribution_review();

bool has_reviewed_distribution(const Game& game);
bool is_reviewed_release_asset(const Game& game, std::string_view tag, const ReleaseAsset& asset);
// The digest that the review knows for exactly this file, for sources that publish none.
const std::string* reviewed_asset_sha256(std::string_view game, std::string_view tag, const ReleaseAsset& asset);
// Drops the files that may not be offered.
void normalize_release_assets(ReleaseInfo& release);

}
