#pragma once
#include "core/core.h"
#include "library/records.h"

namespace community { class Account; }

// The road from Play to a running game. Each answer is the number of the game's process.
namespace launch {

enum class Mode : bool { online, offline };
Result<std::uint32_t> play(Store& store, community::Account& account, const std::string& game, Mode mode);

// The game's library entry as Play starts it.
Result<library::Entry> entry_to_start(const Core& core, std::string_view game);
Result<std::uint32_t> start_entry(Core& core, const library::Entry& entry);

}
