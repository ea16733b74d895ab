/*
 * Reads zip archives: finds the end record, takes the directory's place from it or from the large
 * record that stands in for it, and turns each directory record into an entry. Opening also works
 * out where each entry's room in the input begins and ends, and reading stays within that room.
 * Names are looked up through a sorted index over their raw bytes. Contents come as sources
 * wrapped in a checksum test; a bad archive or entry shows as an empty answer, without a reason.
 */
#include "archive/zip.h"
#include "base/cursor.h"
#include "base/digest.h"
#include "base/text.h"
#include <algorithm>
#include <numeric>

namespace archive {
namespace {

constexpr std::uint32_t local_header = 0x04034b50, directory_entry = 0x02014b50, end_record = 0x06054b50;
constexpr std::uint32_t large_end_record = 0x06064b50, large_end_locator = 0x07064b50;
constexpr std::uint64_t largest_directory = 64 * 1'048'576;

constexpr char16_t code_page_437[] =                          // from 128 on
    u"ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜ¢£¥₧ƒáíóúñÑªº¿⌐¬½¼¡«»"
    u"░▒▓│┤╡╢╖╕╣║╗╝╜╛┐└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀"
    u"αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00a0";
// 128 characters and the closing null, so each byte from 128 to 255 has a place.
static_assert(std::size(code_page_437) == 129);

struct Directory { std::uint64_t offset, size, entries, end; };

// What large archives say in place of the plain record, or the plain record's own words.
std::optional<Directory> find_directory(const Input& input) {
    auto end = ZipEnd::find(input);
    if (!end || end->entries_here != end->entries) return std::nullopt;
    std::optional<Directory> plain;
    if (end->disk == 0 && end->directory_disk == 0)
        plain = {end->directory_offset, end->directory_size, end->entries, end->position};
    auto locator = input.text(end->position - std::min<std::uint64_t>(20, end->position), 20);
    if (!locator) return plain;
    Cursor words(*locator);
    if (words.number<std::uint32_t>() != large_end_locator) return plain;

    // With a locator there is no way back to the plain record: a large one that is missing or
    // disagrees makes the archive unreadable.
    const auto disk = words.number<std::uint32_t>();
    const auto position = words.number<std::uint64_t>();
    auto record = input.text(position, 56);
    if (disk != 0 || !record) return std::nullopt;
    Cursor large(*record);
    if (large.number<std::uint32_t>() != large_end_record) return std::nullopt;
    large.take(12);                                           // its length, and the versions
    // Two 32-bit numbers read as one, which is 0 only if both are.
    if (large.number<std::uint64_t>() != 0) return std::nullopt;                // the disks
    const auto entries_here = large.number<std::uint64_t>(), entries = large.number<std::uint64_t>();
    const auto size = large.number<std::uint64_t>(), offset = large.number<std::uint64_t>();
    // A plain field of all ones leaves the word to the large record; another value has to match. A
    // 16-bit 0xffff goes with any count, 12 only with 12.
    auto agrees = [](auto word, std::uint64_t full) { return word == decltype(word)(-1) || word == full; };
    if (entries_here != entries || !agrees(end->disk, 0) || !agrees(end->directory_disk, 0) ||
        !agrees(end->entries, entries) || !agrees(end->directory_size, size) ||
        !agrees(end->directory_offset, offset))
        return std::nullopt;
    return Directory{offset, size, entries, position};
}

// What does not fit the entry's own fields: numbers, which are all ones there, the name in UTF-8 with the checksum of
// the one that it stands for, and the file's time.
bool read_extra_fields(std::string_view extra, ZipEntry& entry) {
    constexpr std::uint16_t large_numbers = 1, unicode_name = 0x7075, times = 0x5455;
    for (Cursor fields(extra); !fields.rest().empty();) {
        const auto kind = fields.number<std::uint16_t>();
        // The inner cursor ends with the field, so reading too much of it cannot reach into the
        // next.
        Cursor field(fields.take(fields.number<std::uint16_t>()));
        if (!fields) return true;                             // padding, as some tools leave it
        // The tests read the version, the checksum and the name in that order. A tool that renames
        // the entry without knowing this field leaves a checksum that no longer matches, and the
        // old name is passed over.
        if (kind == unicode_name && field.number<std::uint8_t>() == 1 &&
            field.number<std::uint32_t>() == crc32(bytes_of(entry.raw_name)) && is_valid_utf8(field.rest()))
            entry.unicode_name = field.rest();
        if (kind == times && field.number<std::uint8_t>() & 1) {
            const auto modified = std::int32_t(field.number<std::uint32_t>());
            if (field) entry.modified = modified;
        }
        if (kind != large_numbers) continue;
        // Only the numbers that are all ones are stored here, in this order. If `size` and `begin`
        // are but `packed_size` is not, the first 8 bytes are `size` and the next 8 `begin`.
        for (auto* number : {&entry.size, &entry.packed_size, &entry.begin})
            if (*number == 0xffffffff) *number = field.number<std::uint64_t>();
        if (!field) return false;
    }
    return true;
}

std::optional<ZipEntry> read_entry(Cursor& directory) {
    ZipEntry entry;
    if (directory.number<std::uint32_t>() != directory_entry) return std::nullopt;
    directory.take(1);
    entry.system = directory.number<std::uint8_t>();
    directory.take(2);
    entry.flags = directory.number<std::uint16_t>();
    entry.method = directory.number<std::uint16_t>();
    directory.take(4);                                        // when it was changed
    entry.crc = directory.number<std::uint32_t>();
    entry.packed_size = directory.number<std::uint32_t>();
    entry.size = directory.number<std::uint32_t>();
    const auto name = directory.number<std::uint16_t>(), extra = directory.number<std::uint16_t>();
    const auto comment = directory.number<std::uint16_t>(), disk = directory.number<std::uint16_t>();
    directory.take(2);
    entry.attributes = directory.number<std::uint32_t>();
    entry.begin = directory.number<std::uint32_t>();
    // The name and the numbers must be set before the extra fields are read, which compare and
    // replace them.
    entry.raw_name = directory.take(name);
    const bool good = read_extra_fields(directory.take(extra), entry);
    directory.take(comment);
    // One test at the end covers the reads above, as the cursor remembers running out.
    if (!good || !directory || (disk != 0 && disk != 0xffff)) return std::nullopt;
    return entry;
}

}

std::string ZipEntry::name() const {
    if (!unicode_name.empty()) return unicode_name;
    if (is_valid_utf8(raw_name)) return raw_name;
    std::u16string text;
    // The byte is unsigned because a plain `char` may be negative. Byte 129 gets the character at
    // index 1.
    for (unsigned char byte : raw_name) text += byte < 128 ? char16_t(byte) : code_page_437[byte - 128];
    return from_utf16(text);
}

bool ZipEntry::is_folder() const {
    // The folder bit counts only for system 0 and without content; a closing slash counts whatever
    // the system and size.
    const bool is_marked = system == 0 && attributes & 0x10 && size == 0;
    return is_marked || raw_name.ends_with('/') || raw_name.ends_with('\\');
}

std::optional<std::uint32_t> ZipEntry::unix_mode() const {
    if (attributes == 0) return std::nullopt;
    if (system == 0) return attributes & 0x10 ? 0040775 : 0100664;
    return attributes >> 16;
}

std::optional<ZipEnd> ZipEnd::find(const Input& input) {
    constexpr std::uint64_t length = 22, longest_comment = 65'535;
    const std::uint64_t begin = input.size() - std::min(input.size(), length + longest_comment);
    auto tail = input.text(begin, input.size() - begin);
    if (!tail || tail->size() < length) return std::nullopt;
    // Goes back from the last place where the record fits; with a tail of 22 bytes that is just 0.
    for (std::size_t at = tail->size() - length + 1; at-- > 0;) {
        Cursor record(std::string_view(*tail).substr(at));
        if (record.number<std::uint32_t>() != end_record) continue;
        ZipEnd end{.position = begin + at};
        for (auto* number : {&end.disk, &end.directory_disk, &end.entries_here, &end.entries})
            *number = record.number<std::uint16_t>();
        end.directory_size = record.number<std::uint32_t>();
        end.directory_offset = record.number<std::uint32_t>();
        // The comment has to reach exactly to the end of the input, which tells the record from
        // the same four bytes inside a comment.
        if (record.number<std::uint16_t>() == record.rest().size()) return end;
    }
    return std::nullopt;
}

bool ZipEnd::is_within(std::uint64_t most_entries, std::uint64_t largest_directory) const {
    // The sum is made in 64 bits, as two 32-bit numbers could wrap.
    return disk == 0 && directory_disk == 0 && entries_here == entries && entries <= most_entries &&
           directory_size <= largest_directory && std::uint64_t(directory_offset) + directory_size <= position;
}

std::optional<Zip> Zip::open(const Input& input) {
    auto found = find_directory(input);
    if (!found || found->size > std::min(found->end, largest_directory)) return std::nullopt;
    // The directory ends where the end record begins. The offsets may leave out something before the archive.
    const std::uint64_t begin = found->end - found->size;
    if (found->offset > begin) return std::nullopt;
    auto text = input.text(begin, found->size);
    if (!text) return std::nullopt;
    Zip zip(input);
    Cursor directory(*text);
    while (!directory.rest().empty()) {
        auto entry = read_entry(directory);
        if (!entry || entry->begin > found->offset) return std::nullopt;
        // With `end` 1000 and `size` 200 the directory begins at 800. If the archive claims 700,
        // 100 bytes stand before it, and an entry said to begin at 50 begins at 150.
        entry->begin += begin - found->offset;
        zip.list.push_back(std::move(*entry));
    }
    if (zip.list.size() != found->entries) return std::nullopt;
    zip.find_ends(begin);
    zip.by_name.resize(zip.list.size());
    std::iota(zip.by_name.begin(), zip.by_name.end(), 0);
    // Equal names keep the order of the directory, so `find` gives the first one listed.
    std::ranges::stable_sort(zip.by_name, {}, [&](auto i) -> std::string_view { return zip.list[i].raw_name; });
    return zip;
}

// An entry has the room up to the next one, so that no two can share their data.
void Zip::find_ends(std::uint64_t directory) {
    std::vector<ZipEntry*> by_place;
    for (auto& entry : list) by_place.push_back(&entry);
    std::ranges::sort(by_place, std::greater(), &ZipEntry::begin);
    // Goes from the last entry to the first. With starts 0 and 100 and the directory at 250, the
    // ends are 100 and 250. Of two entries with the same start, one gets no room, and
    // `read_packed` refuses it.
    for (auto* entry : by_place) entry->end = std::exchange(directory, entry->begin);
}

const ZipEntry* Zip::find(std::string_view raw_name) const {
    auto name_of = [&](auto i) -> std::string_view { return list[i].raw_name; };
    auto found = std::ranges::lower_bound(by_name, raw_name, {}, name_of);
    return found != by_name.end() && name_of(*found) == raw_name ? &list[*found] : nullptr;
}

bool Zip::has_repeated_names() const {
    auto name_of = [&](auto i) -> std::string_view { return list[i].raw_name; };
    return std::ranges::adjacent_find(by_name, {}, name_of) != by_name.end();
}

std::unique_ptr<Source> Zip::read_packed(const ZipEntry& entry) const {
    constexpr std::uint64_t length = 30;
    auto header = input.text(entry.begin, length);
    if (!header) return nullptr;
    Cursor words(*header);
    if (words.number<std::uint32_t>() != local_header) return nullptr;
    words.take(22);
    // These lengths come from the local header, whose extra fields may differ from the
    // directory's; the packed size comes from the directory.
    const std::uint64_t name = words.number<std::uint16_t>(), extra = words.number<std::uint16_t>();
    const std::uint64_t data = entry.begin + length + name + extra;
    if (data > entry.end || entry.packed_size > entry.end - data) return nullptr;
    return std::make_unique<Stretch>(input, data, entry.packed_size);
}

std::unique_ptr<Source> Zip::read(const ZipEntry& entry) const {
    auto data = entry.is_readable() ? read_packed(entry) : nullptr;
    if (!data) return nullptr;
    // Whatever is not stored is inflated, so `is_readable` has to rule out other methods. The
    // length is not compared with `entry.size` here; `read_stored` does that itself.
    return check_crc(entry.method == 0 ? std::move(data) : inflate(std::move(data)), entry.crc);
}

std::optional<std::string> Zip::read_stored(std::string_view name, std::uint64_t most) const {
    const ZipEntry* entry = find(name);
    if (!entry || name.ends_with('/') || name.ends_with('\\')) return std::nullopt;
    // The announced size is tested before any content is read, and the real one once it is there.
    if (entry->is_link() || entry->is_encrypted() || entry->method != 0 || entry->size > most) return std::nullopt;
    const auto source = read(*entry);
    auto content = source ? read_rest(*source, most) : std::nullopt;
    return content && content->size() == entry->size ? content : std::nullopt;
}

}
