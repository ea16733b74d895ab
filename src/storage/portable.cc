/*
 * Decides whether a version's package can stand in for its files: the recorded package must pass
 * its check, the game must have an installer recipe, and a pin for this release must carry the
 * same SHA-256.
 */
#include "storage/portable.h"
#include "catalogue/recipes.h"
#include "downloads/checks.h"

namespace storage {

Result<catalogue::ReleaseAsset> portable_package(std::string_view game, const library::InstalledVersion& version) {
    auto asset = TRY(downloads::check_recorded_package(game, version));
    const auto* recipe = catalogue::installer_recipe(game);
    if (!recipe) return fail("This edition has no reviewed installer.");
    const auto* pin = catalogue::find_pin(*recipe, version.release_id, version.version, asset);
    if (!pin || pin->sha256 != asset.sha256)
        return fail("This exact build needs a published SHA-256 pin before it can be restored on another PC.");
    return asset;
}

}
