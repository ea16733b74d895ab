/*
 * Strips, splits and parses a version text into three numbers, and refuses the whole text when one
 * part does not fit.
 */
#include "mod_formats/version.h"
#include "base/text.h"
#include <algorithm>
#include <charconv>

namespace mod_formats {

std::optional<Version> parse_version_triple(std::string_view text) {
    // All leading letters 'v' go. A text of nothing else gives npos, which min cuts to its size.
    text.remove_prefix(std::min(text.find_first_not_of('v'), text.size()));
    const auto parts = split(text, '.');
    Version version;
    if (parts.size() != version.size()) return std::nullopt;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        // from_chars takes no plus sign by itself: "+1" is read as 1, but "++1" is refused.
        const std::string_view part = parts[i].starts_with('+') ? parts[i].substr(1) : parts[i];
        const auto [end, error] = std::from_chars(part.begin(), part.end(), version[i]);
        if (error != std::errc() || end != part.end()) return std::nullopt;
    }
    return version;
}

}
