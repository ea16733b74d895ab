#include "app/commands.h"
#include "commands/gate.h"
#include <doctest/doctest.h>

namespace {

struct Player : commands::Account {
    std::string_view now;
    bool offline = false, identity = false;
    std::string_view phase() override { return now; }
    bool may_play_offline() override { return offline; }
    bool has_identity() override { return identity; }
};

bool allowed(std::string_view window, std::string_view command, commands::Account* account) {
    return commands::command_allowed(window, app::command_named(command), account);
}

}

TEST_CASE("each window has its own commands, and most need a player who is signed in") {
    struct Case { const char* window; const char* command; const char* phase; bool is_allowed; };
    for (auto& [window, command, phase, is_allowed] : {
             Case{"main", "snapshot", "signed-in", true},
             Case{"main", "snapshot", "offline", false},
             Case{"main", "snapshot", "", false},
             Case{"friends-chat", "snapshot", "signed-in", true},
             Case{"main", "quit_launcher", "signed-out", true},
             Case{"game-overlay", "quit_launcher", "signed-in", false},
             Case{"game-overlay", "overlay_close", "signed-out", true},
             Case{"game-overlay", "overlay_overview", "signed-out", false},
             Case{"game-overlay", "overlay_overview", "signed-in", true},
             Case{"game-overlay", "overlay_pin_snapshot", "signed-in", false},
             Case{"game-pin", "overlay_pin_snapshot", "signed-in", true},
             Case{"game-pin", "overlay_pin_snapshot", "error", false},
             Case{"game-pin", "open_privacy", "signed-in", false},
             Case{"tolvu-tray-menu", "open_privacy", "signed-in", false},
             Case{"tolvu-tray-menu", "tray_menu_model", "signed-out", true},
             Case{"main", "tray_menu_model", "signed-in", false},
             Case{"friends-chat", "exe_rtx_inspect", "signed-in", false},
             Case{"main", "exe_rtx_inspect", "signed-in", true},
             Case{"main", "exe_rtx_inspect", "waiting", false},
             Case{"main", "play_pending_library_shortcut", "offline", true},
             Case{"main", "play_pending_library_shortcut", "checking", false},
             Case{"friends-chat", "play_pending_library_shortcut", "signed-in", false},
             Case{"main", "launch_offline_game", "signed-in", false},
             Case{"main", "save_archive_request", "signed-in", false},
         }) {
        CAPTURE(window);
        CAPTURE(command);
        Player player;
        player.now = phase;
        CHECK(allowed(window, command, &player) == is_allowed);
    }
}

TEST_CASE("a new command is closed to the windows that show other people's texts, until its row opens it") {
    Player player;
    player.now = "signed-in";
    constexpr commands::Command fresh{};
    CHECK(commands::command_allowed("main", fresh, &player));
    for (auto window : {"friends-chat", "game-overlay", "game-pin", "tolvu-tray-menu"})
        CHECK_FALSE(commands::command_allowed(window, fresh, &player));
    CHECK(commands::command_allowed("friends-chat", fresh.in_chat(), &player));
}

TEST_CASE("offline play and save archives ask for more than a phase") {
    Player player;
    player.offline = player.identity = true;
    for (auto command : {"launch_offline_game", "native_offline_library", "save_archive_request"}) {
        CHECK(allowed("main", command, &player));
        CHECK_FALSE(allowed("friends-chat", command, &player));
        CHECK_FALSE(allowed("main", command, nullptr));
    }
    CHECK(allowed("main", "open_privacy", nullptr));
}
