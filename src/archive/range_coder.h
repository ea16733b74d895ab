#pragma once
#include <cstdint>

namespace archive {

// How likely a bit is 0, in steps of 1/2048, by what was seen so far.
using Chance = std::uint16_t;
inline constexpr Chance even = 1024;

// Reads bits that take less room the likelier they are.
struct RangeCoder {
    std::uint32_t range = 0xffffffff, code = 0;

    bool wants_byte() const { return range < 1u << 24; }      // before the next bit
    void take(std::uint8_t byte) {
        range <<= 8;
        code = code << 8 | byte;
    }
    [[gnu::always_inline]] unsigned bit(Chance& chance) {
        const std::uint32_t bound = (range >> 11) * chance;
        if (code < bound) {
            range = bound;
            chance += (2 * even - chance) >> 5;
            return 0;
        }
        range -= bound;
        code -= bound;
        chance -= chance >> 5;
        return 1;
    }
};

}
