/*
 * Content goes into the archive before the headers that describe it. Adding a member reserves room
 * for its local header and its bytes, the bytes may then arrive in any order, and `finish` fills
 * the gaps with headers once the checksums are known. The directory and the end records follow the
 * last member. Name, size and time of a member must stay as they were when it was added, since
 * they decide how long its header is.
 */
#include "archive/zip_writer.h"
#include "base/cursor.h"
#include "base/digest.h"
#include <algorithm>

namespace archive {

// Builds the local header or the directory's record of a member. The length depends on name, time
// and `sizes` but not on the checksum: a plain member "a.txt" without a time has 30 + 5 = 35 bytes
// in its local header.
std::string ZipWriter::head(const Member& member, bool in_directory) const {
    const bool large = sizes == Sizes::large;
    const bool ascii = std::ranges::all_of(member.name, [](unsigned char byte) { return byte < 128; });
    std::string extra;
    if (large) {                                              // numbers that are too long for their fields
        append_number<std::uint16_t>(extra, 1);
        // Two 8-byte numbers make 16 and three make 24; only the directory also tells where the
        // member begins.
        append_number<std::uint16_t>(extra, in_directory ? 24 : 16);
        append_number<std::uint64_t>(extra, member.size);
        append_number<std::uint64_t>(extra, member.size);
        if (in_directory) append_number<std::uint64_t>(extra, member.begin);
    }
    if (member.modified) {
        extra += "UT";
        append_number<std::uint16_t>(extra, 5);
        extra += '\1';                                        // this time only
        append_number<std::uint32_t>(extra, *member.modified);
    }
    std::string head = in_directory ? "PK\1\2" : "PK\3\4";
    if (in_directory) append_number<std::uint16_t>(head, 45);                  // made by
    append_number<std::uint16_t>(head, large ? 45 : 20);                       // needed to read it
    // Bit 11 marks the name as UTF-8; a name in plain ASCII reads the same without it.
    append_number<std::uint16_t>(head, ascii ? 0 : 1 << 11);
    append_number<std::uint16_t>(head, 0);                                     // stored
    append_number<std::uint32_t>(head, 0x00210000);                            // 1980-01-01
    append_number<std::uint32_t>(head, member.crc);
    // All ones send the reader to the long numbers in the extra field. Packed and unpacked size
    // are equal, as nothing is compressed.
    append_number<std::uint32_t>(head, large ? 0xffffffff : member.size);
    append_number<std::uint32_t>(head, large ? 0xffffffff : member.size);
    append_number<std::uint16_t>(head, member.name.size());
    append_number<std::uint16_t>(head, extra.size());
    if (in_directory) {
        head.append(10, '\0');                                                 // comment, disk and attributes
        append_number<std::uint32_t>(head, large ? 0xffffffff : member.begin);
    }
    return head + member.name + extra;
}

ZipWriter::Member& ZipWriter::add(std::string name, std::uint64_t size, std::optional<std::int64_t> modified) {
    if (modified && (*modified < 0 || *modified > 0x7fffffff)) modified.reset();                // has no room
    // A deque keeps references to earlier members valid when another is added at its end.
    Member& member = members.emplace_back(Member{std::move(name), size, modified, position});
    // The checksum is still 0 here, which does not change the length. If "a.txt" is the first
    // member, plain, without a time and with 10 bytes, its data begins at 35 and the next member
    // at 45.
    member.data = position + head(member, false).size();
    position = member.data + size;
    return member;
}

// `offset` counts from the start of the member's content. Threads that fill at the same time call
// `output` at the same time, so it must bear that.
bool ZipWriter::fill(const Member& member, std::uint64_t offset, std::span<const std::byte> piece) const {
    return output(member.data + offset, text_of(piece));
}

bool ZipWriter::add(std::string name, std::string_view content) {
    Member& member = add(std::move(name), content.size());
    member.crc = crc32(bytes_of(content));
    return output(member.data, content);
}

bool ZipWriter::append(std::string_view bytes) {
    const bool is_written = output(position, bytes);
    position += bytes.size();
    return is_written;
}

bool ZipWriter::finish() {
    std::string directory;
    for (const Member& member : members) {
        if (!output(member.begin, head(member, false))) return false;
        directory += head(member, true);
    }
    // Taken before `append` moves the position past the directory.
    const std::uint64_t begin = position, size = directory.size(), count = members.size();
    if (!append(directory)) return false;
    std::string end;
    // A number equal to all ones would read as the mark for a long one, so the ZIP64 records are
    // needed from that value on.
    if (count >= 0xffff || begin >= 0xffffffff || size >= 0xffffffff) {
        end += "PK\6\6";
        // The bytes that follow in this record: 4 for two versions, 8 for two disk numbers and 32
        // for four long numbers.
        append_number<std::uint64_t>(end, 44);
        append_number<std::uint32_t>(end, 45 << 16 | 45);
        append_number<std::uint64_t>(end, 0);
        for (auto number : {count, count, size, begin}) append_number<std::uint64_t>(end, number);
        end += "PK\6\7" + std::string(4, '\0');
        // The directory has been appended, so this is where `end` itself will begin, with the
        // ZIP64 record that the locator must point to.
        append_number<std::uint64_t>(end, position);
        append_number<std::uint32_t>(end, 1);
    }
    end += "PK\5\6" + std::string(4, '\0');
    for (int i = 0; i < 2; ++i) append_number<std::uint16_t>(end, std::min<std::uint64_t>(count, 0xffff));
    append_number<std::uint32_t>(end, std::min<std::uint64_t>(size, 0xffffffff));
    append_number<std::uint32_t>(end, std::min<std::uint64_t>(begin, 0xffffffff));
    append_number<std::uint16_t>(end, 0);
    return append(end);
}

}
