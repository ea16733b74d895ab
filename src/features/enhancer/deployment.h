#pragma once
#include "core/core.h"
#include "enhancer/records.h"

// The player's pack in a game, and the game without it again.
namespace enhancer {

// Nobody may play the game meanwhile, or work on its files.
Result<> deploy_experimental_pack(Store& store, const Subject& game, const files::GoOn& go_on);
Result<> rollback_experimental_pack(Store& store, const Subject& game, const files::GoOn& go_on);

Result<> save_experimental_tuning(Store& store, const Subject& game, Tuning tuning, const files::GoOn& go_on);

}
