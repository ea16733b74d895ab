/*
 * Checks the tray menu in its two stages: take_snapshot reads a core into a Snapshot, and rows_for
 * turns a Snapshot into rows. The first and last cases fill a Profile's stores before the snapshot
 * is taken, while the two between build Snapshots by hand. Rows are compared as text through told
 * and found by fixed position, so a row put in or taken out higher up shifts the indices used
 * here.
 */
#include "tray/rows.h"
#include "downloads/queue.h"
#include "library/document.h"
#include "preferences/document.h"
#include "support/profile.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace tray;

namespace {

// "label" of a row that can be chosen, "(label)" of another, with those below it: "Recently played: A, B".
std::string told(const Row& row) {
    std::string text = row.enabled ? row.label : fmt::format("({})", row.label);
    // The exchange hands out ": " before the first child and ", " before the others, so a row
    // without children ends at its label.
    const char* between = ": ";
    for (auto& child : row.children) text += std::exchange(between, ", ") + told(child);
    return text;
}

}

TEST_CASE("the tray offers the five games that were played last") {
    Profile profile;
    auto core = profile.store.lock().value();
    auto add = [&](std::string id, std::string title, std::uint64_t last_played) {
        REQUIRE(library::put_library_entry(*core->library,
                                           {.game_id = id, .title = title, .now = {.sha256 = std::string(64, '0')}}));
        REQUIRE(core->preferences->change([&](auto& next) { next.activity[id].last_played = last_played; }));
    };
    // A title of 64 characters is shown whole. With the "y" it has 65, and is cut to the first 64
    // and an ellipsis.
    const std::string long_title(64, 'x');
    // The line break, the spaces and the no-break space shrink to one space. Both ties were played
    // at 50, and a-tie comes first although its shown title sorts after "B && C", so titles don't
    // settle a tie.
    add("a-tie", "Tie\n  \u00a0A", 50);
    add("b-tie", "B && C", 50);
    add("newest", long_title, 90);
    add("new", long_title + "y", 80);
    add("old", "Old", 20);
    // Five other games have later times, so this one falls off the list.
    add("oldest", "Oldest", 10);
    add("never", "Never", 0);
    // The latest time of all, but with no library entry: it must neither show nor use up one of
    // the five places.
    REQUIRE(core->preferences->change([&](auto& next) { next.activity["gone"].last_played = 99; }));

    const auto rows = rows_for(take_snapshot(*core));
    CHECK(told(rows[4]) == "Recently played: " + long_title + ", " + long_title + "…, Tie A, B && C, Old");
    // Children count from 0, so 3 is the fourth game. The row's id is made from the game's id, not
    // from its title.
    CHECK(rows[4].children[3].id == "tolvu-recent-b-tie");
}

TEST_CASE("the tray offers only what can be done now") {
    struct Case { Snapshot now; std::string open, recent, friends, pause, resume; };
    // The placeholder below can't be chosen in either text. What differs is the parent, which is
    // enabled once somebody is signed in.
    const std::string none = "Recently played: (No recently played games)",
                      none_yet = "(Recently played): (No recently played games)";
    for (auto& [now, open, recent, friends, pause, resume] : {
             // Playing offline is enough to change "Sign in" to "Open", but not to enable the
             // other rows. In the last case a paused job can't be resumed because the launcher is
             // offline, while friends stay enabled.
             Case{{}, "Sign in to Tolvu", none_yet, "(Friends & Chat)", "(Pause downloads)", "(Resume downloads)"},
             Case{{.plays_offline = true},
                  "Open Tolvu", none_yet, "(Friends & Chat)", "(Pause downloads)", "(Resume downloads)"},
             Case{{.signed_in = true}, "Open Tolvu", none, "Friends & Chat", "(Pause downloads)", "(Resume downloads)"},
             Case{{.active_jobs = 1, .paused_jobs = 1, .signed_in = true},
                  "Open Tolvu", none, "Friends & Chat", "Pause downloads", "Resume downloads"},
             Case{{.paused_jobs = 1, .signed_in = true, .offline = true},
                  "Open Tolvu", none, "Friends & Chat", "(Pause downloads)", "(Resume downloads)"},
         }) {
        const auto rows = rows_for(now);
        CHECK(told(rows[0]) == open);
        CHECK(told(rows[4]) == recent);
        CHECK(told(rows[6]) == friends);
        CHECK(told(rows[7]) == pause);
        CHECK(told(rows[8]) == resume);
    }
}

TEST_CASE("the tray tells what the launcher does about its next version, and offers what can be done") {
    using enum self_update::Step;
    // Joins the rows from 11 up to the next separator, because a step may give one row or two. The
    // separator is what ends the walk, so the update rows must be followed by one.
    const auto told_of = [](self_update::Status update, bool offline = false) {
        update.current_version = "1.0.0";
        const auto rows = rows_for({.offline = offline, .update = std::move(update)});
        std::string text;
        for (std::size_t at = 11; !rows[at].separator; ++at) text += (text.empty() ? "" : " ") + told(rows[at]);
        return text;
    };
    CHECK(told(rows_for({})[11]) == "(Check for Tolvu updates)");
    CHECK(told_of({.status = idle}) == "Check for Tolvu updates");
    CHECK(told_of({.status = checking}) == "(Checking for updates…)");
    CHECK(told_of({.status = current}) == "Up to date (v1.0.0) · Check again");
    CHECK(told_of({.status = self_update::Step::error}) == "Retry update check");
    CHECK(told_of({.status = installing}) == "(Applying update & restarting…)");
    CHECK(told_of({.status = self_update::Step::offline}, true) == "(Check for Tolvu updates)");
    CHECK(told_of({.status = ready, .version = "1.2.3"}) == "Update & restart (v1.2.3) Re-check for updates");
    // A reason against restarting disables only the first row, and checking again stays possible.
    // Without a version the label says "latest" in its place.
    CHECK(told_of({.status = ready, .restart_blocked = "Close tracked games."}) ==
          "(Update & restart (vlatest)) Re-check for updates");
    // 50 of 200 gives 25%, and 300 of 200 is held at 100%. A total of 0 or none gives no
    // percentage, which also avoids a division by zero.
    for (auto [downloaded, total, expected] :
         {std::tuple(50, std::optional(200), "(Downloading v1.2.3… (25%))"), {300, 200, "(Downloading v1.2.3… (100%))"},
          {50, 0, "(Downloading v1.2.3…)"}, {50, std::nullopt, "(Downloading v1.2.3…)"}})
        CHECK(told_of({.status = downloading, .version = "1.2.3", .downloaded = std::uint64_t(downloaded),
                       .total = total}) == expected);
}

TEST_CASE("downloads count for the tray by what they do, and for nobody who is signed out") {
    Profile profile;
    auto core = profile.store.lock().value();
    using enum downloads::Status;
    core->downloads->stored.touch([](downloads::Document& now) {
        for (auto status : {queued, scheduled, downloading, verifying, extracting, activating, paused, complete,
                            cancelled, failed})
            now.jobs.push_back({.status = status});
    });
    auto now = take_snapshot(*core);
    // The six from queued to activating count as active. Complete, cancelled and failed count as
    // neither active nor paused.
    CHECK(now.active_jobs == 6);
    CHECK(now.paused_jobs == 1);
    // The jobs stay in the store, yet the counts must return to zero without an account. The
    // offline flag is taken from the earlier snapshot, so the comparison holds whatever its value
    // is.
    core->sessions->account.reset();
    CHECK(take_snapshot(*core) == Snapshot{.offline = now.offline});
}
