#include "platform/desktop_entry.h"
#include <fmt/format.h>

namespace platform {
namespace {

// A value of the file: one line, in which a backslash begins an escape.
std::string value(std::string_view text) {
    std::string written;
    for (char c : text) {
        if (c == '\\') written += "\\\\";
        else if (c == '\n') written += "\\n";
        else if (c == '\r') written += "\\r";
        else written += c;
    }
    return written;
}

// One word of a command line. "%" would begin a field that the desktop fills in.
std::string command_word(std::string_view word) {
    std::string written = "\"";
    for (char c : word) {
        if (std::string_view("\"`$\\").contains(c)) written += '\\';
        if (c == '%') written += '%';
        written += c;
    }
    return written + '"';
}

}

std::string write_desktop_entry(const DesktopEntry& entry) {
    std::string command = command_word(entry.program.native());
    for (auto& argument : entry.arguments) command += ' ' + command_word(argument);
    return fmt::format("[Desktop Entry]\nType=Application\nName={}\nExec={}\nPath={}\nIcon={}\nCategories=Game;\n",
                       value(entry.name), value(command), value(entry.program.parent_path().native()), entry.icon);
}

}
