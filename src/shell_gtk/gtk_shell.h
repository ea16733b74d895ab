#pragma once
#include "shell/shell.h"

namespace shell {

// The body that draws: GTK windows with web views in them. Nothing when there is no display. The calling thread becomes
// the window thread. All answers to calls must be given before the value is destroyed.
std::unique_ptr<Shell> make_gtk_shell();

}
