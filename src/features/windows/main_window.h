#pragma once
#include "shell/shell.h"

namespace windows {

// Brings the main window to the front: shown, restored and focused. The only way in which it comes back.
Result<> reveal_main_window(shell::Shell& shell);

// The same for whatever went wrong where no page can tell it: the main window does.
void report_tray_error(shell::Shell& shell, const std::string& sentence);

}
