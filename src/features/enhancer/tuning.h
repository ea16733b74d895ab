#pragma once
#include "enhancer/records.h"

// How the pack in a game draws.
namespace enhancer {

Tuning normalize_tuning(Tuning tuning);                       // what is out of range, or unknown

// Writes a normalized one beside the game's program, as long as there is a pack in the game. What lay there is kept
// with its other originals.
Result<> write_tuning(const Subject& game, const Tuning& tuning, const files::GoOn& go_on);

}
