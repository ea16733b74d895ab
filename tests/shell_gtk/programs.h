#pragma once
#include "platform/processes.h"
#include "shell_gtk/view.h"

// Other programs on the tests' screen.

// Another program, which ends with this value.
struct Program {
    platform::Process process;
    Program(std::filesystem::path program, std::vector<std::string> arguments)
        : process(platform::Process::start({std::move(program), std::move(arguments), "/"}).value()) {}
    Program(Program&&) = default;
    ~Program() { process.stop(); }
    std::uint32_t pid() const { return process.id().pid; }
};

// `more` runs once its window shows. Its program's words end with the last argument.
inline Program open_window(const std::string& title, const std::string& more = "", const std::string& last_word = "") {
    return {"python3", {"-c", R"(
from ctypes import CDLL, c_void_p
gtk = CDLL('libgtk-3.so.0')
gtk.gtk_window_new.restype = c_void_p
gtk.gtk_init(None, None)
window = c_void_p(gtk.gtk_window_new(0))
gtk.gtk_window_set_title(window, b')" + title + R"(')
gtk.gtk_window_set_default_size(window, 400, 300)
gtk.gtk_widget_show(window)
)" + more + "\ngtk.gtk_main()", last_word}};
}

inline void type(std::vector<std::string> words) {
    Program typing("xdotool", std::move(words));
    comes([&] { return typing.process.has_ended(); });
}
