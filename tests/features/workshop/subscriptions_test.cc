/*
 * Tests the list of packs that a player follows: how it is stored and locked, which pack is
 * checked next, and how holds, pins and removals change that. A Follower keeps the list open, and
 * with it the lock, while the library's functions change it. Its `shown` reads the stored list
 * again through the folder, which needs no lock, so those checks see what reached the disk. `due`
 * asks the open list instead. Time is moved by setting the clock ahead, not by waiting.
 */
#include "workshop/subscriptions.h"
#include "base/clock.h"
#include "support/folder.h"
#include "workshop/version_holds.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using mod_folder::Pack;
using namespace workshop;

namespace {

constexpr char first[] = "00000000-0000-4000-8000-000000000001", second[] = "00000000-0000-4000-8000-000000000002";

// The number goes into the publication's id alone; version, digest and size are equal, so two
// packs differ by nothing but that id.
Pack pack(int number) {
    return {fmt::format("00000000-0000-4000-9000-{:012}", number), "1.0", std::string(64, 'a'), 5};
}

// A player who follows two packs.
struct Follower {
    // The open list is declared last and therefore destroyed first, which releases it before the
    // folder is removed.
    TemporaryFolder folder;
    const Path mods = folder / "mods";
    std::optional<LockedSubscriptions> state;

    Follower() {
        std::filesystem::create_directory(mods);
        open();
        REQUIRE(follow_listing(*state, first, mods, " Striped sails "));
        REQUIRE(follow_listing(*state, second, mods, "Plain sails"));
    }
    // The old list has to go first: while it is held, opening a second one is refused as a change
    // in progress.
    void open() {
        state.reset();
        auto opened = open_subscriptions({folder.path});
        REQUIRE(opened);
        state.emplace(std::move(*opened));
    }
    void install(const char* listing, int number) {
        REQUIRE(record_check(*state, listing, Status::installed, pack(number)));
    }
    // A listing that is not followed gives an empty view, recognised by its empty `listing_id`.
    SubscriptionView shown(const char* listing) const {
        const auto all = list_subscriptions({folder.path}).value();
        for (auto& one : all) if (one.listing_id == listing) return one;
        return {};
    }
    // Empty when nothing is due.
    std::string due(bool updates_allowed = true) const {
        const auto next = next_due_subscription(*state, updates_allowed);
        return next ? next->listing_id : "";
    }
};

std::string said(const Result<>& result) { return result ? "" : result.error().text; }

}

TEST_CASE("subscriptions are kept for the next start, and one change at a time has them") {
    TemporaryFolder fresh;
    // Reading where nothing was stored is no error, and neither of these two calls may leave a
    // file behind.
    CHECK(list_subscriptions({fresh.path})->empty());
    CHECK(!*open_existing_subscriptions({fresh.path}));
    CHECK(std::filesystem::is_empty(fresh.path));

    Follower player;
    // The title was given with a space at each end, and is kept without them.
    CHECK(player.shown(first).title == "Striped sails");
    CHECK(open_subscriptions({player.folder.path}).error().text == "A Workshop change is in progress. Retry shortly.");
    player.install(first, 1);
    player.open();
    CHECK(player.state->find(first)->current == pack(1));
    // A followed listing stays with its mods folder. Naming another one is refused, and what is
    // installed remains recorded.
    CHECK(said(follow_listing(*player.state, first, player.folder / "elsewhere/mods", "")) ==
          "The local Workshop subscriptions file is invalid. Keep it before repairing the profile.");
    CHECK(player.shown(first).current == pack(1));
}

TEST_CASE("a subscriptions file that cannot be trusted is refused, and stays as it is") {
    // `more` lands directly behind `nextCheckAt`, inside the entry, so it has to bring its own
    // leading comma.
    const auto entry = [](std::string_view id, std::string_view mods, std::string_view more = "") {
        return fmt::format(R"({{"{}":{{"mods":"{}","removing":false,"status":"retry","nextCheckAt":1{}}}}})", id, mods,
                           more);
    };
    const std::string invalid = invalid_subscriptions,
                      unreadable = "Local data could not be read. Keep a copy before repairing it.";
    // An empty refusal means that the file opens. The folder must be absolute, without parent
    // steps, and end in a part named `mods` in any case: `MODS` passes and `mods2` does not. Ids
    // take small letters. `\t` is an escape in the JSON, so the title really holds a tab. A
    // conflict of 301 characters is one too many. An unknown key fails earlier, in the reading
    // itself, and so has the other message.
    const std::pair<std::string, std::string> cases[] = {
        {entry(first, "/games/MODS"), ""},
        {entry("00000000-0000-4000-8000-00000000000A", "/games/mods"), invalid},
        {entry(first, "/games/mods2"), invalid},
        {entry(first, "/games/../mods"), invalid},
        {entry(first, "mods"), invalid},
        {entry(first, "/games/mods", R"(,"title":"a\tb")"), invalid},
        {entry(first, "/games/mods", R"(,"conflict":")" + std::string(301, 'x') + "\""), invalid},
        {entry(first, "/games/mods", R"(,"pendingPublicationId":"1")"), invalid},
        {entry(first, "/games/mods", R"(,"more":1)"), unreadable}};
    for (const auto& [content, refusal] : cases) {
        CAPTURE(content);
        TemporaryFolder folder;
        write_text(folder / "workshop-subscriptions-v1.json", content);
        const auto opened = open_subscriptions({folder.path});
        CHECK((opened ? "" : opened.error().text) == refusal);
        CHECK(text_in(folder / "workshop-subscriptions-v1.json") == content);
        if (opened) continue;
        std::filesystem::remove(folder / "workshop-subscriptions-v1.json");
        CHECK(open_subscriptions({folder.path}));             // the refusal keeps nobody out
    }
    TemporaryFolder folder;
    // The link leads to nothing, but that does not count as having no file: the link itself is
    // refused.
    std::filesystem::create_symlink(folder / "other", folder / "workshop-subscriptions-v1.json");
    CHECK(list_subscriptions({folder.path}).error().text == invalid);
}

TEST_CASE("whatever a message says, the subscriptions can be read again") {
    Follower player;
    // Control characters and more than 300 characters would make the stored file invalid at the
    // next opening. So the message is changed on its way in: the line break becomes a space, the
    // tab and the bell do not survive as they are, and the rest is cut.
    const std::string message = "Two\nlines\t\x07" + std::string(400, 'x');
    REQUIRE(record_check(*player.state, first, Status::compatibility_held, {}, message));
    const std::string kept = player.shown(first).conflict.value();
    CHECK(kept.starts_with("Two lines "));
    CHECK(kept.size() <= 300);
}

TEST_CASE("the pack that waited longest is next; removals go first and need no permission") {
    using std::chrono::minutes;
    Follower player;
    player.install(first, 1);
    // The first pack was just checked and has to wait, the second never was.
    CHECK(player.due() == second);
    CHECK(player.due(false) == "");
    player.install(second, 2);
    CHECK(player.due() == "");
    {
        // 31 minutes are enough for both waits to be over. The first was checked earlier, so it
        // comes first.
        ClocksAhead later(minutes(31));
        CHECK(player.due() == first);
        // A held version needs no check for updates, which lets the second pack move up.
        REQUIRE(set_version_hold(*player.state, first, pack(1).publication_id, true));
        CHECK(player.due() == second);
        REQUIRE(begin_removal(*player.state, second));
        // Without permission for updates nothing was due above; a removal is due all the same.
        CHECK(player.due(false) == second);
        // A removal that cannot go on is no longer offered, and its reason is shown as the
        // conflict. With the first pack on hold, nothing is left.
        REQUIRE(hold_removal(*player.state, second, "Another mod needs it."));
        CHECK(player.due() == "");
        CHECK(player.shown(second).conflict == "Another mod needs it.");
        REQUIRE(cancel_held_removal(*player.state, second));
        REQUIRE(set_version_hold(*player.state, first, pack(1).publication_id, false));
        CHECK(player.due() == first);
    }
    // The clock is back to normal here, so this check gives the second pack a fresh wait and takes
    // it out of the running.
    REQUIRE(record_check(*player.state, second, Status::installed));
    // 7,200,000 ms are two hours, more than any wait set by a check. Such a time is taken as due,
    // or else the pack would go unchecked until the clock caught up.
    player.state->find(first)->next_check_at = now_unix_ms() + 7'200'000;     // the clock was set back
    CHECK(player.due() == first);
}

TEST_CASE("a version that the player holds is replaced by nothing else until he lets go") {
    Follower player;
    player.install(first, 1);
    REQUIRE(set_version_hold(*player.state, first, pack(1).publication_id, true));
    CHECK(player.shown(first).version_held);
    CHECK(said(ensure_version_not_held(*player.state, first, pack(2).publication_id)) ==
          "This PC is holding the installed Workshop version. Resume updates before selecting another version.");
    // Selecting the very version that is held is allowed, so it can be installed again.
    CHECK(ensure_version_not_held(*player.state, first, pack(1).publication_id));

    player.install(first, 2);                                 // the hold is for another version now
    CHECK(!player.shown(first).version_held);
    CHECK(ensure_version_not_held(*player.state, first, pack(3).publication_id));

    REQUIRE(begin_removal(*player.state, first));
    REQUIRE(forget_subscription(*player.state, first));
    // Forgetting the pack drops its hold as well, so following it again later starts without one.
    CHECK(read_version_holds(player.folder.path)->empty());
    CHECK(player.shown(first).listing_id.empty());
}

TEST_CASE("going back to an earlier version pins the listing until it is there, and holds it then") {
    Follower player;
    player.install(first, 2);
    const std::string now = pack(2).publication_id, earlier = pack(1).publication_id;
    // Compares the list with what the player was shown before anything is pinned: this folder, and
    // pack 2 as the installed version.
    REQUIRE(ensure_installed_unchanged(*player.state, first, player.mods, now, earlier));
    REQUIRE(follow_listing(*player.state, first, player.mods, "", earlier));
    // While pack 1 is pinned, no other version can be recorded as installed, not even the newer
    // pack 3.
    CHECK(said(record_check(*player.state, first, Status::installed, pack(3))) ==
          "The installed Workshop release differs from the collection pin.");
    // doctest runs the case from the top for each subcase, so both begin with the pin in place,
    // and the check at the end applies to both.
    SUBCASE("it is installed") {
        REQUIRE(complete_pinned_install(*player.state, first, pack(1)));
        CHECK(player.shown(first).version_held);
        CHECK(player.shown(first).current == pack(1));
    }
    SUBCASE("the player stays with what he has") {
        // Both ids have to match. Pack 4 is not what was pinned, so a request made for another pin
        // clears nothing.
        CHECK(!clear_paused_install(*player.state, first, now, pack(4).publication_id));
        REQUIRE(clear_paused_install(*player.state, first, now, earlier));
        CHECK(player.shown(first).current == pack(2));
    }
    CHECK(!player.shown(first).pending_publication_id);
}
