#pragma once
#include "platform/processes.h"
#include <memory>

namespace platform {

// Asks a program's windows to close, as their title bars do. It may save then, or ask its player: if one of them still
// shows after two seconds, it comes to the front, as long as the answer is kept. Nothing when none listens to that.
std::shared_ptr<void> ask_windows_to_close(const ProgramId& program);

}
