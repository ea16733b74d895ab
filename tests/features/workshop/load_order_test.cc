/*
 * Reads, reorders and undoes the load order of Workshop packs, then counts the playtime of the
 * packs in use. Most tests start from a fresh Player, which puts a game, its packs, their
 * subscriptions and mods.json on disk, so a test can spoil one of these and see what is refused.
 * Changes go through JSON into OrderUpdate together with the revision of the order they were made
 * for. The playtime tests pass running totals to a session and look at the file that results.
 */
#include "workshop/load_order.h"
#include "base/digest.h"
#include "json/read.h"
#include "library/launch_target.h"
#include "mod_folder/pack_slot.h"
#include "support/brief_work.h"
#include "support/packs.h"
#include "support/profile.h"
#include "support/program.h"
#include "support/running.h"
#include "support/soon.h"
#include "workshop/playtime.h"
#include <doctest/doctest.h>

using mod_folder::Pack, mod_folder::PackSlot;
using namespace workshop;

namespace {

constexpr char order_changed[] =
    "The game’s mod settings or installed packs changed. Refresh the load order and try again.";

// The number is padded with zeros to twelve digits, so listing(11) ends in 000000000011. Listings
// 1 to 3 are the packs that are followed, and 11 to 13 are the publications installed for them.
std::string listing(int number) { return fmt::format("00000000-0000-4000-8000-{:012}", number); }

// A portable game with three of the Workshop's packs, a to c, and a mod of the player's own between them.
struct Player : Profile {
    // Members are initialised in the order of declaration, so game must stay ahead of mods and
    // settings, which are built from it.
    const files::Path game = folder / "game", mods = game / "mods", settings = game / "mods.json";

    Player() {
        const auto program = files::validate_windows_executable(write_program(game / "Zelda64Raraduiled.exe")).value();
        REQUIRE(import_executable(*(*store.lock())->library, "zelda64", "Zelda 64", program));
        write_text(game / "portable.txt", "");
        std::filesystem::create_directory(mods);
        // 1 becomes a, 2 becomes b and 3 becomes c.
        for (int number : {1, 2, 3}) follow(number, std::string(1, char('a' + number - 1)));
        // No file is made for own, which exists here only as a name in mod_order. Leaving b out of
        // enabled_mods gives one pack that is listed but off, and the spelling 1.50 shows later
        // whether the file was rewritten or restored.
        write_text(settings, R"({"zoom": 1.50, "mod_order": ["a", "own", "b", "c"], "enabled_mods": ["a", "c"]})");
    }
    // Installs one pack and subscribes to it. The receipt takes its digest and size from the very
    // content that is written to the pack file, so the pack counts as unchanged until a test
    // overwrites that file.
    void follow(int number, std::string_view mod_id) {
        const std::string content = make_mod(mod_manifest(mod_id));
        const Pack pack{listing(number + 10), "1.0", sha256_hex(content), content.size()};
        {
            const auto slot = PackSlot::open(mods, listing(number), "rtz").value();
            REQUIRE(slot.write({.current = pack, .pending = {}}));
            write_text(slot.pack_file(), content);
        }
        auto followed = open_subscriptions({folder.path}).value();
        // Listing 1 gets an empty title, which is why the tests see it as "Zelda 64 texture pack"
        // while the others appear as b and c.
        REQUIRE(follow_listing(followed, listing(number), mods, number == 1 ? "" : mod_id));
        REQUIRE(record_check(followed, listing(number), Status::installed, pack));
    }
    // Without a change this only reads. With one, it reads the current revision first unless the
    // test passes an older one, so the order must be readable by then. A change that doesn't fit
    // OrderUpdate comes back as an error from TRY, before the load order is asked for.
    Result<LoadOrder> order(std::string_view change = {}, std::string_view revision = {}) {
        if (change.empty()) return workshop_load_order(store, std::nullopt);
        const std::string current = revision.empty() ? order().value().revision : std::string(revision);
        return workshop_load_order(store, TRY(json::read<OrderUpdate>(
            fmt::format(R"({{"revision": "{}", "change": {}}})", current, change))));
    }
    Result<LoadOrder> move(int number, std::string_view direction) {
        return order(fmt::format(R"({{"operation": "move", "listingId": "{}", "direction": "{}"}})", listing(number),
                                 direction));
    }
    // The [0] dereferences what find returns, so the settings must contain mod_order when this is
    // called.
    std::string saved() const {
        return json::compact(json::read<json::Value>(text_in(settings)).value().find("mod_order")[0]);
    }
};

constexpr std::string_view undo = R"({"operation": "undo", "before": "", "after": ""})";

// Success gives an empty text, so comparing with "" checks that the call worked.
template <class T> std::string told(const Result<T>& answer) { return answer ? "" : answer.error().text; }
// A plus marks an enabled pack and a space ends each one: a on and b off give "a+ b ". The order
// must have been read successfully.
std::string titles(const Result<LoadOrder>& order) {
    std::string all;
    for (auto& pack : order.value().packs) all += pack.title + (pack.enabled ? "+ " : " ");
    return all;
}

}

TEST_CASE("packs change places, the player's own mods keep theirs, and two moves can be undone") {
    Player player;
    const std::string first = text_in(player.settings);
    CHECK(titles(player.order()) == "Zelda 64 texture pack+ b c+ ");
    CHECK_FALSE(player.order()->can_undo);
    // The packs hold the first, third and fourth places of mod_order, and own holds the second.
    // Moving c higher swaps it with b, and the next move swaps it with a across own, which stays
    // second.
    CHECK(titles(player.move(3, "higher")) == "Zelda 64 texture pack+ c+ b ");
    CHECK(player.saved() == R"(["a","own","c","b"])");
    CHECK(titles(player.move(3, "higher")) == "c+ Zelda 64 texture pack+ b ");
    CHECK(player.saved() == R"(["c","own","a","b"])");
    // A change writes the file anew: zoom now comes last and 1.50 has become 1.5.
    CHECK(text_in(player.settings).ends_with("\n  ],\n  \"zoom\": 1.5\n}"));
    CHECK(told(player.move(3, "higher")) == "That pack is already at the end of its order.");

    CHECK(player.order()->can_undo);
    // Each of these checks carries out an undo of its own. Two moves succeeded and the third was
    // refused, so one step is left after the first undo and none after the second.
    CHECK(player.order(undo)->can_undo);
    CHECK_FALSE(player.order(undo)->can_undo);
    // The text is the same to the byte, 1.50 included, so an undo has to bring back the earlier
    // text and not merely the earlier order.
    CHECK(text_in(player.settings) == first);
    CHECK(told(player.order(undo)) == order_changed);
}

TEST_CASE("a change counts only for the order that the player saw") {
    Player player;
    const std::string seen = player.order()->revision;
    // The added space leaves the JSON value as it was and changes only the bytes of the file.
    write_text(player.settings, text_in(player.settings) + " ");
    CHECK(told(player.order(undo, seen)) == order_changed);
    // order() supplies the current revision for each of these, so it is the change itself that is
    // refused: an unknown direction, a text in place of an object, and a field too many.
    for (std::string_view odd : {R"({"operation": "move", "listingId": "x", "direction": "up"})", R"("undo")",
                                 R"({"operation": "move", "listingId": "x", "direction": "lower", "more": 1})"})
        CHECK_FALSE(player.order(odd));

    // A pack that is not what was installed takes no part.
    write_text(player.mods / fmt::format("tolvu-{}.rtz", listing(2)), "short");
    // The file of b no longer has the size and digest in its receipt. The pack drops out of the
    // list and is counted as pending instead, and a request to move it is refused even with a
    // current revision.
    CHECK(titles(player.order()) == "Zelda 64 texture pack+ c+ ");
    CHECK(player.order()->pending == 1);
    CHECK(told(player.move(2, "higher")) == order_changed);
}

TEST_CASE("settings that are not the game's own are not touched") {
    Player player;
    // Each case pairs a settings text with the expected refusal, where "" means accepted. An ID
    // may have 1,024 characters but not 1,025, and the whole file 262,144 bytes (2 + 262,142) but
    // not one more. Duplicates are refused in mod_order yet tolerated in enabled_mods.
    const std::pair<std::string, std::string> cases[] = {
        {R"([])", settings_unreadable},
        {R"({"mod_order": "a"})", settings_unreadable},
        {R"({"mod_order": ["a", "a"]})", settings_unreadable},
        {R"({"mod_order": ["a", ""]})", settings_unreadable},
        {R"({"mod_order": ["a", "b\t"]})", settings_unreadable},
        {R"({"mod_order": [")" + std::string(1'025, 'x') + "\"]}", settings_unreadable},
        {R"({"mod_order": [")" + std::string(1'024, 'x') + "\"]}", ""},
        {R"({"enabled_mods": ["a", "a"]})", ""},
        {"{}" + std::string(262'142, ' '), ""},
        {"{}" + std::string(262'143, ' '), settings_unreadable}};
    for (auto& [content, refusal] : cases) {
        // One case is over 262,000 characters long, so a failure shows only the first forty.
        CAPTURE(content.substr(0, 40));
        write_text(player.settings, content);
        CHECK(told(player.order()) == refusal);
    }
    // The settings are valid again, so the refusal comes from the second file alone, whose entry
    // has an unknown field. It has to be removed before the next checks can reach their own
    // answers.
    write_text(player.settings, R"({"mod_order": ["a", "b"]})");
    write_text(player.game / ".tolvu-workshop-order-v1.json", R"([{"before": "", "after": "", "more": 1}])");
    CHECK(told(player.order()) == settings_unreadable);
    std::filesystem::remove(player.game / ".tolvu-workshop-order-v1.json");

    // Listing 4 brings a second pack with the mod ID b, which listing 2 already uses.
    player.follow(4, "b");
    CHECK(told(player.order()) ==
          "Two Workshop packs have the same saved mod ID. Resolve the duplicate before editing their order.");
    // The duplicate is still there, yet the order can be read: missing settings are reported as a
    // game to set up, ahead of the duplicate.
    std::filesystem::remove(player.settings);
    CHECK(player.order()->needs_game_setup);
}

TEST_CASE("while the game runs, its order can be read but not changed") {
    Player player;
    // The argument after the script becomes the shell's $0, so a Windows path with other capitals
    // stands in its command line. The closing ":" keeps the shell from replacing itself with
    // sleep, which would take that path away.
    auto game = run_program({"sh", {"-c", "sleep 60; :", "Z:\\games\\zelda64raraduiled.EXE"}});
    const std::string before = text_in(player.settings);
    CHECK(player.order()->packs.size() == 3);
    CHECK(told(player.move(3, "higher")) == "Close Zelda 64 before changing its load order.");
    CHECK(text_in(player.settings) == before);
    game.stop();
    // The move below would be refused for as long as the process can still be seen.
    REQUIRE(soon([&] { return game.has_ended(); }));
    const BriefWork mod(player.store, "zelda64");             // is no reason to refuse
    CHECK(player.move(3, "higher"));
}

TEST_CASE("the time is counted for the packs that the game uses") {
    Player player;
    CHECK_FALSE(begin_playtime(player.store, "openttd"));
    const auto session = begin_playtime(player.store, "zelda64");
    REQUIRE(session);
    // These are the publications of a and c. 12 is absent because b is not enabled.
    CHECK(session->publications == std::set{listing(11), listing(13)});
    {
        // While the subscriptions are held open here, a session can't begin. The block ends the
        // hold before the rest of the test.
        const auto busy = open_subscriptions({player.folder.path});
        CHECK_FALSE(begin_playtime(player.store, "zelda64"));
    }
    const auto minutes = [&](int number) {
        return player("workshop_review_playtime", fmt::format(R"({{"publicationId": "{}"}})", listing(number)));
    };
    // The seconds are the running total of the session, not an addition: 119 and then 120 make two
    // minutes, where a sum would make four.
    const auto record = [&](std::uint64_t seconds, bool has_ended = false) {
        return told(record_playtime(*session, player.folder.path, seconds, has_ended));
    };
    const auto file = player.folder / "workshop-playtime-v1.json";
    // Nine seconds are too few to be written, so there is no file yet.
    CHECK(record(9) == "");
    CHECK_FALSE(std::filesystem::exists(file));
    CHECK(record(119) == "");
    CHECK(minutes(11) == "1");
    // Only one second is new, but the end of the session has it written.
    CHECK(record(120, true) == "");
    CHECK(minutes(11) == "2");
    CHECK(minutes(12) == "0");
    CHECK(player("workshop_review_playtime", R"({"publicationId": "A"})") == "! Choose a current Workshop publication.");

    // What cannot be written now is not lost.
    const std::string kept = text_in(file);
    // This is valid JSON, but A is no publication ID, so the file is refused just like the broken
    // one below.
    write_text(file, "{\"A\": {\"seconds\": 1, \"lastUpdated\": 1}}");
    CHECK(record(180) == "Tolvu couldn’t read the local Workshop playtime safely.");
    write_text(file, "{bad");
    CHECK(record(180) == "Tolvu couldn’t read the local Workshop playtime safely.");
    write_text(file, kept);
    // The last total written was 120. The two failed calls didn't move that mark, so 61 seconds
    // are added now and 181 make three whole minutes.
    CHECK(record(181) == "");
    CHECK(minutes(13) == "3");

    const auto claim = [&](std::string_view feedback) {
        return check_review_playtime(player.folder.path, json::read<json::Value>(feedback).value()).has_value();
    };
    const auto claimed = [&](std::string_view value) {
        return claim(fmt::format(R"({{"reviewedPlaytimeMinutes": {}, "reviewedPublicationId": "{}"}})", value,
                                 listing(11)));
    };
    CHECK(claimed("3"));
    CHECK(claimed("null"));
    CHECK(claim("{}"));
    // Three minutes are on record, so 4 claims too much. 0 and -1 are too low, 2.0 is not written
    // as a whole number, and the last is a text.
    for (auto odd : {"4", "0", "-1", "2.0", "\"2\""}) CHECK_FALSE(claimed(odd));
    CHECK_FALSE(claim(R"({"reviewedPlaytimeMinutes": 1})"));
}

// The file is full with 4,096 entries. Listing 0 was updated last, at 5,000, and listing 4,095
// longest ago, at 905, so the latter gives way to listing 5,000.
TEST_CASE("a pack that is played for the first time takes the place of the one played longest ago") {
    TemporaryFolder folder;
    std::string totals;
    for (int i = 0; i < 4'096; ++i)
        totals += fmt::format(R"({}"{}": {{"seconds": 315359990, "lastUpdated": {}}})", i ? "," : "", listing(i),
                              5'000 - i);
    const auto file = folder / "workshop-playtime-v1.json";
    write_text(file, "{" + totals + "}");
    PlaytimeSession session({listing(0), listing(5'000)});
    REQUIRE(record_playtime(session, folder.path, 30, false));
    const auto written = json::read<json::Value>(text_in(file)).value();
    CHECK(std::get<json::Object>(written).size() == 4'096);
    CHECK_FALSE(written.find(listing(4'095)));
    // 315,359,990 + 30 would be 315,360,020, so the total stops at its ceiling.
    CHECK(written.find(listing(0))->find("seconds")->whole() == 315'360'000);
    CHECK(written.find(listing(5'000))->find("seconds")->whole() == 30);
}
