#pragma once
#include <string>
#include <string_view>

extern const std::string_view program_version;                // in a file of its own: each release raises it

// How the program names itself to web services, with what follows the version.
inline std::string agent(std::string_view purpose = "", std::string_view name = "tolvu/") {
    return std::string(name).append(program_version).append(purpose);
}
