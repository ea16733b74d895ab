#pragma once
#include "core/core.h"

namespace storage {

// What somebody is busy with for a game.
enum class Busy : std::uint8_t { storage, original_data, play, download };
const char* sentence_of(Busy busy);                           // for a player who has to wait for it

// What the launcher does with the game, and what it started for it, also before its own restart. Downloads count only
// for `who_has_files`: most of them wait.
std::optional<Busy> who_is_busy(const Core& core, std::string_view game);
// The same with the game's unfinished download and with a program that works in its folder, whoever started that.
std::optional<Busy> who_has_files(const Core& core, std::string_view game);
// May its files change? Asked before anything touches them.
Result<> ensure_game_not_busy(const Core& core, std::string_view game);
// May it be played, and may its saves be looked at? So it may while its update waits or is fetched.
Result<> ensure_game_playable(const Core& core, std::string_view game);

// May something be queued for it? Whoever takes that up waits for what is over in a moment.
Result<> ensure_may_be_queued(const Core& core, std::string_view game);

// For work that counts as busy itself, right before it changes what Play starts.
Result<> ensure_game_not_played(const Core& core, std::string_view game);

// Whether the game is busy only with what is over in a moment: nobody is refused or sent away for that.
bool is_briefly_busy(const Core& core, std::string_view game);
// Locks the library once the game is not briefly busy any more; after a few seconds all the same.
Result<Store::Locked> lock_after_brief_work(Store& store, std::string_view game, std::stop_token stop = {});

// While it lives, the game counts as busy: for work on its files that goes on without the library lock. Work on a mod,
// a pack or an export has an id of its own in the game's place, by which the player can end it. It begins under the
// lock, which nobody on its thread may hold when it ends.
class BusyGame {
public:
    // Copying takes time. A file goes live in a moment, and what makes way for the player is over in one.
    enum class Takes : std::uint8_t { time, a_moment };
    BusyGame(Store& store, Core& core, std::string game, std::stop_token ending = {}, Takes takes = Takes::time);
    // Takes the lock itself, after brief work, and refuses while somebody is busy with the game.
    static Result<std::unique_ptr<BusyGame>> begin(Store& store, std::string game, std::stop_token ending = {},
                                                   Takes takes = Takes::time);
    BusyGame(const BusyGame&) = delete;
    ~BusyGame();
    // What is left to do needs the game no more: it goes on under that id, and ends as before.
    void leave_game(Core& core, std::string id);

    std::string game;
    const std::stop_token stop;                               // the player ended it, or `ending` the program

private:
    Store& store;
    std::stop_callback<std::function<void()>> at_end;
};

}
