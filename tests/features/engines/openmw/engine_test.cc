/*
 * Checks how a folder of game data and an engine installation are examined before use. Both tests
 * build their folders on disk step by step and repeat the same call after a change, so a later
 * check depends on what earlier lines left there. Refusals are compared by their full text, which
 * also shows which condition is tested first.
 */
#include "engines/openmw/engine.h"
#include "support/folder.h"
#include <doctest/doctest.h>

using namespace engines::openmw;

namespace {

std::string sentence(const auto& result) { return result ? "" : result.error().text; }

}

TEST_CASE("the game's own data is found whatever the case of its names") {
    TemporaryFolder folder;
    const auto refusal = [&] { return sentence(scan_game_data(folder.path)); };
    write_text(folder / "Morrowind.bsa", "");
    CHECK(refusal() ==
          "This folder does not contain Morrowind.esm. Choose your installed game's Data Files folder.");
    for (auto* name : {"bloodmoon.esm", "MORROWIND.ESM", "Tribunal.esm", "Tribunal.bsa", "Other.esp"})
        write_text(folder / name, "");
    std::filesystem::create_directory(folder / "Textures");
    const GameData data = scan_game_data(folder.path).value();
    // Names are matched without regard to case but returned as they are spelled on disk. Other.esp
    // is a plugin but none of the game's masters, so it is left out.
    CHECK(data.masters == std::vector<std::string>{"MORROWIND.ESM", "Tribunal.esm", "bloodmoon.esm"});
    CHECK(data.archives == std::vector<std::string>{"Morrowind.bsa", "Tribunal.bsa"});

    const TemporaryFolder elsewhere;
    std::filesystem::create_directory_symlink(folder.path, elsewhere / "link");
    for (auto* name : {"link", "gone"})
        CHECK(sentence(scan_game_data(elsewhere / name)) == "Choose your Morrowind Data Files folder first.");

    // Six files and the Textures folder make seven entries, so the numbers 7 to 4095 fill the
    // folder to exactly 4096, the most that is accepted.
    for (int i = 7; i < 4'096; ++i) write_text(folder / std::to_string(i), "");
    CHECK(refusal() == "");
    write_text(folder / "one more", "");
    CHECK(refusal() == "The original data folder contains too many entries.");

    // Back to 4096 entries, so that the link is refused for being a link and not for the count.
    std::filesystem::remove(folder / "one more");
    std::filesystem::remove(folder / "Tribunal.bsa");
    std::filesystem::create_symlink(folder / "Morrowind.bsa", folder / "Tribunal.bsa");
    CHECK(refusal() == "Choose an ordinary local file, not a link.");
}

TEST_CASE("an engine brings its resources as its version has them") {
    TemporaryFolder folder;
    const auto check = [&](std::string_view version) { return check_engine(folder / "openmw.exe", version, {}); };
    const std::string too_old = "This profile needs OpenMW 0.48 or later. For an imported engine, set its verified "
                                "version in launch options first.";
    // Nothing lies beside the program yet, so the version is judged before the resources. Three
    // numbers are needed, with no suffix; of prefixes, a plain v is accepted further down.
    for (auto* version : {"", "0.48", "0.47.0", "0.48.0-rc1", "openmw-0.48.0"})
        CHECK(sentence(check(version)) == too_old);
    CHECK(sentence(check("0.48.0")) ==
          "The OpenMW built-in resources are unavailable. Repair the engine installation first.");
    std::filesystem::create_directories(folder / "resources/vfs");
    write_text(folder / "resources/vfs/builtin.omwscripts", "");
    for (auto* version : {"0.48.0", "v0.48.1"}) {
        CHECK(check(version)->needs_builtin_scripts());
        CHECK(check(version)->resources == folder / "resources");
    }
    const std::string no_morrowind =
        "The OpenMW Morrowind resources are unavailable. Repair the engine installation first.";
    // What was enough for 0.48 is not enough from 0.49.0 on, which needs a second resource folder.
    CHECK(sentence(check("0.49.0")) == no_morrowind);
    std::filesystem::create_directory(folder / "resources/vfs-mw");
    CHECK(sentence(check("0.48.0")) == too_old);              // the program was updated since
    for (auto* version : {"0.49.0", "1.0.0"}) CHECK(check(version)->morrowind_resources == folder / "resources/vfs-mw");
    // The link leads to the very folder that was accepted a moment ago, and is still treated like
    // a missing one.
    std::filesystem::rename(folder / "resources/vfs-mw", folder / "moved");
    std::filesystem::create_directory_symlink(folder / "moved", folder / "resources/vfs-mw");
    CHECK(sentence(check("0.49.0")) == no_morrowind);
}
