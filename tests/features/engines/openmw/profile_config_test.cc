/*
 * Checks the text of a profile's configuration, the sentences that refuse one and the list of
 * files that mods override. A Modder holds a registry in memory with one profile, and tests add
 * mods to it and then build the configuration. Mods exist only as registry entries with no files
 * unpacked, while the game's data folder is real. Building reads the registry afresh at each call,
 * so a test can change it and ask again.
 */
#include "engines/openmw/profile_config.h"
#include "support/folder.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace engines::openmw;

namespace {

// A player with Morrowind, and mods that were imported.
struct Modder {
    // The order of the members matters: the paths are made from the folder, the registry from the
    // paths, and the profile refers into the registry.
    TemporaryFolder folder;
    const Path storage = mod_storage_folder(folder.path).value(), data = folder / "Data Files";
    Registry registry{.profiles = {{"evening", "Evening", "openmw", {}}}, .data_paths = {{"evening", data}}};
    // Stays valid only while no profile is added to or removed from the registry.
    Profile& profile = registry.profiles[0];

    Modder() {
        std::filesystem::create_directory(data);
        for (auto* name : {"Morrowind.esm", "Tribunal.esm", "Morrowind.bsa"}) write_text(data / name, "");
    }
    // A copy's profile would still refer to the registry of the Modder it was copied from.
    Modder(const Modder&) = delete;

    // Adds the mod to the end of the profile, where later mods win, and to the registry. Plugins
    // map each name to the masters it needs. The digest is the id with "-digest", which makes the
    // package folders easy to recognise in the expected text. The reference returned lets a test
    // set archives or a data root.
    Package& add(std::string id, std::map<std::string, std::vector<std::string>> plugins = {},
                 std::vector<std::string> files = {}) {
        profile.mods.push_back({id, "1", true, {}});
        Package& package = registry.packages[id];
        package = {.id = id, .title = id, .game_id = "openmw", .version = "1", .archive_sha256 = id + "-digest",
                   .plugins = std::move(plugins)};
        for (auto& file : files) package.files.push_back({file, 0, ""});
        return package;
    }
    // Gives the configuration or, if there can be none, the sentence that says why, so tests
    // compare both in the same way. No engine is needed to find out what is wrong.
    std::string text(const Engine* engine = nullptr) const {
        const auto config = build_profile_config(storage, registry, profile, engine);
        return config ? config->text : config.error().text;
    }
    // Only for profiles that can be built, as the result is used without a check.
    std::vector<std::string> overrides() const {
        return build_profile_config(storage, registry, profile, nullptr)->overrides;
    }
};

}

TEST_CASE("a profile's configuration names the game's data, then that of its mods, and nothing else") {
    Modder modder;
    // The patch is first in the profile but needs a plugin of the second mod, spelled in another
    // case. So its data line comes first below, while its content line comes after Lanterns.esm.
    modder.add("patch", {{"Patch.esp", {"Morrowind.esm", "lanterns.esm"}}}).archives = {"Patch.bsa"};
    modder.add("lanterns", {{"Lanterns.esm", {"Tribunal.esm"}}, {"Extra.esp", {}}}).data_root = "Data Files";
    modder.add("off", {{"Off.esp", {"Gone.esm"}}});
    // Extra.esp is not picked and must not appear. The mod that is switched off below misses a
    // master, which does not matter while it is off.
    modder.profile.mods[1].plugins = {"Lanterns.esm"};
    modder.profile.mods[2].enabled = false;
    // The folder name is expected in small letters, whatever the case of the digest.
    modder.registry.packages["patch"].archive_sha256 = "PATCH-digest";
    const std::string storage = modder.storage;
    const std::string whole = fmt::format(R"(# Managed by Tolvu for this profile only.
replace=data
replace=content
replace=fallback-archive
data-local="{0}/profiles/evening/data"
user-data="{0}/profiles/evening"
resources="/engine/resources"
content=builtin.omwscripts
data="{1}"
data="{0}/packages/patch-digest"
data="{0}/packages/lanterns-digest/Data Files"
content=Morrowind.esm
content=Tribunal.esm
content=Lanterns.esm
content=Patch.esp
fallback-archive=Morrowind.bsa
fallback-archive=Patch.bsa
)", storage, modder.data.native());
    Engine engine{"/engine/resources", {}, {}};
    engine.runner.command = {"/bin/sh"};
    CHECK(modder.text(&engine) == whole);

    // With a folder of its own for Morrowind's resources, the builtin scripts are not named, and
    // that folder comes before the game's data so that the game's files win over it.
    engine.morrowind_resources = "/engine/resources/vfs-mw";
    CHECK_FALSE(modder.text(&engine).contains("builtin.omwscripts"));
    CHECK(modder.text(&engine).contains("data=\"/engine/resources/vfs-mw\"\ndata=\"" + modder.data.native() + '"'));

    // Wine shows the root of the file system as drive Z:, so the same path has to be written the
    // Windows way.
    engine.runner.command = {"wine"};
    CHECK(modder.text(&engine).contains(R"(data="Z:\engine\resources\vfs-mw")"));
}

TEST_CASE("what keeps a profile from being played is told in a sentence") {
    // Each change spoils one thing in a profile that could otherwise be played. Plugin names are
    // compared without regard to case, both between two mods and between a mod and the game's
    // data. The archive name with a line break would otherwise add a content line of its own.
    struct { const char* told; void (*change)(Modder&); } const cases[] = {
        {"Choose your Morrowind Data Files folder first.", [](Modder& all) { all.registry.data_paths.clear(); }},
        {"Import the saved file version for lanterns before playing.",
         [](Modder& all) { all.profile.mods[0].version.reset(); }},
        {"A selected content plugin is no longer in the imported package.",
         [](Modder& all) { all.profile.mods[0].plugins = {"lanterns.esp"}; }},
        {"Two enabled mods supply lanterns.ESP. Disable one before playing.",
         [](Modder& all) { all.add("copy", {{"lanterns.ESP", {}}}); }},
        {"Two enabled mods supply morrowind.esm. Disable one before playing.",
         [](Modder& all) { all.add("copy", {{"morrowind.esm", {}}}); }},
        {"Missing required plugin: Gone.esm", [](Modder& all) { all.add("lost", {{"Lost.esp", {"Gone.esm"}}}); }},
        {"The archive contains an unsafe filename.", [](Modder& all) { all.add("odd").archives = {"a\ncontent=b"}; }},
        {"The game data path contains invalid characters.", [](Modder& all) {
             const Path odd = all.folder / "Data\tFiles";
             std::filesystem::rename(all.data, odd);
             all.registry.data_paths["evening"] = odd;
         }},
    };
    for (auto& [told, change] : cases) {
        // A new Modder for each case, so that no change affects the next.
        Modder modder;
        modder.add("lanterns", {{"Lanterns.esp", {"Morrowind.esm"}}});
        change(modder);
        CHECK(modder.text() == told);
    }
}

TEST_CASE("a refusal names the mod with which something is wrong, also when another one wants that") {
    Modder modder;
    modder.add("patch", {{"Patch.esp", {"Lanterns.esm"}}});
    modder.add("lanterns", {{"Lanterns.esm", {"Gone.esm"}}});
    const auto mod = [&] {
        return build_profile_config(modder.storage, modder.registry, modder.profile, nullptr).error().about;
    };
    // The patch comes first and lacks nothing itself; its master is there but misses Gone.esm. The
    // blame goes to the mod whose own need is not met.
    CHECK(mod() == "lanterns");
    modder.add("copy", {{"Patch.esp", {}}});
    // Two mods with the same plugin are noticed before the missing master, and the later of the
    // two is named.
    CHECK(mod() == "copy");
}

TEST_CASE("a later mod's files take the place of an earlier one's, and that is told") {
    Modder modder;
    modder.add("Stones", {}, {"Textures/rock.dds", "Textures/sand.dds"});
    // The data root is cut off before names are compared, so the first file becomes
    // textures/ROCK.dds and meets the rock of Stones. The readme file lies outside the root and
    // does not count, which leaves sand.dds without an override.
    modder.add("Hills", {}, {"Data/textures/ROCK.dds", "Data", "readme/textures/sand.dds"}).data_root = "Data";
    modder.add("Cliffs", {}, {"textures/rock.dds"});
    // Each line names the mod that held the file just before, so Cliffs overrides Hills and not
    // Stones. The path is spelled as in the winning mod.
    CHECK(modder.overrides() == std::vector<std::string>{"textures/ROCK.dds: Hills overrides Stones",
                                                         "textures/rock.dds: Cliffs overrides Hills"});
    // The order in the profile alone decides who wins.
    std::swap(modder.profile.mods[0], modder.profile.mods[1]);
    CHECK(modder.overrides()[0] == "Textures/rock.dds: Stones overrides Hills");
}

TEST_CASE("a path with quotes and ampersands is read back by the engine as it is") {
    Modder modder;
    const Path odd = modder.folder / "Tom & \"Jerry\"";
    std::filesystem::rename(modder.data, odd);
    modder.registry.data_paths["evening"] = odd;
    // An ampersand is written as two and a quote gets one in front, so & becomes && and "Jerry"
    // becomes &"Jerry&". The last quote, without an ampersand, closes the value.
    CHECK(modder.text().contains("/Tom && &\"Jerry&\"\"\n"));
}
