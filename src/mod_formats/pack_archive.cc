/*
 * Opens ZIP archives under fixed limits and reads single entries whole. Before the ZIP reader sees
 * an archive, its end record is located and must follow the directory directly, or with exactly
 * the large-form records between them. PackArchive adds that no name is repeated, and its read
 * method decompresses Zstandard entries itself while leaving other methods to the ZIP reader.
 * Nearly every refusal gives the same message, so callers learn that a pack is unreadable but not
 * why.
 */
#include "mod_formats/pack_archive.h"
#include "archive/zstandard.h"
#include "base/cursor.h"

namespace mod_formats {
namespace {

using archive::Input, archive::ZipEnd;

constexpr std::uint64_t largest_pack = 512 * 1'048'576, largest_directory = 8 * 1'048'576, most_entries = 30'000;
constexpr std::uint64_t largest_window = 64 * 1'048'576;
constexpr std::uint16_t zstandard = 93;

// The records of the large form, between the directory and the plain record, may only repeat what that one says.
bool repeats_plain_record(const Input& input, std::uint64_t directory_end, const ZipEnd& end) {
    constexpr std::uint32_t record = 0x06064b50, locator = 0x07064b50;
    // The two records take 56 and 20 bytes, 76 together. The 44 expected below is the length of
    // the first one without its leading 12 bytes.
    const auto text = input.text(directory_end, 76);
    if (!text) return false;
    Cursor words(*text);
    const auto next_is = [&]<class T>(T expected) { return words.number<T>() == expected; };
    if (!next_is(record) || !next_is(std::uint64_t(44))) return false;
    words.take(4);                                            // versions
    // Each next_is moves the cursor on, so these comparisons must stay in the order of the fields.
    // The first mismatch ends the chain.
    return next_is(std::uint32_t(0)) && next_is(std::uint32_t(0)) && next_is(std::uint64_t(end.entries)) &&
           next_is(std::uint64_t(end.entries)) && next_is(std::uint64_t(end.directory_size)) &&
           next_is(std::uint64_t(end.directory_offset)) && next_is(locator) && next_is(std::uint32_t(0)) &&
           next_is(directory_end) && next_is(std::uint32_t(1));
}

bool has_sound_end(const Input& input) {
    const auto end = ZipEnd::find(input);
    if (!end || !end->is_within(most_entries, largest_directory)) return false;
    // Widened to 64 bits before adding, so that the sum cannot wrap. With the directory at 1,000
    // and 200 bytes long, the end record has to stand at 1,200, or at 1,276 with the large records
    // between them.
    const std::uint64_t directory_end = std::uint64_t(end->directory_offset) + end->directory_size;
    return directory_end == end->position ||
           (directory_end + 76 == end->position && repeats_plain_record(input, directory_end, *end));
}

}

Result<archive::Zip> open_pack_zip(const Input& input) {
    if (input.size() > largest_pack || !has_sound_end(input)) return fail(unreadable_metadata);
    auto zip = archive::Zip::open(input);
    if (!zip) return fail(unreadable_metadata);
    return std::move(*zip);
}

Result<PackArchive> PackArchive::open(const Path& path) {
    auto file = files::open(path);
    if (!file) return fail(unreadable_metadata);
    // Taken from the open file, before it is moved into the input, so that the look describes the
    // very file that is read and not whatever the path names later.
    const auto look = files::look_of(*file);
    const auto input = Input::of(std::move(*file));
    if (!look || !input) return fail(unreadable_metadata);
    PackArchive pack = TRY(of(*input));
    pack.opened = look;
    return pack;
}

Result<PackArchive> PackArchive::of(const Input& input) {
    auto zip = TRY(open_pack_zip(input));
    if (zip.has_repeated_names()) return fail(unreadable_metadata);
    return PackArchive(std::move(zip));
}

// The declared sizes are held against the limits before the buffer is allocated from them. A
// packed source that cannot be had leaves content null, which is refused below.
Result<std::string> PackArchive::read(const archive::ZipEntry& entry, Limits limits) const {
    const auto unreadable = fail(unreadable_metadata);
    if (entry.is_encrypted() || entry.size > limits.bytes || entry.packed_size > limits.packed) return unreadable;
    std::unique_ptr<archive::Source> content;
    if (entry.method != zstandard) content = directory.read(entry);
    else if (auto packed = directory.read_packed(entry))
        content = archive::check_crc(archive::undo_zstandard(std::move(packed), largest_window), entry.crc);
    // The extra byte also reveals content longer than declared: it would make the count differ
    // from entry.size. It is dropped again after the comparison.
    std::string text(entry.size + 1, '\0');                   // beyond the last byte the checksum is compared
    if (!content || content->read(std::as_writable_bytes(std::span(text))) != entry.size) return unreadable;
    text.pop_back();
    return text;
}

}
