/*
 * Checks the 16-byte header, inflates what follows it, parses the result as BSON and reports game
 * and level. The sizes in the header are held against a fixed limit before memory is set aside for
 * them, and against the real sizes afterwards.
 */
#include "save_formats/bson.h"
#include "save_formats/bytes.h"
#include "save_formats/fields.h"
#include "save_formats/readers.h"
#include <zlib.h>

// TRX: a compressed BSON document behind a small header.
namespace save_formats {
namespace {

Result<std::string> unpack(std::string_view packed, std::size_t expected) {
    std::string document(expected + 1, '\0');                 // a longer one shows by its first byte too many
    uLongf size = document.size();
    const int end = uncompress(reinterpret_cast<Bytef*>(document.data()), &size,
                               reinterpret_cast<const Bytef*>(packed.data()), packed.size());
    // A full buffer is let through here and caught by the size check below: if the header says
    // 1000, a stream of 1500 bytes stops at 1001, which is not 1000.
    if (end != Z_OK && end != Z_BUF_ERROR) return fail("TRX save compression is invalid.");
    if (size != expected) return fail("TRX decompressed length did not match its header.");
    document.resize(size);
    return document;
}

}

Result<Readings> read_trx(std::string_view save) {
    constexpr std::uint32_t header = 16, most = 32 << 20;
    const bool known = save.starts_with("TRXS") || save.starts_with("T1MB") || save.starts_with("T2XB");
    if (save.size() < header || !known) return fail("Not a reviewed TRX save format.");
    const auto version = number_at<std::uint16_t>(save, 6);
    if (version < 13 || version > 23) return fail("This TRX save version has not been reviewed.");
    const auto packed = number_at<std::uint32_t>(save, 8), size = number_at<std::uint32_t>(save, 12);
    if (packed > most || size > most) return fail("TRX save exceeds decompression limits.");
    // The subtraction cannot wrap, since a save shorter than the header was refused above. Bytes
    // after the packed part are ignored.
    if (save.size() - header < packed) return fail("TRX save is incomplete.");

    const auto document = TRY(read_bson_save(TRY(unpack(save.substr(header, packed), size))));
    const auto game = TRY(require_unsigned_field(document, "/misc/game_version", 1, 3));
    const auto level = TRY(require_unsigned_field(document, "/level_num", 0, 100));
    // The title only has to be there; it is not reported.
    if (!document.find<std::string>("level_title")) return fail("TRX level identity is missing.");
    return Readings{ProgressReading{{"gameVersion", game}, {"level", level}}};
}

}
