#pragma once
#include "account/account.h"
#include "base/turn.h"
#include "base/workers.h"
#include "overlay/game_target.h"
#include "overlay/player_barrier.h"
#include "overlay/records.h"
#include "overlay/upkeep.h"

namespace overlay {

// A window over the game that is played. A key opens it wherever the focus is; another press gives the game back.
class Overlay {
public:
    // Reads the settings; what is wrong with them stands in the status. The key works from now on, if it is wanted.
    Overlay(shell::Shell& shell, Store& store, account::Account& account, const files::Path& data_folder);
    ~Overlay();
    static const std::string window;
    PlayerBarrier barrier;
    Upkeep upkeep;

    // Opens it over the game in front, or without a game for a preview. When it is open it comes back to the front, or
    // closes when it is there. Only one at a time does anything.
    Result<> toggle_overlay(bool preview);
    Result<> close();
    // Does `restart` while the window cannot open. It looks itself whether the window is there.
    Result<> restart_without_overlay(const std::function<Result<>()>& restart);
    void focused(bool has_focus);                             // on the window thread, from `shell::Listener`

    Result<Status> status();
    Result<Status> configure(Config config);                  // changes nothing when it fails
    Result<Status> arm_window();                              // the next press attaches the window in front, for 15 s
    Result<Context> context();                                // for the overlay's page

    // The game below it: none after a preview.
    Result<std::optional<GameTarget>> target();
    // Only while the player looks at the overlay there: for the game itself, which may want to know.
    std::optional<std::string> game_in_view();

    // For what acts on the game without the overlay's page.
    Result<std::optional<platform::ForeignWindow>> game_window();          // below it when it was last opened
    Result<std::optional<GameTarget>> identify(const platform::ForeignWindow& window);
    Result<std::optional<GameTarget>> identify(const Core& core, const platform::ForeignWindow& window);
    bool is_enabled();
    bool covers(std::uint64_t window);                        // lies over it and shows

private:
    struct State {
        Config config;
        bool registered = false;
        std::optional<std::string> error;
        struct { std::uint64_t id = 0; std::uint32_t pid = 0; } game_window;
        std::optional<GameTarget> target;
        std::optional<std::chrono::steady_clock::time_point> arm_deadline;
        std::optional<GameTarget> attached;
        RecognisedPrograms recognised;
    };

    void pressed();
    Result<> toggle(bool preview);
    Result<> check_online(const char* otherwise);
    Result<> open_preview();
    Result<> open_over_game(std::optional<platform::ForeignWindow> front, std::optional<shell::WindowState> open);
    Result<> follow(const platform::ForeignWindow& before, const GameTarget& game);
    Result<> fit(const platform::ForeignWindow& game);
    void show();
    void meet_player();
    void follow_place();

    Result<GameTarget> find_game(const std::optional<platform::ForeignWindow>& front);
    Result<GameTarget> attach(const std::optional<platform::ForeignWindow>& front);
    Result<> remember(const platform::ForeignWindow& front, GameTarget game);

    bool take_shortcut(State& now, const Config& wanted);
    Result<> change(State& now, const Config& wanted);

    shell::Shell& shell;
    platform::Desktop& desktop = shell.desktop();
    Store& store;
    account::Account& account;
    const files::Path file;
    Guarded<State> state{Rank::window, "Overlay busy."};
    std::atomic<bool> is_busy = false;                        // opening or closing
    std::atomic<bool> had_focus = false;                      // since it was last shown
    // Held until the game has the focus and the window is gone.
    Guarded<std::monostate> leaving{Rank::service, "Overlay busy."};
    std::optional<std::uint64_t> last_front;                  // 0: no other program's window; only the upkeep changes it
    Rectangle last_place;                                     // over the game; the same
    Workers presses{1};
};

}
