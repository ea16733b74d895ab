#pragma once
#include "base/cursor.h"
#include "base/result.h"

// What the readers of binary saves share. Sizes and offsets come from the save and may be anything.
namespace save_formats {

// Where the reading of a save stands. After a failure it is over.
class SaveCursor {
public:
    explicit SaveCursor(std::string_view save) : save(save) {}

    std::uint64_t position() const { return next; }
    std::uint64_t size() const { return save.size(); }
    bool at_end() const { return next == save.size(); }

    Result<std::string_view> take_bytes(std::uint64_t count);
    Result<std::uint8_t> read_byte();
    Result<std::uint64_t> read_be_unsigned(unsigned width);   // 1 to 8 bytes
    template <std::unsigned_integral T> Result<T> read_le_unsigned() {
        return Cursor(TRY(take_bytes(sizeof(T)))).number<T>();
    }
    Result<std::string> read_counted_text(std::uint64_t size);
    Result<std::string> read_terminated_text(std::uint64_t most);                // before its zero byte

    // Must be called for each thing that a tree is made of, so that no save can ask for endless work or a deep stack.
    Result<> begin_node(unsigned depth);

private:
    std::string_view save;
    std::uint64_t next = 0;
    std::uint32_t nodes = 0;
};

Result<std::string_view> slice_at(std::string_view bytes, std::uint64_t offset, std::uint64_t count);

// A little-endian number in bytes that are known to reach so far.
template <std::unsigned_integral T> T number_at(std::string_view bytes, std::size_t offset) {
    return Cursor(bytes.substr(offset)).number<T>();
}

// The text in a field of fixed width, up to its zero byte.
Result<std::string_view> read_fixed_identity(std::string_view field);

}
