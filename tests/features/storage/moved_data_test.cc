/*
 * Moves the data folder, or the disk that holds a library chosen elsewhere, while the launcher is
 * stopped, then asks the restarted launcher whether the game, its save and its repairs are found
 * in the new place. The fixture does the moving and waits for a version's folder to change after a
 * command. Both tests return at once when the sample game is not there.
 */
#include "json/read.h"
#include "support/keeper.h"
#include "support/soon.h"
#include <doctest/doctest.h>

namespace {

const std::string named = R"({"gameId":"paper-boats"})";

struct Mover : Keeper {
    const fs::path link = data();

    // The order counts: the launcher stops before its folder is renamed, canonical() resolves the
    // link while it still exists, and start() comes when the link leads to the new place.
    void move_to(const fs::path& disk) {
        launcher.reset();
        fs::rename(fs::canonical(link), disk);
        fs::remove(link);
        fs::create_directory_symlink(disk, link);
        start();
    }
    // An answer that starts with "!" is an error. Success alone does not show that the switch is
    // done, so this also waits until current() is another folder.
    void changes(const char* command) {
        const fs::path before = current();
        CAPTURE(command);
        REQUIRE_FALSE((*this)(command, named).starts_with("!"));
        REQUIRE(soon([&] { return current() != before; }));
    }
};

}

TEST_CASE("whoever moves the data folder has his games, with their saves, where it lies now") {
    Mover player;
    if (!player.has_sample) return;
    write_text(player.current() / "boats.sav", "9");
    player.changes("repair_game");
    player("save_launch_options", fmt::format(R"({{"gameId":"paper-boats","version":"","arguments":"-save={}"}})",
                                              (player.current() / "mine").native()));
    player.move_to(player.home / "first");                    // the link is left where it was
    SUBCASE("") {}
    // doctest runs the test again from its top for this, so here the data moves twice before the
    // checks.
    SUBCASE("nothing is left there") { player.move_to(player.home / "second"); }
    const auto holds = [&] {
        CHECK(save_in(player.current()) == "9");
        CHECK(player.current().native().starts_with(fs::canonical(player.link).native()));
        const std::string verified = player("verify_game", named);
        CHECK(verified.contains(R"("missing":[])"));
        CHECK(verified.contains(R"("changed":[])"));
        CHECK(player("game_library_storage", named).starts_with(R"({"location":"app")"));
    };
    holds();
    // The argument was saved with the path from before the move; finding today's path here means
    // that it was carried along.
    CHECK(player("snapshot").contains("-save=" + (player.current() / "mine").native()));
    player.changes("repair_game");
    holds();
    CHECK(player("uninstall_game", named).starts_with("\"Removed "));

    player.move_to(player.home / "third");
    player.install_game("paper-boats");
    holds();
}

TEST_CASE("whose library lies elsewhere now shows it, and has his games there") {
    Mover player;
    if (!player.has_sample) return;
    const fs::path disk = player.home / "disk", other = player.home / "other";
    fs::create_directory(disk);
    REQUIRE(player.with_dialog(disk, "choose_library_storage") == "null");
    write_text(player.current() / "boats.sav", "9");
    const fs::path before = player.current();
    player("move_library_game", fmt::format(R"({{"gameId":"paper-boats","location":"{}"}})",
                                            text_in(disk / "Tolvu Library/.tolvu-library")));
    REQUIRE(soon([&] { return player.current() != before; }));
    player.launcher.reset();
    fs::rename(disk, other);                                  // as in a home with another name
    player.start();
    REQUIRE(player.with_dialog(other, "choose_library_storage") == "null");
    // The second round looks at the folder that the first round's repair made, which must lie on
    // the renamed disk too.
    for (int i = 0; i < 2; ++i) {
        CHECK(player.current().native().starts_with(other.native()));
        CHECK(save_in(player.current()) == "9");
        CHECK(player("verify_game", named).contains(R"("missing":[],"changed":[])"));
        player.changes("repair_game");
    }
}
