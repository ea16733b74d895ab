#pragma once
#include "platform/redrawing.h"
#include <memory>

namespace platform {

// What the server of the screen must have for it.
inline constexpr std::string_view redrawing_extensions[] = {"Composite", "DAMAGE", "XFIXES", "GLX"};

// `whole` keeps the window's picture whole meanwhile. The first call of a program loads OpenGL.
Result<std::unique_ptr<Redrawing>> redraw_x11_window(std::uint64_t window, std::shared_ptr<void> whole, bool in_step);

}
