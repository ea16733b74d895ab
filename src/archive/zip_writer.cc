#include "archive/zip_writer.h"
#include "base/cursor.h"
#include "base/digest.h"
#include <algorithm>

namespace archive {

std::string ZipWriter::head(bool in_directory) const {
    const bool large = sizes == Sizes::large;
    const bool ascii = std::ranges::all_of(member.name, [](unsigned char byte) { return byte < 128; });
    std::string numbers;                                      // too long for their fields
    if (large) {
        append_number<std::uint16_t>(numbers, 1);
        append_number<std::uint16_t>(numbers, in_directory ? 24 : 16);
        append_number<std::uint64_t>(numbers, member.size);
        append_number<std::uint64_t>(numbers, member.size);
        if (in_directory) append_number<std::uint64_t>(numbers, member.begin);
    }
    std::string head = in_directory ? "PK\1\2" : "PK\3\4";
    if (in_directory) append_number<std::uint16_t>(head, 45);                  // made by
    append_number<std::uint16_t>(head, large ? 45 : 20);                       // needed to read it
    append_number<std::uint16_t>(head, ascii ? 0 : 1 << 11);
    append_number<std::uint16_t>(head, 0);                                     // stored
    append_number<std::uint32_t>(head, 0x00210000);                            // 1980-01-01
    append_number<std::uint32_t>(head, member.crc);
    append_number<std::uint32_t>(head, large ? 0xffffffff : member.size);
    append_number<std::uint32_t>(head, large ? 0xffffffff : member.size);
    append_number<std::uint16_t>(head, member.name.size());
    append_number<std::uint16_t>(head, numbers.size());
    if (in_directory) {
        head.append(10, '\0');                                                 // comment, disk and attributes
        append_number<std::uint32_t>(head, large ? 0xffffffff : member.begin);
    }
    return head + member.name + numbers;
}

bool ZipWriter::append(std::string_view bytes) {
    good = good && output(position, bytes);
    position += bytes.size();
    return good;
}

bool ZipWriter::end_member() {
    if (count == 0) return good;
    directory += head(true);
    good = good && output(member.begin, head(false));
    return good;
}

bool ZipWriter::begin(std::string_view name) {
    end_member();
    ++count;
    member = {std::string(name), position};
    return append(head(false));
}

bool ZipWriter::write(std::string_view bytes) {
    member.size += bytes.size();
    member.crc = crc32(bytes_of(bytes), member.crc);
    return append(bytes);
}

bool ZipWriter::finish() {
    end_member();
    const std::uint64_t begin = position, size = directory.size();
    append(directory);
    std::string end;
    if (count >= 0xffff || begin >= 0xffffffff || size >= 0xffffffff) {
        end += "PK\6\6";
        append_number<std::uint64_t>(end, 44);
        append_number<std::uint32_t>(end, 45 << 16 | 45);
        append_number<std::uint64_t>(end, 0);
        for (auto number : {count, count, size, begin}) append_number<std::uint64_t>(end, number);
        end += "PK\6\7" + std::string(4, '\0');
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
