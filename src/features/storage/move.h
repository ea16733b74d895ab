#pragma once
#include "base/background.h"
#include "core/core.h"
#include "library/records.h"
#include "storage/unfinished.h"

// Games move from one library folder to another while the launcher runs on. Every version is copied and the copy
// proven; only then does the library switch over, and only then do the original's files go. At any moment one of the
// two is whole.
namespace storage {

using files::Path;

struct WorkProgress;

struct MovePlan {
    std::shared_ptr<const library::Entry> entry;              // as it was when the player asked
    std::string location;                                     // the new library
    Path game_folder;                                         // there
    std::map<Path, std::string> versions;                     // each version's folder, and the name of the new one
};

// Moves a game in the background.
Result<> start_move(Store& store, shell::Shell& shell, Background& background, const std::string& game,
                    const std::string& location);
Result<> cancel_move(Core& core, std::string game);

// ---- its steps

Result<MovePlan> plan_move(const Core& core, const std::string& game, const std::string& location);
// Answers what to tell the player. Takes the library lock by itself.
Result<std::string> move_game(Store& store, const MovePlan& plan, WorkProgress& move);
// Where the game has been before lies what an earlier move left. Of that, what it has again needs no second copy. Asked
// while nothing else can come there; comparing them takes its time, and the game may be played meanwhile.
Result<Unfinished> list_earlier_copies(Store& store, const MovePlan& plan, std::stop_token ending);

}
