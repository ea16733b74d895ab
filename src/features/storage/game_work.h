#pragma once
#include "shell/shell.h"
#include "storage/busy.h"
#include "storage/state.h"

namespace storage {

// What pages are told of long work for a game. They ask for all of it with `game_work` when they hear
// "tolvu-game-work", and again and again while some goes on.
struct WorkStatus {
    std::string game_id;
    WorkKind kind;
    WorkState state = WorkState::running;
    std::uint64_t began = 0;                                  // ms; tells it from the one before it
    std::uint64_t seconds = 0;                                // that it has taken
    std::uint64_t done = 0, total = 0;                        // bytes; the total is 0 until everything was looked at
    std::string message, file;                                // see `WorkProgress`
    std::string operation;                                    // by which the player ends it with `end_operation`
    bool can_cancel = false, is_waiting = false;              // the latter until the player lets downloads run
    static const json::Record table;
};
inline constexpr std::string_view work_event = "tolvu-game-work";

// What goes on, and how the last of each kind ended for each game.
std::vector<WorkStatus> list_game_work(const Core& core);
const WorkProgress* find_work(const Core& core, WorkKind kind, std::string_view game);
// The player ends what goes on under that name, if it still does. Every `BusyGame` has one.
Result<> end_operation(Core& core, std::string name);

// An operation that its player waits for, from its beginning to its end.
class GameWork {
public:
    // Under the library lock, like the operation. Where the game itself is not busy, that has a name of its own.
    GameWork(Store& store, Core& core, shell::Shell& shell, WorkKind kind, const std::string& game,
             std::unique_ptr<BusyGame> operation);
    // Takes the lock itself, and refuses while somebody is busy with the game.
    static Result<std::unique_ptr<GameWork>> begin(Store& store, shell::Shell& shell, WorkKind kind,
                                                   const std::string& game, std::stop_token ending);
    GameWork(const GameWork&) = delete;
    ~GameWork();                                              // nobody hears of work that never came to an end

    // The game can be played again, while the work goes on with what it has taken along.
    Result<> leave_game();

    WorkProgress& progress() { return *work; }
    // What the work asks whether it may go on: the player and the end of the program stop it with that sentence.
    files::GoOn count(std::uint64_t total, std::string_view interrupted);
    // Tells how it ended, and answers that.
    Result<std::string> end(Result<std::string> outcome);

private:
    Store& store;
    shell::Shell& shell;
    const std::pair<std::string, WorkKind> name;
    std::unique_ptr<BusyGame> operation;
    const std::shared_ptr<WorkProgress> work;
};

}
