/*
 * Drives the discovery commands by name and JSON arguments through a whole profile and checks the
 * text that comes back: "null" for success, or "! " and a sentence for a refusal. Each test starts
 * from a new Player, and the calls within a test build on one another, so their order matters.
 * What a command has stored is read back from the account's preferences.
 */
#include "preferences/discovery.h"
#include "preferences/document.h"
#include "support/profile.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

namespace {

struct Player : Profile {
    preferences::Discovery record() {
        // The lambda returns the record by value, so the tests hold a copy that later commands
        // leave as it is.
        return *store.read([](const Core& core) {
            return preferences_for_account(*core.preferences->stored, std::string(32, 'b')).discovery;
        });
    }
    std::string act(std::string_view arguments) { return (*this)("discovery_action", arguments); }
    // Saves preferences that say nothing, but for these.
    std::string prefer(std::string_view more) {
        // The doubled braces come out as single ones. The text given goes behind a comma, so it
        // must be at least one bare JSON member.
        return (*this)("save_discovery_preferences",
                       fmt::format(R"({{"includeDevelopment": true, "managedOnly": false, "platform": "",
                                        "excludedGenres": [], {}}})", more));
    }
};

}

TEST_CASE("a queue belongs to the account that it was made for") {
    Player player;
    CHECK(player.act(R"({"action": "start", "expectedOwner": "somebody"})") ==
          "! Your account changed. Reopen Discovery.");
    CHECK(player.act(R"({"action": "Start"})") == "! Unknown discovery action.");
    CHECK(player.act(R"({"action": "start"})") == "null");
    CHECK(player.record().queue.size() == 12);
    // The cursor is at 0, so "back" is refused, and the file must stay the same to the letter.
    const auto stored = text_in(player.folder / "preferences-v1.json");
    CHECK(player.act(R"({"action": "back"})").starts_with("! "));
    CHECK(text_in(player.folder / "preferences-v1.json") == stored);
    (*player.store.lock())->sessions->account.reset();
    CHECK(player.act(R"({"action": "next"})") == "! Sign in again to open Discovery.");
}

TEST_CASE("excluded tags and the projects that carry them always come together") {
    Player player;
    const std::string unpaired = "! Check the tag selections before saving.",
                      invalid = "! Choose valid discovery tag exclusions.",
                      changed = "! Discovery tag preferences changed. Reopen the queue.";
    // One list without the other is unpaired. A project without a tag, an unknown project, and
    // tags that differ only in case are invalid. A project named twice is accepted and kept once.
    for (auto& [tags, answer] : std::initializer_list<std::pair<const char*, std::string>>{
             {R"("excludedTags": ["Retro"])", unpaired},
             {R"("tagExcludedProjects": [])", unpaired},
             {R"("excludedTags": [], "tagExcludedProjects": ["openttd"])", invalid},
             {R"("excludedTags": ["Retro"], "tagExcludedProjects": ["gone"])", invalid},
             {R"("excludedTags": ["Retro", "retro"], "tagExcludedProjects": [])", invalid},
             {R"("excludedTags": ["Retro", "4X"], "tagExcludedProjects": ["openttd", "openttd"])", "null"}})
        CHECK(player.prefer(tags) == answer);
    CHECK(player.record().tag_excluded_projects == std::set<std::string>{"openttd"});

    // Stored are "Retro", "4X" in this order. The refreshed tags must repeat them in the same
    // order, and neither list is taken alone.
    for (const char* tags : {R"("refreshedTags": ["4X", "Retro"], "tagExcludedProjects": [])",
                             R"("refreshedTags": ["Retro", "4X"])", R"("tagExcludedProjects": [])"})
        CHECK(player.act(fmt::format(R"({{"action": "start", {}}})", tags)) == changed);
    const char* fresh = R"({{"action": "{}", "refreshedTags": ["Retro", "4X"], "tagExcludedProjects": ["angband"]}})";
    // The same lists that "start" accepts are refused with "next".
    CHECK(player.act(fmt::format(fmt::runtime(fresh), "next")) == changed);
    CHECK(player.act(fmt::format(fmt::runtime(fresh), "start")) == "null");
    CHECK(player.record().tag_excluded_projects == std::set<std::string>{"angband"});

    // What is excluded now leaves the queue at once, and the player stays where they are.
    CHECK(player.act(R"({"action": "next"})") == "null");
    const auto queue = player.record().queue;
    const auto excluded = fmt::format(R"("excludedTags": ["Retro"], "tagExcludedProjects": ["{}"])", queue[0]);
    CHECK(player.prefer(excluded) == "null");
    // After "next" the cursor was 1. The excluded game stood before it, so the cursor drops to 0
    // and still points at the former queue[1].
    CHECK(player.record().cursor == 0);
    CHECK(player.record().queue.front() == queue[1]);
}

TEST_CASE("preferences are stored whole or not at all, and what is left out stays") {
    Player player;
    CHECK(player.prefer(R"("useLibraryInterests": false, "genres": ["Racing"], "systems": ["Macintosh"])") == "null");
    CHECK(player.prefer(R"("genres": ["Racing", "Racing"])") == "! Discovery filters must be unique.");
    // The empty systems would be valid, but the bad genre refuses the whole call, so "Macintosh"
    // is still there below.
    CHECK(player.prefer(R"("systems": [], "genres": ["none"])") == "! Invalid discovery preferences.");
    CHECK(player.prefer(R"("genres": ["Puzzle"])") == "null");
    const auto record = player.record();
    CHECK_FALSE(record.use_library_interests);
    CHECK(record.genres == std::vector<std::string>{"Puzzle"});
    CHECK(record.systems == std::vector<std::string>{"Macintosh"});
}
