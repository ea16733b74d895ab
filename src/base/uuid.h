#pragma once
#include <array>
#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

struct Uuid {
    std::array<std::uint8_t, 16> bytes{};

    static Uuid random();                                     // version 4, from the system's random source
    static std::optional<Uuid> parse(std::string_view text);  // the hyphenated form, in either case
    static std::optional<Uuid> parse_any(std::string_view text);        // also without hyphens, in braces or after "urn:uuid:"
    std::string text() const;                                 // hyphenated, lower case
    int version() const { return bytes[6] >> 4; }
    auto operator<=>(const Uuid&) const = default;
};
