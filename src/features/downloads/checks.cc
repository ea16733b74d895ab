/*
 * Decides whether a package may be installed, by holding its metadata against the recipes, pins
 * and release addresses of the catalogue. Jobs and recorded versions both end in
 * check_managed_download, which tests the companion first and then the package itself. Recorded
 * versions must also pass the distribution and processor checks, and a portable reference needs an
 * exact pin on top. The functions keep no state, and a refusal comes back as a failed result.
 */
#include "downloads/checks.h"
#include "base/address.h"
#include "base/text.h"
#include "catalogue/games.h"
#include "catalogue/official.h"
#include "catalogue/project_links.h"
#include "catalogue/recipes.h"
#include "catalogue/release_feed.h"
#include "catalogue/review.h"
#include "downloads/cache.h"
#include <algorithm>

namespace downloads {
namespace {

using namespace catalogue;

// Cave Story's own data lie with the publisher of its first translation.
bool is_game_data(std::string_view game, std::string_view text) {
    auto address = game == "doukutsu-rs" ? Address::parse(text) : std::nullopt;
    return address && address->scheme == "https" && !address->port && !address->query &&
           address->path == "/binaries/dou_1006.zip";
}

Result<> check_dependency(const Recipe& recipe, std::string_view game, std::string_view tag,
                          const std::optional<Dependency>& dependency) {
    // Both directions count: a companion that is present must be the reviewed one, and one that is
    // absent must not be wanted by the recipe for this tag. Testing just the first would let a
    // package through without the files it needs.
    if (dependency ? !is_reviewed_companion(recipe, game, tag, *dependency)
                   : recipe_dependency_for_tag(recipe, tag) != nullptr)
        return fail("The package dependency does not match the reviewed recipe.");
    if (!dependency) return {};
    if (!(is_game_data(game, dependency->url) ||
          is_repository_release_url(dependency->url, dependency->repository, "download/")) ||
        !is_sha256_in_any_case(dependency->sha256) || !dependency_tag_matches(dependency->required_tag, game, tag))
        return fail("Invalid package dependency.");
    return {};
}

// All six fields must agree with one and the same pin. The right name and address with a size that
// is one byte off is no match, nor is a mixture of two pins.
bool is_official_build(std::string_view game, std::uint64_t release_id, const ReleaseAsset& asset) {
    return std::ranges::any_of(official_pins(game), [&](const OfficialPin& pin) {
        return pin.release_id == release_id && pin.asset_id == asset.id && pin.name == asset.name &&
               pin.bytes == asset.size && pin.sha256 == asset.sha256 && pin.url == asset.url;
    });
}

Result<> check_managed_download(std::string_view game, std::uint64_t release_id, std::string_view tag,
                                const ReleaseAsset& asset) {
    const std::string repository = TRY(github_repository(game));
    const Recipe* recipe = installer_recipe(game);
    if (!recipe) return fail("No installation adapter for this game.");
    TRY(check_dependency(*recipe, game, tag, asset.dependency));
    // Games with an official distribution are held to their pinned builds; for the others the
    // address must be a release download of the game's own repository.
    const bool is_from_project = is_official_distribution(game)
                                     ? is_official_build(game, release_id, asset)
                                     : is_repository_release_url(asset.url, repository, "download/");
    const Pin* pin = find_pin(*recipe, release_id, tag, asset);
    // The pin may be null here, and recipe_accepts_package decides whether the recipe can do
    // without one. A digest is required in either case, because the download is later compared
    // with it. A size of 0 is refused, while exactly largest_package still passes.
    if (!is_from_project || !recipe_accepts_package(*recipe, asset.name, pin, asset.sha256) || !asset.sha256 ||
        !is_sha256_in_any_case(*asset.sha256) || asset.size == 0 || asset.size > largest_package || !asset.managed)
        return fail("Invalid managed download metadata.");
    return {};
}

}

Result<> validate_managed_job(const Job& job) {
    // The release carries its own game id, and it must name the same game as the job, since the
    // checks below take the game from one and the tag from the other.
    if (!is_name(job.id, 1, 100) || job.release.game_id != job.game_id)
        return fail("Invalid managed download metadata.");
    // These conditions concern only jobs that take over an existing folder: they must be started
    // by hand, from a release that is no prerelease, for a supported game that is not in setup
    // mode.
    if (job.adoption_source && (job.origin != Origin::manual || job.release.prerelease || !find_support(job.game_id) ||
                                is_setup_mode(job.game_id)))
        return fail("Choose a reviewed Stable package to adopt an existing install.");
    return check_managed_download(job.game_id, job.release.release_id, job.release.tag, job.asset);
}

Result<> check_distribution(std::string_view game, std::string_view tag, const ReleaseAsset& asset) {
    const Game* known = find_game(game);
    // An unknown game gets the same refusal as a known game whose file was not reviewed.
    if (known && is_reviewed_release_asset(*known, tag, asset)) return {};
    return fail("This download is on hold for distribution review.");
}

std::optional<Dependency> missing_dependency(std::string_view game, std::string_view tag) {
    // For other games the recipe is not even looked up, so the answer is empty although their
    // recipe may want a companion.
    const Recipe* recipe = game == "openttd" || game == "doukutsu-rs" ? installer_recipe(game) : nullptr;
    const Dependency* dependency = recipe ? recipe_dependency_for_tag(*recipe, tag) : nullptr;
    return dependency ? std::optional(*dependency) : std::nullopt;
}

ReleaseAsset recorded_asset(const library::InstalledVersion& version) {
    return {.id = version.asset_id,
            .name = version.asset_name,
            .size = version.archive_bytes,
            .url = version.asset_url,
            .sha256 = version.digest,
            .managed = true,
            .integrity_source = version.integrity_source,
            .dependency = version.dependency};
}

// The record is turned back into a release asset and judged by today's rules, so a version that
// was once accepted can be refused now.
Result<ReleaseAsset> check_recorded_package(std::string_view game, const library::InstalledVersion& version) {
    ReleaseAsset asset = recorded_asset(version);
    TRY(check_managed_download(game, version.release_id, version.version, asset));
    TRY(check_distribution(game, version.version, asset));
    // The recipe can be dereferenced because check_managed_download has already refused a game
    // that has none. Keep this line after that check.
    TRY(check_cpu_requirement(*installer_recipe(game)));
    return asset;
}

Result<Job> portable_reference_job(const std::string& game, const library::InstalledVersion& version) {
    const auto asset = TRY(check_recorded_package(game, version));
    const auto* recipe = installer_recipe(game);
    if (!recipe) return fail("This edition has no reviewed installer.");
    const auto* pin = find_pin(*recipe, version.release_id, version.version, asset);
    // Having passed the general checks is not enough: the pin must exist and its digest must equal
    // the recorded one, character for character.
    if (!pin || pin->sha256 != asset.sha256)
        return fail("This exact build needs a published SHA-256 pin before it can be restored on another PC.");
    const auto* project = TRY(catalogue_game(game));
    Job job{.id = "portable-reference",
            .game_id = game,
            .title = project->title,
            .release = {.game_id = game,
                        .release_id = version.release_id,
                        .tag = version.version,
                        .url = project->source,
                        .assets = {asset}},
            .asset = asset,
            .status = Status::verifying};
    // The sum of the parts stops at the largest 64-bit number. If the total were that maximum and
    // a part had 5 bytes, the addition would wrap to 4, and the line below puts the maximum back.
    for (auto& part : job_download_parts(job))
        if (__builtin_add_overflow(job.total, part.size, &job.total)) job.total = ~std::uint64_t{0};
    return job;
}

}
