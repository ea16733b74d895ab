#pragma once
#include "files/files.h"

// Shortcuts in the form that Windows gives them: `.lnk` files.
namespace platform {

struct ShellLink {
    files::Path target, folder;                               // what it starts, and where
    std::string arguments;                                    // one line
};
std::string write_shell_link(const ShellLink& link);
// Nothing when the bytes are no link, or one without arguments.
std::optional<std::string> shell_link_arguments(std::string_view bytes);

}
