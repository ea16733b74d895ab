#pragma once
#include "core/core.h"
#include "enhancer/records.h"

// Newer libraries in a game, and its own ones again.
namespace enhancer {

// Nobody may play the game meanwhile, or work on its files.
Result<> apply_dlss_upgrade(Store& store, const Subject& game, const files::GoOn& go_on);
Result<> restore_factory_dlls(Store& store, const Subject& game, const files::GoOn& go_on);

}
