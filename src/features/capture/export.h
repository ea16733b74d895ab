#pragma once
#include "capture/library.h"
#include <stop_token>

namespace capture {

// Saves a capture, or a range of a film, as a file where the player says, and answers that. Nothing when they cancel.
Result<std::optional<Path>> export_capture(State& state, std::string_view id, const Filter& filter,
                                           const std::optional<ClipRange>& clip, const std::stop_token& stop);

}
