/*
 * Checks who may call which command, by asking the gate about rows of the application's own table.
 * A decision rests on three things: the window that calls, what the row permits, and what the
 * account has. The player here is a plain set of needs, so each test can choose any mixture,
 * including none.
 */
#include "app/commands.h"
#include "commands/gate.h"
#include <doctest/doctest.h>
#include <set>

namespace {

using enum commands::Needs;

// Answers from the set it was given, so an empty list makes a player who has nothing.
struct Player : commands::Account {
    explicit Player(std::initializer_list<commands::Needs> all) : all(all) {}
    bool has(commands::Needs wanted) override { return all.contains(wanted); }
    std::set<commands::Needs> all;
};

// The row is looked up by name in the real table, so a changed permission there shows up in these
// tests.
bool allowed(std::string_view window, std::string_view command, commands::Account* account) {
    return commands::command_allowed(window, app::command_named(command), account);
}

}

TEST_CASE("each window has its own commands, and most need a player who is signed in") {
    // The two overlap in play and identity; only online has signed_in and only offline has
    // offline_play, so a differing result points to one of those.
    const Player online{signed_in, play, identity}, offline{play, identity, offline_play}, nobody{};
    struct Case { const char* window; const char* command; Player player; bool is_allowed; };
    // The case is copied because the list is constant and the gate takes an account that it may
    // change. Main is not a window that may do everything: tray_menu_model is refused there even
    // to a signed-in player. The reverse holds for quit_launcher, which main may call with no
    // needs met, but the overlay not even when signed in.
    for (auto [window, command, player, is_allowed] : {
             Case{"main", "snapshot", online, true},
             Case{"main", "snapshot", offline, false},
             Case{"main", "snapshot", nobody, false},
             Case{"friends-chat", "snapshot", online, true},
             Case{"main", "quit_launcher", nobody, true},
             Case{"game-overlay", "quit_launcher", online, false},
             Case{"game-overlay", "overlay_close", nobody, true},
             Case{"game-overlay", "overlay_overview", nobody, false},
             Case{"game-overlay", "overlay_overview", online, true},
             Case{"game-overlay", "overlay_pin_snapshot", online, false},
             Case{"game-pin", "overlay_pin_snapshot", online, true},
             Case{"game-pin", "overlay_pin_snapshot", nobody, false},
             Case{"game-pin", "open_privacy", online, false},
             Case{"tolvu-tray-menu", "open_privacy", online, false},
             Case{"tolvu-tray-menu", "tray_menu_model", nobody, true},
             Case{"main", "tray_menu_model", online, false},
             Case{"friends-chat", "exe_rtx_inspect", online, false},
             Case{"main", "exe_rtx_inspect", online, true},
             Case{"main", "exe_rtx_inspect", nobody, false},
             Case{"main", "play_pending_library_shortcut", offline, true},
             Case{"main", "play_pending_library_shortcut", nobody, false},
             Case{"friends-chat", "play_pending_library_shortcut", online, false},
             Case{"main", "launch_offline_game", online, false},
             Case{"main", "save_archive_request", online, true},
         }) {
        // Names the window and the command when a case fails, since all cases share one check.
        CAPTURE(window);
        CAPTURE(command);
        CHECK(allowed(window, command, &player) == is_allowed);
    }
}

TEST_CASE("a new command is closed to the windows that show other people's texts, until its row opens it") {
    Player player{signed_in};
    // A row with nothing set stands for one whose author forgot to think about windows: it must
    // work in main and in no other window listed here.
    constexpr commands::Command fresh{};
    CHECK(commands::command_allowed("main", fresh, &player));
    for (auto window : {"friends-chat", "game-overlay", "game-pin", "tolvu-tray-menu"})
        CHECK_FALSE(commands::command_allowed(window, fresh, &player));
    // The row is constant, so in_chat gives a changed copy and leaves the first one closed.
    CHECK(commands::command_allowed("friends-chat", fresh.in_chat(), &player));
}

TEST_CASE("offline play and save archives ask for more than a session") {
    // This player lacks signed_in on purpose. The archive request was granted above to a player
    // without offline_play and is granted here to one without signed_in; what both have is
    // identity.
    Player player{offline_play, identity};
    for (auto command : {"launch_offline_game", "native_offline_library", "save_archive_request"}) {
        CHECK(allowed("main", command, &player));
        CHECK_FALSE(allowed("friends-chat", command, &player));
        // No account at all is a valid argument and means that no need is met. A command without
        // needs, such as open_privacy below, is still allowed.
        CHECK_FALSE(allowed("main", command, nullptr));
    }
    CHECK(allowed("main", "open_privacy", nullptr));
}
