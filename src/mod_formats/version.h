#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

namespace mod_formats {

using Version = std::array<std::uint64_t, 3>;

// "1.2.3", also with "v" before it. Nothing for all else, such as "1.2" and "1.2.3-beta".
std::optional<Version> parse_version_triple(std::string_view text);

// What is no version is older than every version.
inline bool is_older(std::string_view one, std::string_view other) {
    return parse_version_triple(one) < parse_version_triple(other);
}

}
