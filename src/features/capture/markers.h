#pragma once
#include "capture/state.h"

// The points of a film that its player wants to find again: whole seconds, in order.
namespace capture {

using Markers = std::vector<std::uint32_t>;

// Sets one, or clears it, in a film of that many seconds.
Result<> apply_marker(Markers& markers, std::uint64_t seconds, std::uint32_t second, bool is_marked);

// The same in the index. Answers the film's markers.
Result<Markers> set_marker(State& state, std::string_view game_id, std::string_view id, std::uint32_t second,
                           bool is_marked);

}
