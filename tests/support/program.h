#pragma once
#include "support/folder.h"

// Just enough of a Windows program for the checks that it has to pass; `content` makes it one of its kind.
inline std::string windows_program(std::string_view content = {}) {
    std::string program(64, '\0');
    program.replace(0, 2, "MZ");
    program[60] = 64;                                         // where the next header starts
    return program.append("PE\0\0", 4).append(content);
}

inline std::filesystem::path write_program(const std::filesystem::path& path, std::string_view content = {}) {
    std::filesystem::create_directories(path.parent_path());
    write_text(path, windows_program(content));
    return path;
}
