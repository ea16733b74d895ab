/*
 * Checks the rules that validate_preferences, normalize_tags and has_valid_local_artwork enforce.
 * The large case starts from a fresh valid sample for each row, applies one change and compares
 * the message, where an empty string means the document is accepted. Because the whole message is
 * compared, a row also shows which check speaks when more than one could. Limits are mostly tested
 * from both sides, with the highest accepted value and the one after it.
 */
#include "base/clock.h"
#include "preferences/validation.h"
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <functional>

using namespace preferences;

namespace {

// A document with something in each place, and a collection for each name.
PreferencesDocument sample() {
    PreferencesDocument document;
    // The first name starts with a letter outside ASCII, so a row below can test that upper and
    // lower case are matched there too.
    document.collections = {{"collection-1", "Évening", "mint", std::nullopt},
                            {"collection-2", "Long", "rose", CollectionRules{.tag = " "}}};
    auto& game = document.games["zelda64"];
    game.achievements = {{"goal-1", 5}};
    game.collections = {"collection-1"};
    // A tab and a line feed are allowed in notes. The rows below show that a carriage return is
    // not, and that a tab in an artwork title is not either.
    game.notes = "a\tb\n";
    game.backlog = "playing";
    document.activity["zelda64"] = {.total_seconds = 10, .sessions = {{.started_at = 1, .ended_at = 2, .seconds = 10}}};
    return document;
}

// Calls add with g0, g1 and so on, count times, which gives distinct ids that can serve as names
// as well.
template <class F> void fill(std::size_t count, F&& add) {
    for (std::size_t i = 0; i < count; ++i) add(fmt::format("g{}", i));
}

}

TEST_CASE("a document is refused for the first thing that is wrong with it") {
    using Change = std::function<void(PreferencesDocument&)>;
    const std::string shelves = "Choose existing home shelves without repeating them.";
    const std::string size = "Unsupported preferences version or size.";
    const std::string order = "Invalid wishlist order.";
    const std::string display = "Unsupported display preference.";
    const std::string collection = "Invalid collection in local data.";
    const std::string name = "Use text up to 48 characters, without control characters.";
    const std::string achievement = "Invalid achievement record.";
    const std::string game = "Invalid game preference.";
    const std::string play = "Invalid play history.";
    struct Case { const char* what; std::string refusal; Change change; };
    // Counts include what sample already holds: 1000 added games and zelda64 make 1001, and 39
    // added collections and its two make 41. The default window is 0 to 360, so setting the end to
    // 0 makes it empty, which is refused only while the schedule is on. Minute 1440 is refused
    // even with the schedule off. The limit of 315,360,000 seconds is 3650 days of 86,400 seconds.
    for (auto& [what, refusal, change] : std::vector<Case>{
        {"as it is", "", [](auto&) {}},
        {"every shelf there can be", "", [](auto& d) {
            // With the two from the sample this makes 40 collections, the most that are accepted.
            fill(38, [&](auto id) { d.collections.push_back({id, id, "blue", {}}); });
            // Assigning replaces the default shelves. Appending to them would repeat recent,
            // pinned and featured.
            d.settings.home_shelves = {"play-next", "featured", "recent", "pinned"};
            for (auto& collection : d.collections) d.settings.home_shelves.push_back(collection.id);
        }},
        {"a shelf twice", shelves, [](auto& d) { d.settings.home_shelves = {"recent", "recent"}; }},
        {"an unknown shelf, before the version", shelves,
         [](auto& d) { d.settings.home_shelves = {"collection-3"}, d.version = 2; }},
        {"another version", size, [](auto& d) { d.version = 2; }},
        {"1,001 games", size, [](auto& d) { fill(1000, [&](auto id) { d.games[id]; }); }},
        {"41 collections", size,
         [](auto& d) { fill(39, [&](auto id) { d.collections.push_back({id, id, "blue", {}}); }); }},
        {"a wish twice", order, [](auto& d) { d.wishlist_order = {"a", "a"}; }},
        {"a wish that is no game", order, [](auto& d) { d.wishlist_order = {"A"}; }},
        {"an empty window", display, [](auto& d) { d.settings.download_schedule = true, d.settings.download_end = 0; }},
        {"an empty window that is off", "", [](auto& d) { d.settings.download_end = 0; }},
        {"a minute after the day", display, [](auto& d) { d.settings.download_start = 1440; }},
        {"the highest limit", "", [](auto& d) { d.settings.download_limit_kib = 1'048'576; }},
        {"more than that", display, [](auto& d) { d.settings.download_limit_kib = 1'048'577; }},
        {"another case", display, [](auto& d) { d.settings.view = "Grid"; }},
        {"names that differ in case", collection, [](auto& d) { d.collections[1].name = "éVENING"; }},
        {"a long name", name, [](auto& d) { d.collections[1].name = std::string(49, 'a'); }},
        {"a blank name", collection, [](auto& d) { d.collections[1].name = " "; }},
        {"no rule", collection, [](auto& d) { d.collections[1].rules = CollectionRules{}; }},
        {"an unknown state in a rule", collection, [](auto& d) { d.collections[1].rules->backlog = "done"; }},
        {"a repeated id", collection, [](auto& d) { d.collections[1].id = "collection-1"; }},
        {"an achievement of another game", achievement,
         [](auto& d) { d.games["freedoom-1"].achievements = {{"goal-1", 5}}; }},
        {"no such collection", game, [](auto& d) { d.games["a"].collections = {"collection-3"}; }},
        {"a carriage return", game, [](auto& d) { d.games["a"].notes = "\r"; }},
        {"a tab in a title", game, [](auto& d) { d.games["a"].artwork = {.title = "a\tb"}; }},
        {"an end before the start", play, [](auto& d) { d.activity["zelda64"].sessions[0].started_at = 3; }},
        {"31 sessions", play, [](auto& d) { d.activity["zelda64"].sessions.resize(31); }},
        {"ten years", "", [](auto& d) { d.activity["zelda64"].total_seconds = 315'360'000; }},
        {"a second more", play, [](auto& d) { d.activity["zelda64"].total_seconds = 315'360'001; }},
    }) {
        INFO(what);
        // A new sample per row keeps one change from leaking into the next.
        auto document = sample();
        change(document);
        auto checked = validate_preferences(document);
        CHECK((checked ? "" : checked.error().text) == refusal);
    }
}

TEST_CASE("tags keep their first spelling") {
    using Tags = std::vector<std::string>;
    // Spaces around a tag are trimmed, and rpg is dropped as a repetition of RPG, whose spelling
    // came first.
    CHECK(*normalize_tags({"RPG", "rpg", " Co-op "}) == Tags{"RPG", "Co-op"});
    Tags many;
    fill(12, [&](auto tag) { many.push_back(tag); });
    // G3 equals g3 from the fill apart from case, so thirteen entries come down to twelve.
    many.push_back("G3");
    CHECK(normalize_tags(many)->size() == 12);
    // Now all thirteen entries differ, one more than allowed.
    many.back() = "more";
    CHECK(normalize_tags(many).error() == Error("Use at most 12 tags per game."));
    // These would fold into a single tag, yet fourteen entries are refused, while the thirteen
    // with a repetition passed above.
    CHECK(normalize_tags(Tags(14, "same")).error() == Error("Use at most 12 tags per game."));
    CHECK(normalize_tags({" "}).error() == Error("Tags must have a name."));
    CHECK(normalize_tags({std::string(25, 'a')}).error() ==
          Error("Use text up to 24 characters, without control characters."));
}

TEST_CASE("pictures are named by their digest") {
    // Upper-case hexadecimal digits are accepted in the digest, but the extension must be in lower
    // case, as the refused names below show.
    const std::string digest(64, 'A');
    CHECK(has_valid_local_artwork({.cover = digest + ".png"}));
    CHECK(has_valid_local_artwork({.artwork = GameArtwork{.logo = digest + ".png", .title = "T"}}));
    // The third name replaces three digits with "../" and so keeps the accepted length, which
    // means that the characters are checked too. An empty cover name is refused and does not count
    // as no cover.
    for (auto& name : {digest + ".PNG", digest.substr(1) + ".png", "../" + digest.substr(3) + ".png", std::string()})
        CHECK_FALSE(has_valid_local_artwork({.cover = name}));
}
