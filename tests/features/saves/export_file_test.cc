/*
 * Makes each write under the player's folder fail for lack of space, and checks that an export to
 * another folder still succeeds.
 */
#include "saves/export_file.h"
#include "files/files.h"
#include "support/profile.h"
#include <doctest/doctest.h>

TEST_CASE("saves are exported to another disk when the launcher's own is full") {
    Profile player;
    const TemporaryFolder disk;
    files::interfere([&](files::Step step, const files::Path& path) {
        const bool is_full = step == files::Step::write && path.native().starts_with(player.folder.path.native());
        return is_full ? std::make_error_code(std::errc::no_space_on_device) : files::Failure();
    });
    const auto exported = saves::write_export_file(player.store, disk / "saves.zip", "all", "zip");
    // Clears the hook before the checks, so that it cannot affect later file work.
    files::interfere({});
    CHECK(exported);
    CHECK(text_in(disk / "saves.zip") == "all");
}
