/*
 * Checks when locate_freedoom_save_folder gives out the game's folder and when it refuses. The
 * library entry must match the expected install in each detail, no download may be in the middle
 * of activating, and the folder must not be a link. Verify::record goes by the stored entry, while
 * Verify::content also looks at the files.
 */
#include "saves/freedoom.h"
#include "downloads/queue.h"
#include "support/freedoom.h"
#include "support/profile.h"
#include <doctest/doctest.h>

using namespace saves;
namespace fs = std::filesystem;

TEST_CASE("saves are touched only in the reviewed install with its default options") {
    Profile player;
    const auto locate = [&](Verify verify = Verify::record) -> std::string {
        const auto folder = locate_freedoom_save_folder(**player.store.lock(), verify);
        return folder ? "found " + folder->native() : folder.error().text;
    };
    const std::string refusal = freedoom_phase_1.refusal;
    CHECK(locate() == refusal);
    const library::Entry good = lay_freedoom(player.folder.path);
    const Path folder = good.now.executable.parent_path();
    // Starts from the good entry each time, so changes do not add up and each refusal comes from a
    // single difference.
    const auto put = [&](auto&& change) {
        library::Entry entry = good;
        change(entry);
        REQUIRE(put_library_entry(*player.store.lock().value()->library, entry));
    };

    // One deviation each, down to the letter case of an argument. The dependency is checked by
    // asset and by digest, and may not be absent.
    const std::function<void(library::Entry&)> odd[] = {
        [](auto& entry) { entry.now.arguments.push_back("-fast"); },
        [](auto& entry) { entry.now.arguments[0] = "-IWAD"; },
        [&](auto& entry) { entry.now.working_directory = folder; },
        [](auto& entry) { entry.now.sha256 = std::string(64, '0'); },
        [](auto& entry) { entry.now.managed->current.asset_id = 1; },
        [](auto& entry) { entry.now.managed->current.digest = std::string(64, '0'); },
        [](auto& entry) { entry.now.managed->current.dependency->asset_id = 1; },
        [](auto& entry) { entry.now.managed->current.dependency->sha256 = std::string(64, '0'); },
        [](auto& entry) { entry.now.managed->current.dependency.reset(); },
        [](auto& entry) { entry.now.managed.reset(); },
    };
    for (auto& change : odd) {
        put(change);
        CHECK(locate() == refusal);
    }
    put([](auto&) {});
    CHECK(locate() == "found " + folder.native());
    CHECK(locate(Verify::content) == "found " + folder.native());

    // Replaces the whole job list, so there is one download at a time and its status alone
    // decides.
    const auto download = [&](downloads::Status status) {
        REQUIRE(player.store.lock().value()->downloads->stored.change(
            [&](auto& next) { next.jobs = {{.id = "download-1", .game_id = "freedoom-1", .status = status}}; }));
    };
    download(downloads::Status::activating);
    CHECK(locate() == "Finish or cancel this game's download first.");
    download(downloads::Status::paused);                      // the game can be played, and its saves are synced
    CHECK(locate() == "found " + folder.native());

    // The entry still matches, so the check by record passes; only the check by content notices
    // the changed WAD.
    write_text(folder / "freedoom1.wad", "others");
    CHECK(locate() == "found " + folder.native());
    CHECK(locate(Verify::content) == refusal);
    write_text(folder / "levels", "levels");
    fs::remove(folder / "freedoom1.wad");
    // A link in place of the WAD is refused as well when content is verified.
    fs::create_symlink("levels", folder / "freedoom1.wad");
    CHECK(locate(Verify::content) == refusal);

    // The path stays the same but now leads through a link. That is refused even in the default
    // mode, and with its own message.
    fs::rename(folder, player.folder / "elsewhere");
    fs::create_directory_symlink(player.folder / "elsewhere", folder);
    CHECK(locate() == "Cloud saves require an ordinary local game folder.");
}
