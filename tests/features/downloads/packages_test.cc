/*
 * Writes packages made on the spot into a temporary folder, has stage_install turn them into one
 * game folder, and compares the result as a line of text. A Staging is built from the packages,
 * may be given a dependency, and can then be staged repeatedly with other recipes. Its job and
 * packages stay between runs, the staging folder does not. The cases go from choosing the
 * executable in a single package to games made of two, whose files must end up in the right place
 * or be refused.
 */
#include "downloads/packages.h"
#include "base/digest.h"
#include "catalogue/recipes.h"
#include "support/folder.h"
#include "support/program.h"
#include "support/seven_zip.h"
#include "support/zip.h"
#include <algorithm>
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <map>

using namespace downloads;
using catalogue::Recipe;

namespace {

// A job with its packages, staged into a folder of its own.
struct Staging : TemporaryFolder {
    Job job{.game_id = "ares"};
    std::vector<Path> packages;
    std::vector<int> percents;

    // The order of the contents counts: stage_install gets the packages as package-0, package-1
    // and so on, and which of them is the engine depends on the game.
    explicit Staging(std::vector<std::string> contents, std::string game = "ares") {
        job.game_id = std::move(game);
        for (auto& content : contents) {
            packages.push_back(path / fmt::format("package-{}", packages.size()));
            write_text(packages.back(), content);
        }
    }
    void depend_on(std::string module, std::string_view content = {}) {
        // Replaces the whole dependency, so anything else set on it before is lost.
        job.asset.dependency = {.bytes = content.size(), .sha256 = sha256_hex(content), .module = std::move(module)};
    }
    // The program and all files, or the refusal.
    std::string stage(Recipe recipe, std::string tag = "v1.0.0") {
        // stage_install is not handed the recipe, so this object must live until it has returned.
        const catalogue::SupportFor support(job.game_id, {.mode = "engine", .recipe = std::move(recipe)});
        job.release.tag = std::move(tag);
        const Path folder = path / "staging";
        std::filesystem::remove_all(folder);
        auto staged = stage_install(job, packages, folder, [&](std::uint64_t done, std::uint64_t total) {
            // Rounded down, so 100 appears only when everything is done. The numbers of later runs
            // are added to those of earlier ones.
            percents.push_back(int(done * 100 / total));
            return Result<>();
        });
        if (!staged) return "! " + staged.error().text;
        // The map puts the names in byte order, capitals before small letters, so the expected
        // texts do not depend on the order of unpacking. Its values are not used.
        std::map<std::string, std::string> files;
        for (auto& file : staged->files) {
            CHECK(files::Kind::file == files::kind_of(folder / file.path));
            CHECK(sha256_hex(text_in(folder / file.path)) == file.sha256);
            files[file.path];
        }
        std::string told = staged->executable.lexically_relative(folder).native() + ":";
        for (auto& [name, nothing] : files) told += " " + name;
        return told;
    }
};

}

TEST_CASE("the executable is the only file of its name, or lies where the recipe says") {
    // The names differ in case and folder but count as the same, so the name alone cannot decide.
    Staging game({make_zip({{"bin/Game.EXE", "1"}, {"other/game.exe", "2"}, {"readme", "3"}})});
    CHECK(game.stage({.executable = "game.exe", .format = "zip"}) == "! Expected exactly one game.exe in the package.");
    // The path is matched without regard to case or the leading "./", and the answer keeps the
    // spelling of the package.
    CHECK(game.stage({.executable = "game.exe", .executable_path = "./bin/game.exe", .format = "zip"}) ==
          "bin/Game.EXE: bin/Game.EXE other/game.exe readme");
    CHECK(game.stage({.executable = "absent.exe", .format = "zip"}) ==
          "! Expected exactly one absent.exe in the package.");
    CHECK(game.stage({.executable = "game.exe", .format = "ZIP"}) == "! Unsupported managed archive format.");
    // The executable is a bare name. A folder belongs in executable_path.
    CHECK(game.stage({.executable = "bin\\game.exe", .format = "zip"}) == "! Invalid reviewed executable selector.");
}

TEST_CASE("a folder that is named after the version is found in every version") {
    auto found = [](std::string folder, std::string reviewed, std::string tag) {
        Staging game({make_zip({{folder + "/Game.exe", "1"}})});
        // The reviewed version in the path is replaced by the one from the tag:
        // "Game-1.4.4/Game.exe" with tag v1.4.5 is looked for as "Game-1.4.5/Game.exe".
        return game.stage({.executable = "Game.exe", .executable_path = "Game-" + reviewed + "/Game.exe",
                           .executable_directory_version = reviewed, .format = "zip"}, tag);
    };
    CHECK(found("Game-1.4.5", "1.4.4", "v1.4.5") == "Game-1.4.5/Game.exe: Game-1.4.5/Game.exe");
    CHECK(found("Game-beta-0.9", "beta-0.8", "beta-0.9") == "Game-beta-0.9/Game.exe: Game-beta-0.9/Game.exe");
    // A tag must have the same form as the reviewed version 1.4.4, three numbers with at most a
    // small v before them. Otherwise it is refused, although the folder in the package would fit
    // 1.4.5.
    for (auto odd : {"1.4", "v1.4.5.1", "1..5", "V1.4.5", "beta-0.9"})
        CHECK(found("Game-1.4.5", "1.4.4", odd) == "! Unrecognized game package version.");
}

TEST_CASE("a program may come alone, or as a 7z package") {
    Staging alone({"program"});
    // The package has no name of its own for the program, so the file package-0 is staged under
    // the recipe's name.
    CHECK(alone.stage({.executable = "Game.exe", .format = "exe"}) == "Game.exe: Game.exe");
    CHECK(alone.percents.back() == 100);
    Staging packed({make_7z({{"Game/Game.exe", "1"}, {"Game/data", "2"}})});
    CHECK(packed.stage({.executable = "Game.exe", .format = "7z"}) == "Game/Game.exe: Game/Game.exe Game/data");
}

TEST_CASE("OpenTTD gets its graphics, in their place") {
    // The engine lies in a folder of its own, and the graphics path is meant from there, not from
    // the top of the staging folder.
    const std::string engine = make_zip({{"openttd-15.3/openttd.exe", "1"}, {"openttd-15.3/baseset/readme", "2"}});
    const Recipe recipe{.executable = "openttd.exe", .format = "zip"};
    Staging game({engine, "graphics"}, "openttd");
    game.depend_on("baseset/opengfx.tar", "graphics");
    CHECK(game.stage(recipe) == "openttd-15.3/openttd.exe: openttd-15.3/baseset/opengfx.tar "
                                "openttd-15.3/baseset/readme openttd-15.3/openttd.exe");
    // README clashes with the engine's own baseset/readme, which must not be replaced.
    game.depend_on("baseset/README", "graphics");
    CHECK(game.stage(recipe) == "! Could not create the OpenTTD graphics file.");
    game.depend_on("../escaped", "graphics");
    CHECK(game.stage(recipe) == "! Archive contains an unsafe Windows path.");
    // The recorded digest is that of "other" while the package still holds "graphics".
    game.depend_on("baseset/opengfx.tar", "other");
    CHECK(game.stage(recipe) == "! The staged OpenTTD graphics failed verification.");
}

TEST_CASE("levels and game modules come together with their engine") {
    const std::string engine = make_zip({{"doom/crispy-doom.exe", "1"}, {"doom/readme", "2"}});
    const Recipe recipe{.executable = "crispy-doom.exe", .format = "zip"};
    // For levels and modules the engine is the second package. The level file is found whatever
    // its case, put beside the engine under the name the dependency gives, and the rest goes below
    // freedoom-data.
    Staging levels({make_zip({{"freedoom/FREEDOOM1.WAD", "1"}, {"freedoom/credits", "2"}}), engine}, "freedoom-1");
    levels.depend_on("freedoom1.wad");
    CHECK(levels.stage(recipe) ==
          "doom/crispy-doom.exe: doom/crispy-doom.exe doom/freedoom1.wad doom/readme freedoom-data/freedoom/credits");
    // Progress must not start again with the second package. This has to be checked before the
    // next stage(), which adds its own numbers.
    CHECK(std::ranges::is_sorted(levels.percents));
    CHECK(levels.percents.back() == 100);
    levels.depend_on("freedoom2.wad");
    CHECK(levels.stage(recipe) == "! The Freedoom level archive is missing.");

    // Unlike the level file, the module is copied: Game.dll lies at the top, and the original
    // stays among the module's files.
    Staging module({make_zip({{"bin/Adventure.dll", "1"}, {"readme", "2"}}), engine});
    module.depend_on("bin/adventure.dll");
    CHECK(module.stage(recipe) == "doom/crispy-doom.exe: Game.dll doom/crispy-doom.exe doom/readme "
                                  "quellspire-game-module/bin/Adventure.dll quellspire-game-module/readme");

    // Here the engine comes first, and the data keeps its own folders.
    Staging data({"engine", make_zip({{"doukutsu/Doukutsu.exe", "1"}})}, "doukutsu-rs");
    data.depend_on("doukutsu/Doukutsu.exe");
    CHECK(data.stage({.executable = "doukutsu-rs.exe", .format = "exe"}) ==
          "doukutsu-rs.exe: doukutsu-rs.exe doukutsu/Doukutsu.exe");
    // This path must match exactly. The same name in small letters is not found.
    data.depend_on("doukutsu/doukutsu.exe");
    CHECK(data.stage({.executable = "doukutsu-rs.exe", .format = "exe"}) ==
          "! The original Cave Story data is missing.");
}

TEST_CASE("shadPS4 comes below its launcher, both as they were reviewed, or not at all") {
    const std::string launcher = make_zip({{"shadPS4QtLauncher.exe", windows_program()}, {"Qt6Core.dll", "1"}}),
                      core = make_zip({{"shadPS4.exe", windows_program()}, {"readme", "2"}});
    Recipe recipe{.executable = "shadPS4QtLauncher.exe", .format = "zip"};
    // The core is the job's own package and the launcher its dependency, yet the launcher is the
    // program that is started and the core goes below core/.
    const auto stage = [&](const std::string& core, auto&& change) {
        Staging emulator({core, launcher}, "shadps4");
        emulator.depend_on("shadPS4.exe", launcher);
        emulator.job.asset.dependency->repository = "shadps4-emu/shadps4-qtlauncher";
        emulator.job.asset.sha256 = sha256_hex(core);
        // Copied before the change, so "change" makes the job differ from what the recipe has on
        // record.
        recipe.dependency = emulator.job.asset.dependency;
        change(emulator.job);
        const std::string told = emulator.stage(recipe);
        // A refusal must not leave a partly filled folder, whether it comes before or during the
        // unpacking.
        if (told.starts_with('!')) CHECK_FALSE(std::filesystem::exists(emulator / "staging"));
        else CHECK(std::ranges::is_sorted(emulator.percents));
        return told;
    };
    const auto as_reviewed = [](Job&) {};
    CHECK(stage(core, as_reviewed) ==
          "shadPS4QtLauncher.exe: Qt6Core.dll core/readme core/shadPS4.exe shadPS4QtLauncher.exe");
    CHECK(stage(core, [](Job& job) { job.asset.dependency.reset(); }) ==
          "! shadPS4 needs its reviewed Qt launcher component.");
    CHECK(stage(core, [](Job& job) { job.asset.dependency->required_tag = "v2"; }) ==
          "! Invalid reviewed shadPS4 component arrangement.");
    // The plus turns each lambda into a function pointer, since a list in braces needs one type. A
    // missing digest and a wrong size get the same refusal.
    for (auto& change : {+[](Job& job) { job.asset.sha256.reset(); }, +[](Job& job) { job.asset.size = 1; }})
        CHECK(stage(core, change) == "! A shadPS4 component failed its reviewed digest.");
    // The digest is taken from this very text and fits, so the refusal comes from it not being a
    // zip. Its wording is left open.
    CHECK(stage("no package", as_reviewed).starts_with("!"));
    // The core's program must lie at the top of its package, not in a folder.
    CHECK(stage(make_zip({{"bin/shadPS4.exe", windows_program()}}), as_reviewed) ==
          "! Unexpected shadPS4 component executable location.");
}
