/*
 * Checks how collections travel between a PreferencesDocument and a Layout. build_portable_layout
 * gathers each game's collection ids into lists per collection, and apply_portable_layout turns
 * such lists back into ids on the games. The second case feeds altered copies of one valid
 * collection through the helpers and compares the refusal text.
 */
#include "preferences/layout.h"
#include "preferences/document.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace preferences;

namespace {

const PortableCollection evening{.id = "evening", .name = "Evening", .color = "mint", .games = {"zelda64"}};

Layout layout_of(std::vector<PortableCollection> collections) {
    return {"list", "title", "compact", {"recent"}, std::move(collections)};
}

// Applies to an empty document, so a refusal can come from the layout alone. Success gives an
// empty string.
std::string problem(const PortableCollection& collection) {
    auto applied = apply_portable_layout(PreferencesDocument(), layout_of({collection}));
    return applied ? "" : applied.error().text;
}

}

TEST_CASE("a layout lists the games of each collection, and puts them back") {
    PreferencesDocument document;
    document.collections = {{.id = "evening", .name = " Evening ", .color = "mint"},
                            {.id = "empty", .name = "Empty", .color = "blue"}};
    document.games["zelda64"].collections = {"evening"};
    document.games["openmw"].collections = {"evening"};
    document.games["unheard-of"].collections = {"evening", "empty"};

    // The base is an earlier layout. Its entry from-elsewhere, which the document does not have,
    // is carried over, while nanosaur and the collection gone are dropped.
    const Layout base = layout_of(
        {{.id = "evening", .games = {"from-elsewhere", "nanosaur"}}, {.id = "gone", .games = {"from-elsewhere"}}});
    auto layout = build_portable_layout(document, &base).value();
    REQUIRE(layout.collections.size() == 2);
    CHECK(layout.collections[0].name == "Evening");
    // The list comes out sorted, and unheard-of is left out although the document puts it in this
    // collection.
    CHECK(layout.collections[0].games == std::vector<std::string>{"from-elsewhere", "openmw", "zelda64"});
    CHECK(layout.collections[1].games.empty());

    layout.collections.pop_back();
    layout.collections[0].games = {"from-elsewhere", "nanosaur"};
    const auto applied = apply_portable_layout(document, layout).value();
    CHECK(applied.collections.size() == 1);
    CHECK(applied.games.at("nanosaur").collections == std::vector<std::string>{"evening"});
    CHECK(applied.games.at("zelda64").collections.empty());
    // A game that the layout could not list keeps its evening membership, but loses the id of the
    // removed collection empty.
    CHECK(applied.games.at("unheard-of").collections == std::vector<std::string>{"evening"});
    CHECK_FALSE(applied.games.contains("from-elsewhere"));
}

TEST_CASE("a layout that cannot be kept is refused") {
    const auto with = [](auto change) {
        PortableCollection collection = evening;
        change(collection);
        return problem(collection);
    };
    const std::string unsupported = "The synced collection contains unsupported entries.";
    CHECK(with([](auto&) {}) == "");
    CHECK(with([](auto& c) { c.id = "pinned"; }) == unsupported);
    CHECK(with([](auto& c) { c.games = {"zelda64", "zelda64"}; }) == unsupported);
    CHECK(with([](auto& c) { c.games = {"Zelda64"}; }) == unsupported);
    CHECK(with([](auto& c) { c.color = "black"; }) == "Invalid collection in local data.");
    const auto games = [](int count) {
        // Counts from 1 because evening already holds zelda64: games(1000) adds 999 and ends at
        // exactly 1000.
        return [=](auto& c) { for (int i = 1; i < count; ++i) c.games.push_back(fmt::format("game-{}", i)); };
    };
    CHECK(with(games(1000)) == "");
    CHECK(with(games(1001)) == "The synced library contains too many games.");

    PreferencesDocument document;
    // The id pinned is also the name of a default home shelf, so the build fails instead of
    // writing it out.
    document.collections = {{.id = "pinned", .name = "Mine", .color = "mint"}};
    CHECK(build_portable_layout(document).error() ==
          Error("Rename the identifier of the collection that shares a built-in shelf before syncing."));
}
