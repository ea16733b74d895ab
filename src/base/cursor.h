#pragma once
#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>

// Reads binary records from front to back. What lies beyond the end reads as zeros, and the cursor is bad from then on.
class Cursor {
public:
    explicit Cursor(std::string_view bytes) : left(bytes) {}

    template <std::unsigned_integral T> T number() {          // little-endian
        T value = 0;
        int shift = 0;
        for (unsigned char byte : take(sizeof(T))) value |= T(T(byte) << shift), shift += 8;
        return value;
    }
    std::string_view take(std::uint64_t count) {              // empty when there are not so many
        if (count > left.size()) {
            good = false;
            left = {};
            return {};
        }
        auto taken = left.substr(0, count);
        left.remove_prefix(count);
        return taken;
    }
    std::string_view rest() const { return left; }
    explicit operator bool() const { return good; }

private:
    std::string_view left;
    bool good = true;
};

// The other way round: puts a number at the end of a record, little-endian.
template <std::unsigned_integral T> void append_number(std::string& record, std::type_identity_t<T> number) {
    for (std::size_t i = 0; i < sizeof(T); ++i) record += char(std::uint64_t(number) >> 8 * i);
}
