/*
 * Reads binary saves with a bounds test before each access. The cursor's reads go through
 * take_bytes, which moves on only once the range is known to lie in the save, so its position
 * never passes the end. slice_at makes the same tests for an offset that the caller gives.
 */
#include "save_formats/bytes.h"
#include "base/text.h"

namespace save_formats {

Result<std::string_view> SaveCursor::take_bytes(std::uint64_t count) {
    // A huge count would wrap the sum to a small number, which would then pass the size test
    // below.
    if (next + count < next) return fail("Save length overflow.");
    if (next + count > save.size()) return fail("The save ends before its data is complete.");
    const auto taken = save.substr(next, count);
    next += count;
    return taken;
}

Result<std::uint8_t> SaveCursor::read_byte() { return std::uint8_t(TRY(take_bytes(1))[0]); }

Result<std::uint64_t> SaveCursor::read_be_unsigned(unsigned width) {
    std::uint64_t value = 0;
    // The bytes 0x12 0x34 give 0x1234. As a signed char, a byte from 0x80 on would set all the
    // higher bits.
    for (unsigned char byte : TRY(take_bytes(width))) value = value << 8 | byte;
    return value;
}

Result<std::string> SaveCursor::read_counted_text(std::uint64_t size) {
    if (size > 1 << 20) return fail("Save string exceeds its limit.");
    const auto text = TRY(take_bytes(size));
    if (!is_valid_utf8(text)) return fail("Unsupported save text encoding.");
    return std::string(text);
}

Result<std::string> SaveCursor::read_terminated_text(std::uint64_t most) {
    // Looks one byte further than the text may be long, so that a text of full length still finds
    // its zero.
    const auto size = save.substr(next, most + 1).find('\0');
    if (size == std::string_view::npos) return fail("Unterminated save string.");
    auto text = TRY(read_counted_text(size));
    // Steps over the zero byte, which the search has found to be there.
    ++next;
    return text;
}

Result<> SaveCursor::begin_node(unsigned depth) {
    // The count is never lowered, so it covers the whole save, while the depth is that of the
    // current branch.
    if (depth > 32 || ++nodes > 100'000) return fail("Save structure exceeds the supported complexity.");
    return {};
}

Result<std::string_view> slice_at(std::string_view bytes, std::uint64_t offset, std::uint64_t count) {
    if (offset + count < offset) return fail("Save offset overflow.");
    if (offset + count > bytes.size()) return fail("Truncated game save.");
    return bytes.substr(offset, count);
}

Result<std::string_view> read_fixed_identity(std::string_view field) {
    const auto size = field.find('\0');
    if (size == std::string_view::npos) return fail("Unterminated save identity.");
    if (!is_valid_utf8(field.substr(0, size))) return fail("Invalid save identity encoding.");
    return field.substr(0, size);
}

}
