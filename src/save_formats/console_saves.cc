/*
 * Reads three console memories of fixed size. Each public reader tests the length first, because
 * the helpers below it use fixed offsets and rely on that. A slot or copy counts only with a
 * matching checksum; those that pass give one reading each, in the order of the save, and a save
 * with none is a failure.
 */
#include "save_formats/bytes.h"
#include "save_formats/readers.h"
#include <algorithm>
#include <bit>
#include <fmt/format.h>
#include <numeric>
#include <optional>

// The memories of consoles, as ports of their games keep them. A record with a wrong checksum is an unused one.
namespace save_formats {
namespace {

std::uint16_t sum(std::string_view bytes) {
    // The sum wraps at 65,536. Bytes are taken as unsigned, since a signed 0xFF would subtract 1
    // instead of adding 255.
    return std::accumulate(bytes.begin(), bytes.end(), std::uint16_t(),
                           [](std::uint16_t sum, unsigned char byte) { return std::uint16_t(sum + byte); });
}

// ---- Majora's Mask: numbers are big-endian

template <std::unsigned_integral T> T big_number_at(std::string_view bytes, std::size_t offset) {
    // number_at reads little-endian, so the bytes 0x01 0x40 arrive as 0x4001 and are swapped to
    // 0x0140, which is 320.
    return std::byteswap(number_at<T>(bytes, offset));
}

// The checksum counts the start of a slot, or all of it but itself.
bool has_flash_checksum(std::string_view slot) {
    constexpr std::size_t place = 4106, whole = 15'520;
    const auto expected = big_number_at<std::uint16_t>(slot, place);
    const auto start = sum(slot.substr(0, place));
    if (start == expected) return true;
    // The second sum resumes behind the two bytes of the checksum and covers 4108 to 15,519. The
    // last slot has only 8192 bytes left, so the size test keeps it to the short form.
    return slot.size() >= whole && std::uint16_t(start + sum(slot.substr(place + 2, whole - place - 2))) == expected;
}

Readings read_flash_slots(std::string_view save) {
    Readings readings;
    for (std::size_t base = 0; base < save.size(); base += 8192) {
        // The view runs to the end of the save, not just to the next base, because the long
        // checksum reaches beyond 8192 bytes.
        const auto slot = save.substr(base);
        const auto health = big_number_at<std::uint16_t>(slot, 52);
        if (slot.substr(36, 6) != "ZELDA3" || !has_flash_checksum(slot) || health < 48 || health > 320) continue;
        readings.push_back({{"questItems", big_number_at<std::uint32_t>(slot, 188)}, {"healthCapacity", health}});
    }
    return readings;
}

// ---- kart cups: one byte for each engine class, two bits for each cup

std::optional<ProgressReading> read_cups(std::string_view record) {
    const auto byte = [&](int place) { return std::uint8_t(record[place]); };
    const int sum = byte(0) + 2 * byte(1) + 3 * byte(2) + 4 * byte(3) + 5 * byte(4);
    // The casts matter because the weighted sum can exceed a byte. With 1 in byte 0 and zeros in
    // bytes 1 to 4, the sum is 1, so byte 6 must be 26 and byte 7 must be 116. A record of zeros
    // fails, as it would need 25.
    if (byte(6) != std::uint8_t(sum + 25) || byte(4) > 3 || byte(7) != std::uint8_t(sum + 115)) return std::nullopt;

    ProgressReading reading;
    for (int engine = 0; engine < 4; ++engine)
        for (int cup = 0; cup < 4; ++cup) {
            // The shift binds tighter than the mask. A byte of 0xE4 gives 0, 1, 2 and 3 for cups 0
            // to 3, and so one gold.
            const int trophy = byte(engine) >> 2 * cup & 3;
            reading[fmt::format("cc{}cup{}", engine, cup)] = trophy;
            // Adding zero still creates the entry, so the counts are present even when there is no
            // gold.
            reading[fmt::format("cc{}golds", engine)] += trophy == 3;
            reading["golds"] += trophy == 3;
        }
    return reading;
}

// ---- Starship

std::optional<ProgressReading> read_missions(std::string_view copy) {
    std::uint8_t hash = 0;
    // Each byte is mixed in and the result rotated left by one bit, so the order of bytes matters.
    // The last two bytes of the copy hold the checksum and stay out.
    for (unsigned char byte : copy.substr(0, 254)) hash = std::rotl(std::uint8_t(hash ^ byte), 1);
    const auto is_small = [](unsigned char byte) { return byte <= 99; };
    // Read little-endian, byte 254 must be the hash and byte 255 must be 0x95.
    const bool sound = number_at<std::uint16_t>(copy, 254) == (0x9500 | hash) && std::uint8_t(copy[20]) <= 2 &&
                       std::ranges::all_of(copy.substr(21, 3), is_small);
    if (!sound) return std::nullopt;

    const auto count = [&](int bit) -> std::uint64_t {
        // A mission byte of 0xC8 has bits 7, 6 and 3 set and counts in all three totals.
        return std::ranges::count_if(copy.substr(0, 16), [&](char mission) { return mission >> bit & 1; });
    };
    return ProgressReading{{"clears", count(7)}, {"medals", count(6)}, {"expertMedals", count(3)}};
}

Readings used(std::initializer_list<std::optional<ProgressReading>> records) {
    Readings readings;
    for (auto& record : records)
        if (record) readings.push_back(*record);
    return readings;
}

}

Result<Readings> read_mm_flash(std::string_view save) {
    if (save.size() != 131'072)
        return fail("Expected a 128 KiB Majora's Mask flash save; ROMs and save states are not supported.");
    auto readings = read_flash_slots(save);
    if (readings.empty()) {                                   // some write each 32 bits the other way round
        std::string swapped(save);
        // Steps of four end exactly at the end, because the length was found to be 131,072.
        for (auto word = swapped.begin(); word != swapped.end(); word += 4) std::reverse(word, word + 4);
        readings = read_flash_slots(swapped);
    }
    if (readings.empty()) return fail("No initialized Majora's Mask save with a valid game checksum was found.");
    return readings;
}

Result<Readings> read_kart_eeprom(std::string_view save) {
    if (save.size() != 512) return fail("Expected SpaghettiKart's 512-byte EEPROM save.");
    // The second record is the last eight bytes of the save, just as many as read_cups looks at.
    auto readings = used({read_cups(save.substr(384)), read_cups(save.substr(504))});
    if (readings.empty()) return fail("The kart save checksum is invalid or unsupported.");
    return readings;
}

Result<Readings> read_starship_eeprom(std::string_view save) {
    if (save.size() != 512) return fail("Expected a 512-byte Starship EEPROM save.");
    auto readings = used({read_missions(save.substr(0, 256)), read_missions(save.substr(256))});
    if (readings.empty()) return fail("The Starship save checksum is invalid or the format is unsupported.");
    return readings;
}

}
