/*
 * Turns a BSON save into a JSON tree. read_bson_document reads one element after another and hands
 * each to read_value, which calls it again, one level deeper, for nested documents and arrays. All
 * of them move one shared cursor, whose node count therefore bounds the whole tree and not just
 * one branch.
 */
#include "save_formats/bson.h"
#include "save_formats/bytes.h"
#include <bit>
#include <cmath>

namespace save_formats {
namespace {

enum Type : std::uint8_t {
    real = 0x01, text = 0x02, document = 0x03, array = 0x04, boolean = 0x08, null = 0x0A, int32 = 0x10, int64 = 0x12
};

Result<json::Value> read_bson_document(SaveCursor& save, unsigned depth, bool is_array);

Result<json::Value> read_real(SaveCursor& save) {
    const auto number = std::bit_cast<double>(TRY(save.read_le_unsigned<std::uint64_t>()));
    if (!std::isfinite(number)) return fail("Non-finite BSON number.");
    return number;
}

Result<json::Value> read_text(SaveCursor& save) {
    const auto size = TRY(save.read_le_unsigned<std::uint32_t>());               // counts the zero byte at the end
    // Without this, size - 1 would wrap to 4,294,967,295. The text "ab" has size 3: two letters
    // and the zero byte.
    if (size == 0) return fail("Invalid BSON string.");
    auto text = TRY(save.read_counted_text(size - 1));
    if (TRY(save.read_byte()) != 0) return fail("Unterminated BSON string.");
    return text;
}

Result<json::Value> read_boolean(SaveCursor& save) {
    const auto byte = TRY(save.read_byte());
    if (byte > 1) return fail("Invalid BSON boolean.");
    return byte == 1;
}

Result<json::Value> read_value(SaveCursor& save, std::uint8_t type, unsigned depth) {
    switch (type) {
        case real: return read_real(save);
        case text: return read_text(save);
        case document: return read_bson_document(save, depth + 1, false);
        case array: return read_bson_document(save, depth + 1, true);
        case boolean: return read_boolean(save);
        case null: return nullptr;
        // The cast through 32 signed bits keeps the sign: 0xFFFFFFFF becomes -1, not
        // 4,294,967,295.
        case int32: return std::int64_t(std::int32_t(TRY(save.read_le_unsigned<std::uint32_t>())));
        case int64: return std::int64_t(TRY(save.read_le_unsigned<std::uint64_t>()));
    }
    return fail("Unsupported BSON save field type.");
}

Result<json::Value> read_bson_document(SaveCursor& save, unsigned depth, bool is_array) {
    TRY(save.begin_node(depth));
    // Taken before the length is read, because the length counts its own four bytes.
    const std::uint64_t start = save.position();
    const std::uint64_t size = TRY(save.read_le_unsigned<std::uint32_t>());
    // Five bytes make an empty document: four for the length and one for the closing zero.
    if (size < 5 || size > 32 << 20) return fail("Invalid BSON save length.");
    if (start + size > save.size()) return fail("Truncated BSON save.");

    // The place of the closing zero. A document at 0 with size 12 has it at 11, and its elements
    // must end there.
    const std::uint64_t last = start + size - 1;
    json::Array list;
    json::Object object;
    while (save.position() < last) {
        // A nested document counts twice at the same depth, here as an element and again when it
        // is entered.
        TRY(save.begin_node(depth + 1));
        const auto type = TRY(save.read_byte());
        auto key = TRY(save.read_terminated_text(1024));
        auto value = TRY(read_value(save, type, depth));
        // Keys and values are bounded by the save, not by this document, so one could run on into
        // the bytes of the enclosing document. The test after each element stops that.
        if (save.position() > last) return fail("BSON value crosses its document boundary.");
        if (is_array) {
            // Array keys must be "0", "1", "2" and so on. The size before the push is the index
            // that is due.
            if (key != std::to_string(list.size())) return fail("Invalid BSON array order.");
            list.push_back(std::move(value));
        } else if (!object.try_emplace(std::move(key), std::move(value)).second)
            return fail("Duplicate BSON save key.");
    }
    if (TRY(save.read_byte()) != 0) return fail("Invalid BSON document terminator.");
    return is_array ? json::Value(std::move(list)) : json::Value(std::move(object));
}

}

Result<json::Value> read_bson_save(std::string_view save) {
    SaveCursor cursor(save);
    auto tree = TRY(read_bson_document(cursor, 0, false));
    // The root document must fill the save exactly.
    if (!cursor.at_end()) return fail("Trailing BSON save bytes.");
    return tree;
}

}
