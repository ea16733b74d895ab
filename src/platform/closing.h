#pragma once
#include "platform/processes.h"
#include <memory>

namespace platform {

struct Closing;

// Asks a program's windows to close, as their title bars do. It may save then, or ask its player: if one of them still
// shows after two seconds, it comes to the front, as long as the answer is kept. Nothing when none ever listened.
// `before` is the last answer for that program. It may have a question inside its window, and take another closing for
// a "Yes": so for a minute, nothing is closed while the window that came to the front still shows.
std::shared_ptr<Closing> ask_windows_to_close(const ProgramId& program, std::shared_ptr<Closing> before);

}
