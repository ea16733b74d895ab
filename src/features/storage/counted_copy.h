#pragma once
#include "files/files.h"

// One way for every file into an archive and out of it: of a known size, in pieces, with its digest.
namespace storage {

inline constexpr std::size_t files_at_once = 4;               // keeps a quick disk busy and spares a slow one

struct Copied { std::string sha256; std::uint32_t crc = 0; };
// 0 at the end; nothing when it cannot be read.
using ReadPiece = std::function<std::optional<std::size_t>(std::span<std::byte> into)>;
using WritePiece = std::function<bool(std::uint64_t offset, std::span<const std::byte> piece)>;

// Reads exactly `expected` bytes. Without `write` they are only looked at.
Result<Copied> copy_counted(const ReadPiece& read, std::uint64_t expected, const WritePiece& write,
                            const files::GoOn& go_on);

}
