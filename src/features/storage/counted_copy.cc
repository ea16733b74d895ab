/*
 * Copies a stream of known size piece by piece through one 128 KiB buffer, taking its SHA-256 and
 * CRC on the way.
 */
#include "storage/counted_copy.h"
#include "base/digest.h"

namespace storage {

Result<Copied> copy_counted(const ReadPiece& read, std::uint64_t expected, const WritePiece& write,
                            const files::GoOn& go_on) {
    std::vector<std::byte> piece(131'072);
    Sha256 digest;
    Copied copied;
    std::uint64_t total = 0;
    while (true) {
        const auto count = read(piece);
        if (!count) return fail("A game file could not be read.");
        if (*count == 0) break;
        // `total` never exceeds `expected`, so the subtraction cannot wrap. With 100 expected and
        // 60 read, a piece of 50 is refused before any of it is written.
        if (*count > expected - total) return fail("A game file changed size. Close other tools and try again.");
        const auto bytes = std::span(piece).first(*count);
        digest.add(bytes);
        copied.crc = crc32(bytes, copied.crc);
        if (write && !write(total, bytes))
            return fail("Could not write the game file. Check the destination and its free space.");
        total += *count;
        TRY(go_on(*count));
    }
    if (total < expected) return fail("A game file was incomplete.");
    copied.sha256 = hex(digest.finish());
    return copied;
}

}
