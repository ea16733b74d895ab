#pragma once
#include <cstdint>
#include <functional>

namespace platform {

// Asks the windows of these programs to close, as their title bars do: a program may save then, or ask the player. False
// when none of them listens to that.
bool ask_windows_to_close(const std::function<bool(std::uint32_t pid)>& is_meant);

}
