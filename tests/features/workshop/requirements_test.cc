/*
 * Checks a candidate mod against the manifests of the other mods, and compares the exact message
 * that a player would get. Manifests are read from JSON built in memory, so no mod files are
 * needed. Both forms of problem() end in check_mod_requirements, and an empty text means that the
 * candidate may be installed.
 */
#include "workshop/requirements.h"
#include "support/packs.h"
#include <doctest/doctest.h>

using namespace workshop;

namespace {

// The dependencies are pasted between the brackets as raw JSON, so each needs its own quotes, and
// "b:1.2.0" asks for b from 1.2.0 on. With the default least_game of 0.0.0, a mod passes even when
// the game's version is unknown.
CheckedManifest mod(std::string_view id, std::string_view version = "1.0.0", std::string_view dependencies = "",
                    std::string_view least_game = "0.0.0", std::string_view game = "mm") {
    return mod_formats::read_manifest(fmt::format(
        R"({{"id": "{}", "version": "{}", "minimum_raradu_version": "{}", "game_id": "{}", "display_name": "",
            "authors": [], "dependencies": [{}]}})", id, version, least_game, game, dependencies)).value();
}

using Others = std::vector<CheckedManifest>;

// The game's version is handed over as a function to call, and a null pointer becomes an unknown
// version.
std::string problem(const Candidate& candidate, const Others& others, const char* installed = nullptr) {
    const auto source = [&] { return installed ? std::optional<std::string>(installed) : std::nullopt; };
    const auto checked = check_mod_requirements(candidate, others, source);
    return checked ? "" : checked.error().text;
}

// For tests in which nothing is replaced: the manifest becomes a candidate for the game mm.
std::string problem(const CheckedManifest& candidate, const Others& others, const char* installed = nullptr) {
    return problem(Candidate{.manifest = candidate, .game_id = "mm"}, others, installed);
}

}

TEST_CASE("everything that a mod requires must be there, once and new enough") {
    const auto a = mod("a", "1.0.0", R"("b:1.2.0")");
    CHECK(problem(a, {mod("b", "1.2.0")}) == "");
    CHECK(problem(a, {mod("b", "2.0.0")}) == "");
    CHECK(problem(a, {mod("b", "1.1.9")}) == "a requires b version 1.2.0 or newer. Version 1.1.9 is installed.");
    CHECK(problem(a, {}) == "a needs a dependency. Install the required raradu mod b and retry.");
    CHECK(problem(a, {mod("b"), mod("b")}) ==
          "a needs a dependency. More than one local mod uses ID b. Resolve the duplicate and retry.");
    CHECK(problem(a, {mod("a")}) == "More than one local mod uses ID a. Resolve the duplicate and retry.");
    // Both c and d are missing, and the message names d, so the text depends on the order in which
    // dependencies are visited.
    CHECK(problem(mod("a", "1.0.0", R"("b", "c", "d")"), {mod("b")}) ==
          "a needs a dependency. Install the required raradu mod d and retry.");

    // An incomplete manifest is refused for a required mod even if its version is high enough. For
    // the candidate itself it matters only once there are dependencies to check.
    auto bare = mod("b", "1.2.0");
    bare.is_complete = false;
    CHECK(problem(a, {bare}) == "Update b to a release with a complete raradu mod manifest.");
    CHECK(problem(bare, {}) == "");
    bare.dependencies = {{"c", {}}};
    CHECK(problem(bare, {mod("c")}) ==
          "This pack needs a complete raradu mod manifest before its requirements can be checked.");
}

TEST_CASE("mods may share what they require, but not require each other") {
    // b is reached twice here, directly and through c, which must not be mistaken for a cycle.
    CHECK(problem(mod("a", "1.0.0", R"("b", "c")"), {mod("b"), mod("c", "1.0.0", R"("b")")}) == "");
    CHECK(problem(mod("a", "1.0.0", R"("b")"), {mod("b", "1.0.0", R"("a")")}) ==
          "Required mods form a dependency cycle at a. Choose releases with compatible requirements.");
}

TEST_CASE("those who depend on a mod, or on the one that it replaces, are checked with it") {
    const auto a = mod("a");
    // b is already installed and wants a newer a, so the candidate would break it.
    CHECK(problem(a, {mod("b", "1.0.0", R"("a:2.0.0")")}) ==
          "b requires a version 2.0.0 or newer. Version 1.0.0 is installed.");
    const Others others = {mod("b", "1.0.0", R"("old")")};
    const std::string missing = "b needs a dependency. Install the required raradu mod old and retry.";
    // b lacks old in both checks. That is no concern of a until a is the mod that replaces old.
    CHECK(problem(a, others) == "");
    CHECK(problem({.manifest = a, .replaced_id = "old", .game_id = "mm"}, others) == missing);
}

TEST_CASE("a mod names its game, and the oldest version that will do") {
    CHECK(problem(mod("a", "1.0.0", "", "0.0.0", "oot"), {}) == "a targets another game. Choose a pack for this game.");
    // The ID has 200 characters, of which the message shows only the first 80.
    const auto a = mod(std::string(200, 'a'), "1.0.0", "", "1.5.0");
    const std::string start = std::string(80, 'a') + " requires game version 1.5.0 or newer. ";
    // One leading v is dropped before comparing, and a version equal to the minimum is enough.
    CHECK(problem(a, {}, "v1.5.0") == "");
    CHECK(problem(a, {}, "v1.4.2") == start + "Version 1.4.2 is installed.");
    // No version, a second v and a version of two parts all count as unknown, which is refused
    // when there is a minimum. The cast gives the list a single element type, which a bare nullptr
    // would prevent.
    for (auto unknown : {static_cast<const char*>(nullptr), "vv1.5.0", "1.5"})
        CHECK(problem(a, {}, unknown) == start + "Install a verified game release in Tolvu and retry.");
}
