/*
 * Checks how the mod registry is written to registry.json, how it is read back, and what is
 * refused on the way. One group of checks goes through the writer and then compares the file or
 * the revision. Another puts a document straight into the file, past the writer, so that broken
 * registries reach the loader. The last validates single profiles without touching the disk. The
 * broken cases start from a valid registry or profile and change one thing, so the sentence that
 * comes back belongs to that change.
 */
#include "engines/openmw/registry.h"
#include "json/read.h"
#include "support/folder.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace engines::openmw;

namespace {

std::string sentence(const auto& result) { return result ? "" : result.error().text; }

// Builds a package that the loader accepts. The hash in capital letters is part of that:
// hexadecimal digits pass in either case.
Package package_of(std::string id, std::string version = "sha256-1") {
    Package package{.id = std::move(id), .title = "Lanterns", .game_id = "openmw", .version = std::move(version)};
    package.archive_sha256 = std::string(64, 'A');
    package.files = {{"Data Files/Lanterns.esp", 3, std::string(64, '0')}};
    package.data_root = "Data Files";
    return package;
}

Profile profile_of(std::string id) {
    // The mod has neither a pinned version nor a plugin selection. Both are absent, which is not
    // the same as empty.
    return {std::move(id), "Evening", "openmw", {{.id = "lanterns", .version = {}, .enabled = true, .plugins = {}}}};
}

struct Storage {
    TemporaryFolder folder;
    // Members are initialized in the order of their declaration: `path` needs `folder`, and `file`
    // needs `path`.
    const Path path = mod_storage_folder(folder.path).value(), file = path / "registry.json";

    std::string problem(auto&& change) const {
        Registry registry{.profiles = {profile_of("evening")}, .packages = {{"lanterns", package_of("lanterns")}}};
        change(registry);
        // Serialized directly, because write_mod_registry refuses some of these registries itself
        // and would raise the revision.
        write_text(file, json::indented(registry));
        return sentence(load_mod_registry(path));
    }
};

}

TEST_CASE("a registry is written with one more revision and read back as it was") {
    Storage storage;
    // There is no file yet. That counts as an empty registry at revision 0, not as an error.
    Registry registry = load_mod_registry(storage.path).value();
    CHECK(registry.revision == 0);
    registry.profiles = {profile_of("evening")};
    // The opposite of the first mod in each optional part: a pinned version, disabled, and a
    // plugin list that is present but empty.
    registry.profiles[0].mods.push_back({"maps", "1.0", false, std::vector<std::string>()});
    registry.packages["lanterns"] = package_of("lanterns");
    registry.data_paths["evening"] = "/games/Data Files";
    REQUIRE(write_mod_registry(storage.path, registry));
    // The writer raises the revision in the caller's object too, so the same object can be written
    // again.
    CHECK(registry.revision == 1);

    const std::string text = text_in(storage.file);
    CHECK(text.starts_with("{\n  \"revision\": 1,\n  \"profiles\": ["));
    CHECK(text.contains("\"history\": {}"));
    const Registry read = load_mod_registry(storage.path).value();
    CHECK(read.profiles == registry.profiles);
    CHECK(read.packages == registry.packages);
    CHECK(read.data_paths == registry.data_paths);
    // An absent version is written as null, an absent plugin selection is left out, and an empty
    // selection stays as []. Reading has to keep the last two apart.
    CHECK(json::compact(read.profiles[0].mods) == R"([{"id":"lanterns","version":null,"enabled":true},)"
                                                  R"({"id":"maps","version":"1.0","enabled":false,"plugins":[]}])");
    // A choice can also be given as an array, its fields in order. The plugins at the end may be
    // missing.
    CHECK(json::read<Choice>(R"(["maps", null, true])")->enabled);
}

TEST_CASE("a registry that cannot be saved keeps its revision and the old file") {
    Storage storage;
    Registry registry;
    REQUIRE(write_mod_registry(storage.path, registry));
    const std::string before = text_in(storage.file);

    registry.profiles = {profile_of("evening")};
    registry.packages["lanterns"] = package_of("lanterns");
    // The title alone takes 16 × 1024 × 1024 bytes, and the rest of the document comes on top.
    registry.packages["lanterns"].title = std::string(16'777'216, 'a');
    CHECK(sentence(write_mod_registry(storage.path, registry)) ==
          "The mod registry exceeds its budget. Existing profiles and files were kept.");
    // The revision is raised only by a write that succeeds. Otherwise the object would be ahead of
    // the file after this refusal.
    CHECK(registry.revision == 1);
    // The byte 0xFF does not occur in valid UTF-8, so this path cannot be put into JSON.
    registry = {.data_paths = {{"evening", "\xff"}}};
    CHECK(sentence(write_mod_registry(storage.path, registry)) == "Invalid mod registry.");
    // The largest 64-bit number: one more would wrap around to 0, and an old revision would look
    // new.
    registry = {.revision = ~std::uint64_t()};
    CHECK(sentence(write_mod_registry(storage.path, registry)) == "Profile revision exceeded its limit.");
    CHECK(text_in(storage.file) == before);

    // The link has the name of the temporary file and points to nothing yet. A check that follows
    // links would find no file there, and the write would end up outside the storage folder.
    std::filesystem::create_symlink(storage.folder / "elsewhere", storage.path / "registry.json.tmp");
    registry = {};
    CHECK(sentence(write_mod_registry(storage.path, registry)) == "The mod registry path changed.");
    // The link now leads to a registry that was readable a moment ago, so the refusal is for the
    // link and not for the content.
    std::filesystem::rename(storage.file, storage.folder / "elsewhere");
    std::filesystem::create_symlink(storage.folder / "elsewhere", storage.file);
    CHECK(sentence(load_mod_registry(storage.path)) == "The mod registry is a link.");
}

TEST_CASE("a registry that breaks a rule is not loaded") {
    Storage storage;
    // The base for the cases below loads without a problem. If it did not, they could be refused
    // for the wrong reason.
    CHECK(storage.problem([](Registry&) {}) == "");

    constexpr char over_budget[] = "The mod registry exceeds its budget.";
    constexpr char invalid[] = "The package registry is invalid.";
    constexpr char too_many[] = "The retained mod versions exceed their budget.";
    constexpr char unsafe[] = "The archive contains an unsafe filename.";
    const auto with_profiles = [&](int count) {
        return storage.problem([&](Registry& registry) {
            // The profile from the base is dropped, so that the count is exact. The numbers serve
            // as distinct ids.
            registry.profiles.clear();
            for (int i = 0; i < count; ++i) registry.profiles.push_back(profile_of(fmt::to_string(i)));
        });
    };
    CHECK(with_profiles(24) == "");
    CHECK(with_profiles(25) == over_budget);
    const auto with_history = [&](int mods, int versions) {
        return storage.problem([&](Registry& registry) {
            for (int i = 0; i < mods; ++i)
                registry.history[fmt::to_string(i)].resize(versions, package_of(fmt::to_string(i)));
        });
    };
    // Both limits at once: 128 mods with 8 versions are 1024 packages. The next two lines go past
    // one limit each.
    CHECK(with_history(128, 8) == "");
    CHECK(with_history(1, 9) == too_many);
    CHECK(with_history(129, 8) == too_many);
    CHECK(storage.problem([](Registry& registry) { registry.profiles.resize(2, registry.profiles[0]); }) ==
          "Duplicate mod profile.");
    CHECK(storage.problem([](Registry& registry) {
              // With lanterns from the base this makes 257 packages.
              for (int i = 0; i < 256; ++i) registry.packages[fmt::to_string(i)] = package_of(fmt::to_string(i));
          }) == over_budget);
    // The key has to be the id of the package that it holds.
    CHECK(storage.problem([](Registry& registry) { registry.packages["other"] = package_of("lanterns"); }) == invalid);

    const auto with_package = [&](auto&& change) {
        return storage.problem([&](Registry& registry) { change(registry.packages["lanterns"]); });
    };
    CHECK(with_package([](Package& package) { package.archive_sha256.pop_back(); }) == invalid);
    // Game ids are compared exactly, capital letters included.
    CHECK(with_package([](Package& package) { package.game_id = "OpenMW"; }) == invalid);
    CHECK(with_package([](Package& package) { package.files.resize(10'001); }) == invalid);
    CHECK(with_package([](Package& package) { package.data_root = ".."; }) == unsafe);
    CHECK(with_package([](Package& package) { package.files[0].path = "a\\b"; }) == unsafe);

    // A document without the history still loads, though the writer puts it in even when it is
    // empty. A missing dataPaths or an unknown field makes the loader refuse the whole document.
    write_text(storage.file, R"({"revision": 1, "profiles": [], "packages": {}, "dataPaths": {}})");
    CHECK(load_mod_registry(storage.path)->revision == 1);
    for (auto text : {R"({"revision": 1, "profiles": [], "packages": {}})",
                      R"({"revision": 1, "profiles": [], "packages": {}, "dataPaths": {}, "later": 1})"}) {
        write_text(storage.file, text);
        CHECK(sentence(load_mod_registry(storage.path)) ==
              "Local data could not be read. Keep a copy before repairing it.");
    }
}

TEST_CASE("profiles that the engine could not use are refused") {
    constexpr char unsupported[] = "This profile is not supported by the OpenMW adapter.";
    constexpr char unsafe[] = "The archive contains an unsafe filename.";
    constexpr char identity[] = "A mod identity or pinned version is invalid.";
    const auto problem = [](auto&& change) {
        Profile profile = profile_of("evening");
        change(profile);
        return sentence(validate_openmw_profile(profile));
    };
    const auto with_id = [&](std::string id) { return problem([&](Profile& p) { p.id = id; }); };
    // These ids fail as filenames: empty, a device name on Windows, a final dot that Windows
    // drops, and a step to the parent folder. The ids on the next line get past that check and
    // fail the narrower rule for profile ids.
    for (auto id : {"", "con", "a.", "a/../b"}) CHECK(with_id(id) == unsafe);
    for (auto id : {"Evening", "-a", ".a", "a b", "a/b"}) CHECK(with_id(id) == unsupported);
    CHECK(with_id(std::string(160, 'a')) == "");
    CHECK(with_id(std::string(161, 'a')) == unsupported);
    for (std::string name : {"  ", "a\tb", ""}) CHECK(problem([&](Profile& p) { p.name = name; }) == unsupported);
    // In UTF-8 the 80 letters take more than 80 bytes and still pass, so the limit counts
    // characters. The next line has 81.
    CHECK(problem([](Profile& p) { p.name.clear(); for (int i = 0; i < 80; ++i) p.name += "é"; }) == "");
    CHECK(problem([](Profile& p) { p.name = std::string(81, 'a'); }) == unsupported);
    CHECK(problem([](Profile& p) { p.game_id = "OpenMW"; }) == unsupported);
    CHECK(problem([](Profile& p) { p.mods.push_back(p.mods[0]); }) == identity);
    for (std::string version : {"", "a\nb"})
        CHECK(problem([&](Profile& p) { p.mods[0].version = version; }) == identity);
    CHECK(problem([](Profile& p) { p.mods[0].version = std::string(65, 'a'); }) == identity);
    const auto with_plugins = [&](std::vector<std::string> plugins) {
        return problem([&](Profile& p) { p.mods[0].plugins = plugins; });
    };
    // An empty selection is valid: the mod then simply brings no plugins.
    CHECK(with_plugins({}) == "");
    CHECK(with_plugins({"a.esp", "a.esp"}) == "Invalid plugin selection.");
    CHECK(with_plugins({"data/a.esp"}) == "Content plugins must be in the mod data root.");
    // With a backslash the filename check answers first, so the sentence differs from the one for
    // a slash.
    CHECK(with_plugins({"data\\a.esp"}) == unsafe);
}
