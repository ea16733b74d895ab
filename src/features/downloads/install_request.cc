/*
 * Turns a wish to install or repair a game into a queued job. Both ways first refuse busy games
 * and offline use, then make sure that the install folder can be used, and end in
 * enqueue_download. An install takes the release the launcher knows today, whereas a repair builds
 * a release with a single asset from the installed version's record. The caller passes a Core, so
 * the checks and the queueing see the same state.
 */
#include "downloads/install_request.h"
#include "base/clock.h"
#include "catalogue/recipes.h"
#include "catalogue/releases.h"
#include "downloads/checks.h"
#include "downloads/queue.h"
#include "downloads/update_policy.h"
#include "files/guards.h"
#include "library/document.h"
#include "preferences/games.h"
#include "storage/busy.h"
#include "storage/locations.h"
#include <algorithm>

namespace downloads {
namespace {

using catalogue::ReleaseAsset, catalogue::ReleaseInfo;

Result<ReleaseInfo> release_for_install(Core& core, const std::string& game, std::uint64_t asset_id) {
    TRY(storage::ensure_may_be_queued(core, game));
    if (core.preferences->is_offline()) return fail("Enable online features first.", "offline");
    const auto release = core.releases->find(game);
    if (!release) return fail("Check the developer's latest release first.");
    const auto* entry = core.library->find(game);
    // The entry may be null for a game that is not in the library yet, so why_held has to cope
    // with that.
    if (const auto held = why_held(entry, *release, asset_id)) return fail(std::string(sentence_of(*held)));
    // The path itself is not used; the call is there to refuse an unusable folder before anything
    // is saved or downloaded.
    TRY(game_install_folder(core, game));
    // What follows is for games new to the library: the package must be a managed one with an
    // installer, and then the game is added.
    if (entry) return *release;

    const bool is_package = std::ranges::any_of(
        release->assets, [&](const ReleaseAsset& asset) { return asset.id == asset_id && asset.managed; });
    if (!is_package || !catalogue::installer_recipe(game)) return fail("Choose a supported Windows package.");
    // Saved last, so that a request refused by one of the checks above does not leave the game in
    // the library.
    TRY(preferences::save_game_to_library(*core.preferences, game));
    return *release;
}

// Records from before the package's size was kept: the release that is known today may still offer the same file.
Result<std::uint64_t> recorded_size(const Core& core, std::string_view game, const ReleaseAsset& recorded) {
    if (recorded.size > 0) return recorded.size;
    if (const auto release = core.releases->find(game))
        for (const ReleaseAsset& asset : release->assets)
            if (asset.id == recorded.id && asset.url == recorded.url && asset.sha256 == recorded.sha256 &&
                asset.size > 0)
                return asset.size;
    return fail("This installation predates exact-version repair. Check its release and use Repair on the release card "
                "once to upgrade the manifest.");
}

}

Result<std::string> queue_game_install(Core& core, const std::string& game, std::uint64_t asset_id,
                                       std::optional<Path> adopted, std::optional<Uuid> remote_request) {
    auto release = TRY(release_for_install(core, game, asset_id));
    return enqueue_download(*core.downloads, {.release = std::move(release),
                                              .asset_id = asset_id,
                                              .adoption_source = std::move(adopted),
                                              .remote_request = remote_request});
}

// The update policy is not asked here, because the same version is installed again and nothing is
// updated.
Result<std::string> repair_recorded_package(Core& core, const std::string& game) {
    TRY(storage::ensure_may_be_queued(core, game));
    if (core.preferences->is_offline())
        return fail("Enable online features to repair the recorded package.", "offline");
    const auto* installed = core.library->installation(game);
    if (!installed) return fail("This copy is managed outside Tolvu.");
    TRY(game_install_folder(core, game));

    const library::InstalledVersion& version = installed->current;
    ReleaseAsset asset = recorded_asset(version);
    asset.size = TRY(recorded_size(core, game, asset));
    // Must come before the asset is moved into the release below. A recorded companion is kept;
    // the catalogue fills in just a missing one.
    if (!asset.dependency) asset.dependency = missing_dependency(game, version.version);
    // The release has the recorded id and tag and one asset, so the asset id given to
    // enqueue_download can match nothing but the recorded package, even if a newer release is
    // known.
    ReleaseInfo release{.game_id = game,
                        .release_id = version.release_id,
                        .tag = version.version,
                        .name = "Repair recorded engine",
                        .url = version.release_url,
                        .checked_at = now_unix_ms(),
                        .assets = {std::move(asset)}};
    return enqueue_download(*core.downloads, {.release = std::move(release), .asset_id = version.asset_id});
}

Result<Path> game_install_folder(const Core& core, std::string_view game) {
    // The game's id is joined to the library folder like an entry of an archive, so an id that is
    // refused as a path ends here. A root of "games" and the id "openttd" give "games/openttd".
    const Path folder = TRY(files::join_archive_entry(TRY(storage::resolve_install_root(core, game)), game));
    TRY(files::check_library_folder(folder));
    return folder;
}

}
