/*
 * Checks how a registry of OpenMW profiles and packages changes, and when a change is refused. The
 * first case works on a registry file in a temporary folder, where a save has to name the revision
 * it was based on. The other two use a registry in memory: one records package versions and looks
 * them up again, the other asks whether an archive may be imported. A helper turns success into an
 * empty text, so one comparison covers either outcome.
 */
#include "engines/openmw/profiles.h"
#include "support/folder.h"
#include <doctest/doctest.h>

using namespace engines::openmw;

namespace {

std::string sentence(const auto& result) { return result ? "" : result.error().text; }

// Only the id and the version differ between calls. The archive hash stays the same, so the
// history below depends on the version text alone.
Package package(std::string id, std::string version) {
    return {.id = std::move(id), .title = "Lanterns", .game_id = "openmw", .version = std::move(version),
            .archive_sha256 = std::string(64, 'a')};
}

std::vector<std::string> retained(const Registry& registry, const std::string& mod) {
    std::vector<std::string> versions;
    // `at` throws for an id it does not hold, so a mod without history has to be caught here and
    // gives an empty list.
    if (registry.history.contains(mod))
        for (auto& one : registry.history.at(mod)) versions.push_back(one.version);
    return versions;
}

}

TEST_CASE("a list of profiles is saved whole, and only by those who saw the last one") {
    TemporaryFolder folder;
    const Path storage = mod_storage_folder(folder.path).value();
    const Profile evening{"evening", "Evening", "openmw", {}};
    Registry registry{.profiles = {evening}, .data_paths = {{"evening", "/games/Data Files"}}};
    REQUIRE(write_mod_registry(storage, registry));

    // The write above raised the revision from 0 to 1, so 0 is out of date. That is reported
    // although the two default profiles would be refused as well.
    CHECK(sentence(save_mod_profiles(storage, {{}, {}}, 0)) == "Profiles changed. Reload them before saving.");
    // The copies also share one id, but their number is reported first.
    CHECK(sentence(save_mod_profiles(storage, std::vector(25, evening), 1)) ==
          "Keep up to 24 profiles. Export one before removing it.");
    CHECK(sentence(save_mod_profiles(storage, {evening, evening}, 1)) == "Duplicate profile identity.");
    CHECK(sentence(save_mod_profiles(storage, {{"evening", " ", "openmw", {}}}, 1)) ==
          "This profile is not supported by the OpenMW adapter.");
    // None of the four refusals reached the file.
    CHECK(load_mod_registry(storage)->revision == 1);

    const Profile night{"night", "Night", "openmw", {}};
    const Registry saved = save_mod_profiles(storage, {night}, 1).value();
    CHECK(saved.revision == 2);
    CHECK(saved.profiles == std::vector{night});
    CHECK(saved.data_paths.contains("evening"));              // should the profile come back
}

TEST_CASE("a newer package of a mod leaves the older one to profiles that chose it") {
    Registry registry;
    const auto import = [&](std::string version) { return record_package_version(registry, package("maps", version)); };
    REQUIRE(import("A"));
    REQUIRE(import("A"));
    CHECK(retained(registry, "maps").empty());
    REQUIRE(import("B"));
    CHECK(retained(registry, "maps") == std::vector<std::string>{"A"});
    CHECK((*resolve_saved_package(registry, {"maps", "A"}))->version == "A");
    CHECK((*resolve_saved_package(registry, {"maps", "B"}))->version == "B");
    // A choice without a version does not fall back to the current B.
    for (std::optional<std::string> version : {std::optional<std::string>(), std::optional<std::string>("C")})
        CHECK(sentence(resolve_saved_package(registry, {"maps", version})) ==
              "Import the saved file version for maps before playing.");
    // A leaves the history to become current and B takes its place there, so neither is held
    // twice.
    REQUIRE(import("A"));                                     // again
    CHECK(retained(registry, "maps") == std::vector<std::string>{"B"});

    for (char version = 'C'; version < 'J'; ++version) REQUIRE(import({version}));
    CHECK(retained(registry, "maps").size() == 8);
    const std::string full = "This mod has reached its retained-version limit. Existing versions and saves were kept.";
    CHECK(sentence(import("Z")) == full);
    REQUIRE(import("B"));                                     // which makes room for the one that it replaces
    CHECK(registry.packages.at("maps").version == "B");

    // Together with maps this makes 128 mods with eight versions each. The first version of a
    // further mod needs no history, but its second would open the 129th.
    for (int mod = 0; mod < 127; ++mod)
        registry.history["other-" + std::to_string(mod)] = std::vector(8, package("other", "1"));
    REQUIRE(record_package_version(registry, package("new", "1")));
    CHECK(sentence(record_package_version(registry, package("new", "2"))) == full);
}

TEST_CASE("an archive is imported where there is room, or for a mod that is there") {
    Registry registry{.profiles = {{"evening", "Evening", "openmw", {{.id = "maps"}}}, {"full", "Full", "openmw", {}},
                                   {"other", "Other", "other", {}}}};
    for (int i = 0; i < 256; ++i) registry.profiles[1].mods.push_back({.id = "mod-" + std::to_string(i)});
    const auto refusal = [&](std::string_view profile, std::optional<std::string> mod = {}) {
        return sentence(check_profile_import(registry, profile, mod));
    };
    CHECK(refusal("evening") == "");
    CHECK(refusal("evening", "maps") == "");
    CHECK(refusal("gone") == "Choose an existing OpenMW profile.");
    CHECK(refusal("other") == "This archive importer supports OpenMW profiles.");
    CHECK(refusal("evening", "lanterns") == "Associate files only with a mod already in this profile.");
    CHECK(refusal("full") == "This profile is full. Select an existing mod to replace or repair.");
    CHECK(refusal("full", "mod-0") == "");

    // These packages belong to the mods of the full profile. maps is listed in evening but has no
    // package, so importing it would add the 257th, while mod-0 only replaces its own.
    for (int i = 0; i < 256; ++i) registry.packages.emplace("mod-" + std::to_string(i), Package());
    const std::string limit =
        "The imported package limit has been reached. Select an existing imported mod to replace or repair.";
    CHECK(refusal("evening") == limit);
    CHECK(refusal("evening", "maps") == limit);
    CHECK(refusal("full", "mod-0") == "");
    registry.profiles[1].mods.pop_back();                     // what no profile has makes room
    CHECK(refusal("evening") == "");
}
