#pragma once
#include "base/clock.h"
#include "core/core.h"
#include "platform/desktop.h"
#include "platform/processes.h"
#include <chrono>
#include <map>

// Which game the launcher's features above games act on.
namespace overlay {

// As the library has it, the catalogue, or the player's pinned web games; "" when nobody knows it.
std::string title_of(const Core& core, std::string_view game);

// One run of a game.
struct GameTarget {
    // How it became one, and so how long it lasts.
    enum class Kind : std::uint8_t {
        launched,                                             // by us: as long as the game is tracked
        recognised,                                           // by its folder: as long as its program runs
        attached,                                             // by the player: as long as that shows a window too
    };

    Kind kind = Kind::launched;
    std::string game_id;                                      // "external-window-…" of an attached one
    std::string title;
    platform::ProgramId program;                              // of a launched game the one that we started
    std::uint64_t window = 0;                                 // of an attached one
    bool is_browser_game = false;
    std::chrono::steady_clock::time_point launched_at = steady_now();
    std::uint64_t seconds = 0;                                // since then, when it was last looked at
};

// Also while it shows no window.
bool is_still_running(const GameTarget& target, const Core& core);
// The target as it is now, or nothing when that run has ended.
std::optional<GameTarget> refresh_game_target(GameTarget target, const Core& core, platform::Desktop& desktop);
bool same_game_target(const GameTarget& a, const GameTarget& b);
// Nothing for an attached window: it is no game that others know.
std::optional<std::string> live_target_game_id(const GameTarget& target, const Core& core, platform::Desktop& desktop);

// The largest of the windows that belong to a game is its main one: no dialog, no splash screen, and not too small.
std::optional<platform::ForeignWindow> find_main_window(
    platform::Desktop& desktop, const std::function<bool(const platform::ForeignWindow&)>& belongs);
// That window, or the program's main one when it is gone: games make theirs anew, to fill the screen say.
std::optional<platform::ForeignWindow> find_game_window(platform::Desktop& desktop, std::uint64_t window,
                                                        std::uint32_t pid);

// Takes a window that the player pointed at for a game, or says why it is none.
Result<GameTarget> confirm_game_window(platform::Desktop& desktop, std::uint64_t window, std::uint32_t pid);

// Whose the programs were that were asked about. To find out, the disk is asked for each game of the library, and who
// films a game asks every 80 ms.
struct RecognisedPrograms {
    std::uint64_t library = 0;                                // its revision, for which the answers are good
    std::map<files::Path, std::string> games;                 // by the program's file; "": none
};

// The game that a window shows: one that we started, one whose program lies in an installed game's folder, or the one
// that the player attached. That one follows its program to a new window.
std::optional<GameTarget> identify_window_game(const Core& core, const platform::ForeignWindow& window,
                                               std::optional<GameTarget>& attached, RecognisedPrograms& recognised);

}
