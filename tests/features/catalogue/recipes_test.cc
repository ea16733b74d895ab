/*
 * Checks the rules by which a recipe decides how a game is installed. A recipe first has to read
 * from JSON and pass the registry's check; then it is held against a file's name, a package's
 * digest, the program's path inside the package and the companion package for a release. Most
 * cases start from the small recipe made below and change one thing in it. The last test takes the
 * bundled recipes and tries them on lists of file names.
 */
#include "catalogue/recipes.h"
#include "json/read.h"
#include <doctest/doctest.h>

using namespace catalogue;

namespace {

Recipe recipe(std::string format = "zip") {
    Recipe made;
    made.executable = "Game.exe";
    made.format = std::move(format);
    made.includes = {"game", "windows"};
    made.excludes = {"debug"};
    return made;
}

}

TEST_CASE("a recipe takes the files whose names fit") {
    // A name must contain all the included words in any case, none of the excluded ones, and end
    // in the recipe's format. "Game-1.2-linux.zip" has "game" but not "windows", so it is refused.
    struct Case { const char* name; bool approved; };
    for (auto& [name, approved] : {Case{"Game-1.2-Windows.zip", true}, Case{"Game-1.2-Windows-debug.zip", false},
                                   Case{"Game-1.2-Windows.7z", false}, Case{"Game-1.2-linux.zip", false}})
        CHECK_MESSAGE(recipe_approves_file(recipe(), name) == approved, name);

    Recipe pinned = recipe("7z");
    // With this profile the included words no longer count: "10.65.7z" has neither "game" nor
    // "windows" and is approved once a pin names it. Without pins nothing fits. Case is still
    // ignored, as the ending .7Z shows.
    pinned.managed_profile = ManagedProfile::playnite;        // takes its reviewed files by their whole names
    CHECK_FALSE(recipe_approves_file(pinned, "10.65.7z"));
    pinned.pins = {{.name = "10.65.7z"}};
    CHECK(recipe_approves_file(pinned, "10.65.7Z"));
    CHECK_FALSE(recipe_approves_file(pinned, "10.66.7z"));
}

TEST_CASE("the program's path must be safe and end in the program") {
    Recipe made = recipe("7z");
    // Without a path of its own the program is expected at the top of the package.
    CHECK(reviewed_executable_path(made) == "Game.exe");
    made.executable_path = "./App/game.exe";
    // The last part is compared with the program's name regardless of case, but the path comes
    // back as it was written.
    CHECK(reviewed_executable_path(made) == "./App/game.exe");
    made.executable_path = "App/Other.exe";
    CHECK(reviewed_executable_path(made).error() == Error("Invalid reviewed executable path."));
    made.executable_path = "../Game.exe";
    CHECK(reviewed_executable_path(made).error().text == "Archive contains an unsafe Windows path.");
    made.executable_path = "App/Game.exe";
    // A package that is itself the program has no paths inside, so even a path that ends in the
    // right name is refused.
    made.format = "exe";
    CHECK(reviewed_executable_path(made).error() == Error("Invalid reviewed executable path."));
}

TEST_CASE("a registry that breaks a rule keeps the program from starting") {
    // Checks a registry with a single entry and returns the error's text, or an empty string if
    // the entry passes.
    auto problem = [](const char* game, const char* mode, const char* notes, std::optional<Recipe> made) {
        auto checked = validate_installer_registry({{game, Support{mode, notes, std::move(made)}}});
        return checked ? std::string() : checked.error().text;
    };
    // Each case gets a fresh recipe with one change, so that the error can come from that change
    // alone.
    auto with = [](auto change) { Recipe made = recipe(); change(made); return made; };
    const char* bad_recipe = "Invalid bundled installer recipe.";
    CHECK(problem("nanosaur", "engine", "-", recipe()) == "");
    CHECK(problem("nanosaur", "manual", "-", {}) == "");
    CHECK(problem("no-such-game", "engine", "-", recipe()) == "Unknown PC catalogue project.");
    CHECK(problem("nanosaur", "Setup", "-", recipe()) == "Invalid bundled installation support.");
    CHECK(problem("nanosaur", "engine", "", recipe()) == "Invalid bundled installation support.");
    // A game that is installed by hand must not have a recipe.
    CHECK(problem("nanosaur", "manual", "-", recipe()) == bad_recipe);
    // Without included words the name rule would take any zip that has no excluded word.
    CHECK(problem("nanosaur", "engine", "-", with([](Recipe& r) { r.includes.clear(); })) == bad_recipe);
    CHECK(problem("nanosaur", "engine", "-", with([](Recipe& r) { r.executable = "bin/Game.exe"; })) == bad_recipe);
    // A pin may name a program of its own, but only as a bare file name and only where the format
    // is an archive.
    auto pinned = [&](const char* executable, const char* format) {
        return problem("nanosaur", "engine", "-", with([&](Recipe& r) {
                           r.format = format;
                           r.pins = {{.executable = executable}};
                       }));
    };
    CHECK(pinned("GAME.EXE", "zip") == "");
    CHECK(pinned("GAME.EXE", "exe") == "Invalid pinned archive executable.");
    CHECK(pinned("bin/Game.exe", "zip") == "Invalid pinned archive executable.");
}

TEST_CASE("a package serves a recipe by its name, or by its digest where that is pinned") {
    Pin pin{.sha256 = "aa", .executable = "Other.exe"};
    // A pin with its own program makes the digest decide, so an odd name is accepted with the
    // right digest and a fitting name is refused with a wrong one.
    CHECK(recipe_accepts_package(recipe(), "odd name", &pin, "aa"));
    CHECK_FALSE(recipe_accepts_package(recipe(), "game-windows.zip", &pin, "bb"));
    pin.executable.reset();
    // Without a program in the pin the name decides again, and the digest "bb" does no harm
    // although the pin says "aa".
    CHECK(recipe_accepts_package(recipe(), "game-windows.zip", &pin, "bb"));
    Recipe installer = recipe("exe");
    // A recipe that unpacks an installer needs the pin and the matching digest even though the
    // name fits. No pin, or no digest for the package, means no.
    installer.installer_payload = InstallerPayload::inno;
    CHECK(recipe_accepts_package(installer, "game-windows.exe", &pin, "aa"));
    CHECK_FALSE(recipe_accepts_package(installer, "game-windows.exe", nullptr, "aa"));
    CHECK_FALSE(recipe_accepts_package(installer, "game-windows.exe", &pin, std::nullopt));
}

TEST_CASE("a companion package belongs to one release, or to all that no other names") {
    Recipe made = recipe();
    // A recipe without companions gives none for any release, which is not an error.
    CHECK_FALSE(recipe_dependency_for_tag(made, "15.3"));
    made.historical_dependencies = {{.name = "old", .required_tag = "15.3"}};
    made.dependency = Dependency{.name = "new"};
    // The entry that names release 15.3 goes before the general one, which serves 15.4 because no
    // entry names that.
    CHECK(recipe_dependency_for_tag(made, "15.3")->name == "old");
    CHECK(recipe_dependency_for_tag(made, "15.4")->name == "new");

    // A newer one for the same release comes with new installs; who has the earlier one can restore his backups.
    made.dependency->required_tag = "15.3";
    const Dependency earlier = made.historical_dependencies[0];
    // Both now name 15.3, and the current entry wins over the historical one.
    CHECK(recipe_dependency_for_tag(made, "15.3")->name == "new");
    // The earlier one still counts as reviewed, but for its own release alone, and a companion
    // that the recipe does not list counts for none.
    CHECK(is_reviewed_companion(made, "openttd", "15.3", earlier));
    CHECK_FALSE(is_reviewed_companion(made, "openttd", "15.4", earlier));
    CHECK_FALSE(is_reviewed_companion(made, "openttd", "15.3", {.name = "other", .required_tag = "15.3"}));
}

TEST_CASE("a builder is known by its program and its module") {
    // The program's name is compared without regard to case. The arguments must be exactly -m and
    // one of the known modules, so a third argument is enough to fail, and python.exe does not
    // stand in for pythonw.exe.
    const auto is_builder = [](std::string program, std::vector<std::string> arguments) {
        return is_builder_module_launch({.executable = std::move(program), .arguments = std::move(arguments)});
    };
    CHECK(is_builder("PythonW.exe", {"-m", "installer.gui"}));
    CHECK(is_builder("pythonw.exe", {"-m", "thp8_builder"}));
    CHECK_FALSE(is_builder("pythonw.exe", {"-m", "wizard"}));
    CHECK_FALSE(is_builder("pythonw.exe", {"-m", "installer.gui", "x"}));
    CHECK_FALSE(is_builder("python.exe", {"-m", "installer.gui"}));
}

TEST_CASE("recipes read in both forms") {
    // The pin is given as a list in the order release, asset, name, size and digest, which is why
    // its size is 3. The empty includes are read without complaint, as that rule belongs to
    // validate_installer_registry.
    auto read = json::read<Support>(R"({"mode": "engine", "notes": "-", "playablePackage": true, "recipe": {
        "executable": "a.exe", "format": "zip", "includes": [], "excludes": [], "channel": "stable", "arguments": [],
        "setup": "", "pins": [[1, 2, "a.zip", 3, "ff"]], "managedProfile": "zararadu",
        "cpuRequirement": {"avx2": null}}})");
    REQUIRE(read);
    // The older spelling in the document leads to the same profile.
    CHECK(read->recipe->managed_profile == ManagedProfile::lararadu);
    // A value of a fixed set may also be written as an object with its name as the key and null as
    // the value.
    CHECK(read->recipe->cpu_requirement == CpuRequirement::avx2);
    CHECK(read->recipe->pins[0].bytes == 3);
    // Fourteen of the fifteen values are enough, because the last may be left out at the end. With
    // thirteen the list is too short, although the fourteenth may be null.
    CHECK(json::read<Recipe>(R"([null, "a.exe", null, null, null, null, "zip", [], [], "stable", [], "", [], null])"));
    auto short_one =
        json::read<Recipe>(R"([null, "a.exe", null, null, null, null, "zip", [], [], "stable", [], "", []])");
    CHECK(short_one.error().text == "invalid length 13, expected struct Recipe with 15 elements");
    CHECK(json::read<ManagedProfile>(R"("Dolphin")").error().text.ends_with("`lararadu`, `zararadu`, `kartraradu`"));
}

TEST_CASE("of all the files that a project publishes, the recipe takes the package alone") {
    struct Case { const char* game; const char* package; std::vector<const char*> others; };
    // The other names differ from the package in little, so a word too few in a recipe shows here.
    // All three files of snes9x contain "win32", for example, and x64 alone tells the right one
    // apart.
    for (auto& [game, package, others] : {
             Case{"ares", "ares-windows-x64.zip",
                  {"ares-windows-x64-PDBs.zip", "ares-windows-arm64.zip", "ares-macos-universal.zip"}},
             Case{"duckstation", "duckstation-windows-x64-release.zip",
                  {"duckstation-windows-x64-release-symbols.zip", "duckstation-windows-arm64-release.zip",
                   "duckstation-windows-x64-sse2-release.zip"}},
             Case{"loot", "loot_0.29.2-win64.7z", {"loot_0.29.2-win64.exe"}},
             Case{"melonds", "melonDS-1.1-windows-x86_64.zip", {"melonDS-1.1-macOS-universal.zip"}},
             Case{"mgba", "mGBA-0.10.5-win64.7z", {"mGBA-0.10.5-win32.7z", "mGBA-0.10.5-win64-installer.exe"}},
             Case{"mo2", "Mod.Organizer-2.5.2.7z",
                  {"Mod.Organizer-2.5.2-pdbs.7z", "Mod.Organizer-2.5.2-src.7z", "Mod.Organizer-2.5.2-uibase.7z"}},
             Case{"pcsx2", "pcsx2-v2.6.3-windows-x64-Qt.7z",
                  {"pcsx2-v2.6.3-windows-x64-Qt-symbols.7z", "pcsx2-v2.6.3-windows-x64-installer.exe"}},
             Case{"rmg", "RMG-Portable-Windows64-v0.9.0.zip", {"RMG-Setup-Windows64-v0.9.0.exe"}},
             Case{"snes9x", "snes9x-1.63-win32-x64.zip", {"snes9x-1.63-win32.zip", "snes9x-1.63-win32-arm64.zip"}},
             Case{"tic-80", "tic80-v1.1-win.zip", {"tic80-v1.1-winxp.zip", "tic80-v1.1-mac.dmg"}},
             Case{"xemu", "xemu-0.8.136-windows-x86_64.zip",
                  {"xemu-0.8.136-dbg-windows-x86_64.zip", "xemu-0.8.136-windows-x86_64-pdb.zip",
                   "xemu-0.8.136-windows-arm64.zip"}}}) {
        // The recipe is used without a check for its presence, so a game may be listed here only
        // if it has a bundled one.
        CHECK(recipe_approves_file(*installer_recipe(game), package));
        for (const char* other : others) {
            CAPTURE(other);
            CHECK_FALSE(recipe_approves_file(*installer_recipe(game), other));
        }
    }
}
