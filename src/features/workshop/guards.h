#pragma once
#include "base/throttle.h"
#include "storage/busy.h"
#include "workshop/game.h"

// Whether the Workshop may download and change files now.
namespace workshop {

Result<> ensure_downloads_allowed(const Core& core);

// Asked before a pack's download and all along it: the limit that it shares. It also ends when the game's folder is
// copied, by an install or a move: these fail when a file grows meanwhile.
Result<Throttle*> workshop_download_allowance(Store& store);

// The same, and whether the game still is installed as it was `expected` and nobody is busy with it.
Result<> ensure_same_game(const Core& core, const WorkshopGame& expected);

// For a step that moves packs: keeps that very game from being started or changed until the answer is destroyed. The
// library is not locked meanwhile.
Result<std::unique_ptr<storage::BusyGame>> acquire_workshop_download_guard(Store& store, const WorkshopGame& expected);

}
