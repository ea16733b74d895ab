#pragma once
#include "shell/shell.h"

namespace website {

// The maker's web site, as far as the player's own browser shows it.
struct Website {
    shell::Shell& shell;
    std::string origin;

    // `path` begins with "/". `problem` tells the player that the desktop could not open the page.
    Result<> open(std::string_view path, std::string_view problem) const;
};

}
