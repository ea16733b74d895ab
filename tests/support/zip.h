/*
 * Puts ZIP archives together in memory. make_zip() writes each member's header and data to one
 * string and collects its directory entry in another, which follows at the end with the closing
 * record. Numbers that a ZipMember leaves unset are worked out from its content, so a test sets
 * just those that should be wrong.
 */
#pragma once
#include "base/cursor.h"
#include "base/digest.h"
#include <cstdint>
#include <optional>
#include <string>
#include <vector>
#include <zlib.h>

// Makes ZIP archives as text. Every number can be made to lie.
struct ZipMember {
    std::string name, content;
    bool deflated = false;
    std::uint16_t flags = 0;
    // Changes only the number that is written; whether the data is packed depends on `deflated`
    // alone.
    std::optional<std::uint16_t> method;
    // The first three go into both headers of the member, `begin` into the directory only.
    std::optional<std::uint32_t> crc, size, packed_size, begin;
    std::uint32_t attributes = 0;                             // as on Unix: the mode in the upper half
    std::uint8_t system = 3;                                  // Unix
    std::string extra = {};                                   // fields of the directory
};

inline std::string deflated(std::string_view content) {
    // There is no loop around deflate(), so the room has to suffice for the whole result at once.
    std::string packed(compressBound(content.size()) + 64, '\0');
    z_stream stream{};
    // Negative window bits give bare deflate data, without zlib's header and checksum, as ZIP
    // wants it.
    deflateInit2(&stream, 6, Z_DEFLATED, -15, 8, Z_DEFAULT_STRATEGY);
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(content.data()));
    stream.avail_in = uInt(content.size());
    stream.next_out = reinterpret_cast<Bytef*>(packed.data());
    stream.avail_out = uInt(packed.size());
    deflate(&stream, Z_FINISH);
    packed.resize(stream.total_out);
    deflateEnd(&stream);
    return packed;
}

inline std::string make_zip(const std::vector<ZipMember>& members, std::string_view comment = {}) {
    std::string archive, directory;
    for (auto& member : members) {
        const std::string data = member.deflated ? deflated(member.content) : member.content;
        const std::size_t begin = archive.size();
        // The 24 bytes that a member's local header and its directory entry have in common, from
        // the version needed to the length of the name.
        auto common = [&](std::string& to) {
            append_number<std::uint16_t>(to, 20);
            append_number<std::uint16_t>(to, member.flags);
            append_number<std::uint16_t>(to, member.method.value_or(member.deflated ? 8 : 0));
            // Time and date in one, fixed at midnight of 1 January 1980, so that equal members
            // give equal bytes.
            append_number<std::uint32_t>(to, 0x00210000);
            append_number<std::uint32_t>(to, member.crc.value_or(crc32(bytes_of(member.content))));
            append_number<std::uint32_t>(to, member.packed_size.value_or(data.size()));
            append_number<std::uint32_t>(to, member.size.value_or(member.content.size()));
            append_number<std::uint16_t>(to, member.name.size());
        };
        archive += "PK\3\4";
        common(archive);
        append_number<std::uint16_t>(archive, 0);
        archive += member.name + data;
        directory += "PK\1\2";
        append_number<std::uint16_t>(directory, member.system << 8 | 20);
        common(directory);
        append_number<std::uint16_t>(directory, member.extra.size());
        // Length of the comment, disk number and internal attributes, two bytes each.
        directory.append(6, '\0');
        append_number<std::uint32_t>(directory, member.attributes);
        append_number<std::uint32_t>(directory, member.begin.value_or(begin));
        directory += member.name + member.extra;
    }
    const std::size_t begin = archive.size();
    archive += directory + "PK\5\6" + std::string(4, '\0');
    // Once for this disk and once for the whole archive; 16 bits hold up to 65,535 members.
    append_number<std::uint16_t>(archive, members.size());
    append_number<std::uint16_t>(archive, members.size());
    append_number<std::uint32_t>(archive, directory.size());
    append_number<std::uint32_t>(archive, begin);
    append_number<std::uint16_t>(archive, comment.size());
    return archive += comment;
}
