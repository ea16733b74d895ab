/*
 * Turns the bundled list of pinned builds into release records for three distributions. The fixed
 * table gives a distribution its texts and the document gives its pins; the last fitting pin
 * becomes a release with one asset, which the installer recipe then completes. The testing release
 * of OpenTTD builds on the stable one, whose graphics package it takes over, and has to pass one
 * more check before it is handed out.
 */
#include "catalogue/official.h"
#include "base/clock.h"
#include "catalogue/documents.h"
#include "catalogue/games.h"
#include "catalogue/recipes.h"
#include "catalogue/review.h"
#include <algorithm>

namespace catalogue {
namespace {

struct Distribution { std::string_view name, title, description; };
constexpr Distribution distributions[] = {
    {"dolphin", "Dolphin",
     "Reviewed official Windows x64 distribution. Requires the x64 Visual C++ v14 runtime. "
     "Tolvu keeps application data in a separate profile."},
    {"retroarch", "RetroArch",
     "Reviewed official standalone Windows x64 distribution. Tolvu uses a separate profile for settings, cores and "
     "personal data. No game files, BIOS or bulk core collection are installed."},
    {"openttd", "OpenTTD",
     "Installs OpenTTD and the free OpenGFX2 Classic graphics together. Select Play after the download finishes."},
};

// The last match wins, so the document has to list its builds from oldest to newest. With pins
// 1.0, 1.1 and 1.2, of which only 1.2 is for testing, false gives 1.1 and true gives 1.2. Null
// when no pin is of the wanted sort.
const OfficialPin* newest(std::string_view name, bool testing) {
    const OfficialPin* last = nullptr;
    for (const OfficialPin& pin : official_pins(name)) if (pin.testing == testing) last = &pin;
    return last;
}

// Leaves body, managed and dependency for the callers to fill in. The list of assets gets exactly
// one entry, which is why they may use assets.front() without a test.
ReleaseInfo release_of(const Distribution& distribution, const OfficialPin& pin) {
    return {.game_id = std::string(distribution.name),
            .release_id = pin.release_id,
            .tag = pin.version,
            .name = std::string(distribution.title) + " " + pin.version,
            .url = pin.release_url,
            .checked_at = now_unix_ms(),
            .assets = {{.id = pin.asset_id, .name = pin.name, .size = pin.bytes, .url = pin.url, .sha256 = pin.sha256,
                        .integrity_source = "reviewed-official-https"}},
            .prerelease = pin.testing};
}

}

const OfficialDistributions& official_distributions() {
    static const auto read_once =
        read_document<OfficialDistributions>("official-distributions.json", "Invalid reviewed official distributions");
    return read_once;
}

bool is_official_distribution(std::string_view name) {
    return std::ranges::find(distributions, name, &Distribution::name) != std::end(distributions);
}

std::span<const OfficialPin> official_pins(std::string_view name) {
    auto found = official_distributions().find(name);
    // A name without an entry gives an empty span, so that newest returns null for it.
    return found == official_distributions().end() ? std::span<const OfficialPin>() : found->second;
}

Result<ReleaseInfo> reviewed_official_release(std::string_view name) {
    auto distribution = std::ranges::find(distributions, name, &Distribution::name);
    if (distribution == std::end(distributions)) return fail("Unknown official distribution adapter.");
    const OfficialPin* pin = newest(name, false);
    if (!pin) return fail("No reviewed official package.");
    ReleaseInfo release = release_of(*distribution, *pin);
    release.body = distribution->description;
    // Without a recipe the asset keeps its default `managed` and has no companion, but the release
    // is still returned.
    if (const Recipe* recipe = installer_recipe(name)) {
        ReleaseAsset& asset = release.assets.front();
        asset.managed = recipe_approves_file(*recipe, pin->name);
        if (const Dependency* dependency = recipe_dependency_for_tag(*recipe, pin->version))
            asset.dependency = *dependency;
    }
    return release;
}

Result<ReleaseInfo> reviewed_openttd_testing_release() {
    const ReleaseInfo stable = TRY(reviewed_official_release("openttd"));
    const OfficialPin* pin = newest("openttd", true);
    if (!pin) return fail("There is no reviewed OpenTTD testing build.");
    // Empty when the stable release found no recipe, or a recipe without a companion. The testing
    // build is not offered without its graphics.
    const auto& graphics = stable.assets.front().dependency;
    if (!graphics) return fail("The reviewed OpenTTD graphics package is unavailable.");
    // "openttd" is a row of the table, so the result of find may be used unchecked.
    ReleaseInfo release = release_of(*std::ranges::find(distributions, "openttd", &Distribution::name), *pin);
    ReleaseAsset& asset = release.assets.front();
    asset.managed = true;
    asset.dependency = graphics;
    const Game* game = TRY(catalogue_game("openttd"));
    // Has to follow the two assignments above, because the check is given the asset as a whole,
    // companion included.
    if (!is_reviewed_release_asset(*game, release.tag, asset))
        return fail("The OpenTTD testing build is on hold for distribution review.");
    return release;
}

}
