#pragma once
#include "files/files.h"
#include <memory>

namespace archive {

// The bytes of an archive: an open file, or memory that outlives this. Several threads may read at once.
class Input {
public:
    explicit Input(std::string_view memory) : memory(memory), length(memory.size()) {}
    static std::optional<Input> of(files::File file);         // nothing when its size cannot be read
    std::uint64_t size() const { return length; }
    bool read(std::uint64_t offset, std::span<std::byte> into) const;           // all of `into`, or false
    std::optional<std::string> text(std::uint64_t offset, std::uint64_t length) const;

private:
    std::shared_ptr<const files::File> file;
    std::string_view memory;
    std::uint64_t length;
};

// Bytes that come one after another: a stretch of an archive, or what a decoder makes of another source.
class Source {
public:
    virtual ~Source() = default;
    // Fills `into`; less only at the end. Nothing when the data is damaged or cannot be read.
    virtual std::optional<std::size_t> read(std::span<std::byte> into) = 0;
};

class Stretch : public Source {
public:
    Stretch(const Input& input, std::uint64_t offset, std::uint64_t length)
        : input(input), offset(offset), left(length) {}
    std::optional<std::size_t> read(std::span<std::byte> into) override;

private:
    Input input;
    std::uint64_t offset, left;
};

// All that is left, or nothing when it is damaged or more than `most` bytes.
std::optional<std::string> read_rest(Source& source, std::uint64_t most);

bool skip(Source& source, std::uint64_t count);               // false when there is less

// The front of what `source` has. What follows can be read afterwards.
std::unique_ptr<Source> first(std::shared_ptr<Source> source, std::uint64_t length);

// Lets a thread of its own read `source`, a little ahead.
std::unique_ptr<Source> read_ahead(std::unique_ptr<Source> source);

// Undoes deflate compression, or that of bzip2.
std::unique_ptr<Source> inflate(std::unique_ptr<Source> packed);
std::unique_ptr<Source> undo_bzip2(std::unique_ptr<Source> packed);

// Passes `source` on, and refuses its end when the CRC-32 differs. Whoever reads must ask beyond the last byte.
std::unique_ptr<Source> check_crc(std::unique_ptr<Source> source, std::uint32_t expected);

}
