#pragma once
#include "files/files.h"
#include <vector>

namespace platform {

// A file by which the desktop and its menu start a program. It has to be executable.
struct DesktopEntry {
    std::string name;                                         // as the player reads it
    files::Path program;
    std::vector<std::string> arguments;
    std::string icon;                                         // of the desktop's theme
};
std::string write_desktop_entry(const DesktopEntry& entry);

}
