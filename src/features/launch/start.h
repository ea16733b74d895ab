#pragma once
#include "core/core.h"
#include "launch/launch.h"
#include "library/records.h"

// Starts a game's program as the library has it.
namespace launch {

// Large programs take a while to read. Whoever has the game's checked under the library lock does this before: what did
// not change since is not read again.
void read_program_ahead(Store& store, std::string_view game);

// The game's library entry as Play starts it.
Result<library::Entry> entry_to_start(const Core& core, std::string_view game);
Result<std::uint32_t> start_entry(Core& core, const library::Entry& entry, Launch launch = {});

}
