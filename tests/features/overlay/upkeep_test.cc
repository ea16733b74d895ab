/*
 * Checks two helpers of the overlay that work across threads. Upkeep runs its steps on a thread of
 * its own when the desktop changes and also from time to time, so the step here reports through
 * atomics. PlayerBarrier keeps filming and opening the player controls apart: an opening waits for
 * the films under way, refuses new ones, and gives up after a while.
 */
#include "base/clock.h"
#include "overlay/player_barrier.h"
#include "overlay/upkeep.h"
#include "shell_headless/scripted_desktop.h"
#include "support/soon.h"
#include <doctest/doctest.h>
#include <thread>

using namespace overlay;
using namespace std::chrono_literals;

TEST_CASE("the steps of the upkeep follow the player while it is on, and run once more when it was switched off") {
    shell::ScriptedDesktop desktop{[] {}};
    const auto show = [&](std::uint64_t id) { desktop.show({.front = id, .windows = {{.id = id, .pid = 9}}}); };
    Upkeep upkeep(desktop);
    std::atomic<std::uint64_t> seen = 0;
    std::atomic<int> rounds = 0;
    std::atomic<bool> is_wanted = true, was_wanted = true;
    upkeep.add([&] {
        const auto front = desktop.front();
        // The count goes up last, so whoever sees a new round also sees what it found.
        seen = front ? front->id : 0, was_wanted = is_wanted.load(), ++rounds;
    });
    show(1);
    std::this_thread::sleep_for(5ms);
    CHECK(rounds == 0);

    upkeep.switch_on(true);
    CHECK(soon([&] { return seen == 1; }));
    std::uint64_t last = 1;
    // Each try shows a new window id, so an earlier round cannot satisfy it.
    CHECK(soon([&] {                                          // at once, unless the computer is busy just then
        const auto before = std::chrono::steady_clock::now();
        show(++last);
        return soon([&] { return seen == last; }) && std::chrono::steady_clock::now() - before < 300ms;
    }));
    CHECK(soon([&] { return rounds > 3; }));                  // without a reason

    // Set before switching off, as the closing round has to find it false; the other way round
    // that round could miss it.
    is_wanted = false;
    upkeep.switch_on(false);
    CHECK(soon([&] { return !was_wanted; }));
    CHECK(soon([&] {                                          // the last round may still be under way
        const int before = rounds;
        show(++last);
        std::this_thread::sleep_for(20ms);
        return rounds == before;
    }));
}

TEST_CASE("the upkeep goes on after a step that failed") {
    shell::ScriptedDesktop desktop{[] {}};
    Upkeep upkeep(desktop);
    std::atomic<int> rounds = 0;
    upkeep.add([&] { if (++rounds == 1) throw std::runtime_error("odd"); });
    upkeep.switch_on(true);
    CHECK(soon([&] { return rounds > 1; }));
}

TEST_CASE("player controls open when nothing films the game any more, and nothing does meanwhile") {
    PlayerBarrier barrier;
    auto one = barrier.film(), other = barrier.film();
    REQUIRE(one);
    REQUIRE(other);
    std::jthread recorder([&] {
        // The films end only after the opening has begun, so open_over has to wait for them.
        soon([&] { return barrier.is_opening_over(7); });
        one.reset(), other.reset();
    });
    auto opening = barrier.open_over(7);
    REQUIRE(opening);
    CHECK_FALSE(barrier.film());
    CHECK_FALSE(barrier.is_opening_over(8));
    CHECK(barrier.open_over(8).error().text == "The player controls are already opening.");
    opening->reset();
    CHECK_FALSE(barrier.is_opening_over(7));

    const auto film = barrier.film();
    REQUIRE(film);
    std::jthread clock([&] {
        soon([&] { return barrier.is_opening_over(7); });
        // Moves the clock past the time that open_over waits, and holds it there until it has
        // given up, as this film is not released.
        const ClocksAhead later(16s);
        soon([&] { return !barrier.is_opening_over(7); });
    });
    CHECK(barrier.open_over(7).error().text ==
          "The game capture is still finishing. Try opening the controls again.");
}
