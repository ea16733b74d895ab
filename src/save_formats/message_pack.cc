/*
 * Decodes a MessagePack save into a JSON tree. read_msgpack_value looks at the first byte and
 * either builds the value itself or hands over to the map and array readers, which call it again,
 * one level deeper, for each thing they hold. One cursor runs through it all, so its limits on
 * depth and nodes hold for the whole save.
 */
#include "save_formats/message_pack.h"
#include "save_formats/bytes.h"
#include <bit>
#include <cmath>

namespace save_formats {
namespace {

constexpr std::uint64_t most_items = 20'000;                  // of one map or array

Result<json::Value> read_msgpack_value(SaveCursor& save, unsigned depth);

Result<json::Value> read_msgpack_map(SaveCursor& save, std::uint64_t count, unsigned depth) {
    // The count comes from the save and can be as large as 32 bits allow, so it is tested before
    // the loop.
    if (count > most_items) return fail("Save map is too large.");
    json::Object map;
    while (count-- > 0) {
        // Keys are read like any value and count as nodes, so a member uses up at least two of the
        // cursor's 100,000.
        auto key = TRY(read_msgpack_value(save, depth + 1));
        auto* name = std::get_if<std::string>(&key);
        if (!name) return fail("Save map keys must be strings.");
        // The name is entered before its value is read, so a duplicate fails at once. The place
        // stays valid meanwhile, since nested maps are objects of their own.
        const auto [member, is_new] = map.try_emplace(std::move(*name));
        if (!is_new) return fail("Duplicate save map key.");
        member->second = TRY(read_msgpack_value(save, depth + 1));
    }
    return map;
}

Result<json::Value> read_msgpack_array(SaveCursor& save, std::uint64_t count, unsigned depth) {
    if (count > most_items) return fail("Save array is too large.");
    json::Array list;
    while (count-- > 0) list.push_back(TRY(read_msgpack_value(save, depth + 1)));
    return list;
}

Result<json::Value> finite(double number) {
    if (!std::isfinite(number)) return fail("Non-finite save number.");
    return number;
}

Result<json::Value> read_signed(SaveCursor& save, unsigned width) {
    const unsigned spare = 64 - 8 * width;
    // Moves the sign bit up to bit 63 and back, which fills the upper bits with it. For width 1
    // the spare is 56, and 0xFE becomes -2.
    return std::int64_t(TRY(save.read_be_unsigned(width)) << spare) >> spare;
}

// The first byte tells the type. Small numbers, lengths and counts stand in it, larger ones in the bytes that follow.
Result<json::Value> read_msgpack_value(SaveCursor& save, unsigned depth) {
    TRY(save.begin_node(depth));
    const auto first = TRY(save.read_byte());
    // The tests go upwards, so each needs only its upper bound. What remains for the switch is
    // 0xC0 to 0xDF.
    if (first < 0x80) return std::uint64_t(first);
    // The low bits hold the count: 0x82 is a map of two members, and 0x93 below is a list of
    // three.
    if (first < 0x90) return read_msgpack_map(save, first & 0x0F, depth);
    if (first < 0xA0) return read_msgpack_array(save, first & 0x0F, depth);
    if (first < 0xC0) return save.read_counted_text(first & 0x1F);
    // The byte is its own signed value: 0xFF is -1 and 0xE0 is -32.
    if (first >= 0xE0) return std::int64_t(std::int8_t(first));
    switch (first) {
        case 0xC0: return nullptr;
        case 0xC2: return false;
        case 0xC3: return true;
        // The four bytes must be narrowed to 32 bits first, as bit_cast needs types of equal size.
        case 0xCA: return finite(std::bit_cast<float>(std::uint32_t(TRY(save.read_be_unsigned(4)))));
        case 0xCB: return finite(std::bit_cast<double>(TRY(save.read_be_unsigned(8))));
        // The type gives the width as a power of two: 0xCC has one byte, 0xCE has 1 << 2, which is
        // four.
        case 0xCC: case 0xCD: case 0xCE: case 0xCF: return save.read_be_unsigned(1 << (first - 0xCC));
        case 0xD0: case 0xD1: case 0xD2: case 0xD3: return read_signed(save, 1 << (first - 0xD0));
        case 0xD9: case 0xDA: case 0xDB: return save.read_counted_text(TRY(save.read_be_unsigned(1 << (first - 0xD9))));
        // Counts start at two bytes here: 0xDC has two and 0xDD has four.
        case 0xDC: case 0xDD: return read_msgpack_array(save, TRY(save.read_be_unsigned(2 << (first - 0xDC))), depth);
        case 0xDE: case 0xDF: return read_msgpack_map(save, TRY(save.read_be_unsigned(2 << (first - 0xDE))), depth);
    }
    return fail("Unsupported MessagePack save value.");
}

}

Result<json::Value> read_msgpack_save(std::string_view save) {
    SaveCursor cursor(save);
    auto value = TRY(read_msgpack_value(cursor, 0));
    // A save is exactly one value, so bytes left over mean that it is not what it seemed.
    if (!cursor.at_end()) return fail("Unexpected trailing MessagePack data.");
    return value;
}

}
