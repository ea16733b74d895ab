/*
 * Tests how the launcher takes over a copy of a game that the player already has, and what of it
 * survives in the launcher's own copy. A test lays out such a copy, answers the launcher's dialog
 * with its path, queues the adoption and waits until the library names an executable in a new
 * folder. For RetroArch a small package stands in for the real one, which needs altered catalogue
 * documents. They must be in place before the Player is made and outlast it, hence the order of
 * declaration.
 */
#include "archive/package.h"
#include "base/digest.h"
#include "support/player.h"
#include "support/program.h"
#include "support/runner.h"
#include "support/seven_zip.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

namespace {

// The hosts' releases, and documents that know a package of ours in place of the true RetroArch.
struct Catalogue {
    TemporaryFolder releases, documents;

    explicit Catalogue(const std::string& package) {
        // The documents are changed in a copy, so the project's own data stays as it is.
        copy_folder(PROJECT "/data", documents.path);
        for (const char* name : {"official-distributions.json", "installers.json"}) {
            std::string text = text_in(documents / name);
            // The size and the digest on record give way to those of our package. For one of 500
            // bytes, the first 202509078 in each document becomes 500.
            for (auto& [theirs, ours] :
                 {std::pair(std::string("202509078"), std::to_string(package.size())),
                  {"b2139b1d0f9d4526dc6b5ce23cbb3efdc766096fa6f2c3df016818b486ac6372", sha256_hex(package)}}) {
                // Stops here with the missing text when the documents have moved on to another
                // release. Otherwise the replacement below would throw for its position.
                REQUIRE(text.contains(theirs));
                text.replace(text.find(theirs), theirs.size(), ours);
            }
            write_text(documents / name, text);
        }
        // The folders repeat the host and path of the download address.
        const auto folder = releases / "buildbot.libretro.com/stable/1.22.2/windows/x86_64";
        std::filesystem::create_directories(folder);
        write_text(folder / "RetroArch.7z", package);
        setenv("DOCUMENTS", documents.path.c_str(), 1);
    }
    // The variable belongs to the whole process and would reach later tests.
    ~Catalogue() { unsetenv("DOCUMENTS"); }
};

// The launcher's copy of the game, once there is another one than before.
std::filesystem::path next_copy(Player& player, const std::string& game, const std::filesystem::path& before = {}) {
    std::filesystem::path folder;
    player.wait_for([&](const json::Value& now) {
        // The last job is the newest. There must be one, so call this only after something has
        // been queued.
        const json::Value& job = now.find<json::Array>("downloads")->back();
        // A failed job ends the test at once with its own message, not with a timeout.
        REQUIRE_MESSAGE(*job.find<std::string>("error") == "", *job.find<std::string>("error"));
        for (const json::Value& entry : *now.find<json::Array>("entries"))
            if (*entry.find<std::string>("gameId") == game)
                folder = std::filesystem::path(*entry.find<std::string>("executable")).parent_path();
        // After an update the library names the old folder for a while, so being set is not
        // enough: it must differ from the one before.
        return !folder.empty() && folder != before;
    });
    return folder;
}

std::filesystem::path take_over(Player& player, const std::string& game, std::uint64_t asset,
                                const std::filesystem::path& own) {
    // The answer to the dialog is given before the command that asks for it. The path goes into
    // the JSON as it is, so it must hold no quotes or backslashes.
    player.launcher->say(fmt::format(R"({{"dialog":"{}"}})", own.native()));
    const std::string id = player("queue_adopt_game", fmt::format(R"({{"gameId":"{}","assetId":{}}})", game, asset));
    // The id still has its JSON quotes. A refusal begins with "!" instead, and is shown as the
    // message.
    REQUIRE_MESSAGE(id.starts_with("\"download-"), id);
    return next_copy(player, game);
}

}

TEST_CASE("RetroArch goes on with the settings of a copy that is taken over, also after the next update") {
    const std::string program = windows_program("RetroArch");
    const Catalogue catalogue(make_7z({{"RetroArch-Win64/retroarch.exe", program}}));
    Player player(catalogue.releases.path);
    StubRunner runner(Launcher::configuration(player.home));
    const auto own = player.home / "RetroArch-Win64";
    std::filesystem::create_directories(own / "saves");
    write_text(own / "retroarch.exe", program);
    write_text(own / "saves/boats.srm", "deep");
    bool has_settings = false;
    SUBCASE("beside the program") { write_text(own / "retroarch.cfg", "mine"), has_settings = true; }
    // Empty, but needed: doctest runs the test once for each subcase, and this is the run without
    // settings.
    SUBCASE("elsewhere") {}

    CHECK(player("check_release", R"({"gameId":"retroarch"})").contains("1.22.2"));
    std::filesystem::path folder = take_over(player, "retroarch", 12200264, own);
    // The same checks hold for the copy taken over and for the one that the repair puts in its
    // place.
    for (const bool is_updated : {false, true}) {
        if (is_updated) {
            CHECK(player("repair_game", R"({"gameId":"retroarch"})").starts_with("\"download-"));
            folder = next_copy(player, "retroarch", folder);
        }
        CHECK(text_in(folder / "saves/boats.srm") == "deep");
        CHECK(text_in(folder / "retroarch.cfg") == (has_settings ? "mine" : ""));
        CHECK_FALSE(player("launch_game", R"({"gameId":"retroarch"})").starts_with('!'));
        // The runner reports the folder first, then one argument on each line. The empty line at
        // the end shows that nothing follows the settings file.
        const std::string started = runner.started(), own_settings = "/retroarch.exe\n--config\nretroarch.cfg\n\n";
        CHECK(started.starts_with(folder.native() + '\n'));
        CHECK(started.contains(own_settings) == has_settings);
        runner.end();
        // The next round changes the game's files, which is refused while the game runs.
        player.wait_for([](const json::Value& now) { return now.find<json::Array>("running")->empty(); });
    }
}

TEST_CASE("a copy of OpenTTD is taken over without the graphics that the launcher adds") {
    const auto package = Player::sample_releases() /
                         "cdn.openttd.org/openttd-releases/15.3/openttd-15.3-windows-win64.zip";
    if (!std::filesystem::exists(package)) return;            // a build for players
    Player player;
    // The player's copy is unpacked from the same release, so the graphics checked at the end can
    // only come from the launcher.
    REQUIRE(archive::extract_zip_package(package, player.home / "own"));
    const auto own = player.home / "own/openttd-windows-win64";
    std::filesystem::create_directories(own / "save");
    write_text(own / "save/boats.sav", "deep");
    const auto folder = take_over(player, "openttd", 305326083, own);
    CHECK(text_in(folder / "save/boats.sav") == "deep");
    CHECK(std::filesystem::exists(folder / "baseset/OpenGFX2_Classic-0.8.1.tar"));
}
