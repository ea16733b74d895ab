/*
 * Writes Windows shortcuts byte by byte and reads the arguments out of them. A link is a header of
 * fixed size, whose flags tell which parts follow; these come in a fixed order without an index,
 * so both directions have to go through them in that order. The writer stores a target, a folder
 * and arguments. The reader also accepts parts that the writer never makes, and skips them by
 * their stored lengths.
 */
#include "platform/shell_link.h"
#include "base/cursor.h"
#include "base/text.h"

namespace platform {
namespace {

// The length is given because the bytes contain zeros: taken as a plain C string it would end
// after the third.
constexpr std::string_view identifier("\x01\x14\x02\0\0\0\0\0\xc0\0\0\0\0\0\0\x46", 16);
constexpr std::uint32_t header_size = 76;

enum Part : std::uint32_t {
    has_item_list = 0x1, has_target = 0x2, has_name = 0x4, has_relative_path = 0x8, has_folder = 0x10,
    has_arguments = 0x20, is_utf16 = 0x80
};

std::string utf16(std::string_view text) {                    // little-endian
    std::string bytes;
    for (char16_t unit : files::Path(valid_utf8(text)).u16string()) append_number<std::uint16_t>(bytes, unit);
    return bytes;
}

void append_text(std::string& link, std::string_view text) {
    const std::string bytes = utf16(text);
    // Counts units of 16 bits, not bytes, and no zero follows the text: "abc" is a 3 and then six
    // bytes.
    append_number<std::uint16_t>(link, bytes.size() / 2);
    link += bytes;
}

// The target as a file on a fixed disk without a name, once in the old and once in the new way of writing.
std::string target_part(const std::string& path) {
    constexpr std::uint32_t own_size = 36, disk_size = 17, path_at = own_size + disk_size;
    // Places count from the start of this part. For the path /a the rest is at 53 + 2 + 1 = 56,
    // the wide path at 57, the wide rest at 57 + 4 + 2 = 63, and the whole has 65 bytes. Both
    // rests are empty, just their closing zeros.
    const std::uint32_t rest_at = path_at + path.size() + 1, wide_path_at = rest_at + 1;
    const std::string wide_path = utf16(path);
    const std::uint32_t wide_rest_at = wide_path_at + wide_path.size() + 2;
    std::string part;
    for (std::uint32_t number : {wide_rest_at + 2, own_size, 1u, own_size, path_at, 0u, rest_at, wide_path_at,
                                 wide_rest_at, disk_size, 3u, 0u, disk_size - 1})
        append_number<std::uint32_t>(part, number);
    part.append(1, '\0').append(path).append(2, '\0').append(wide_path).append(4, '\0');
    return part;
}

}

std::string write_shell_link(const ShellLink& shortcut) {
    std::string link;
    append_number<std::uint32_t>(link, header_size);
    link += identifier;
    append_number<std::uint32_t>(link, has_target | has_folder | has_arguments | is_utf16);
    link.append(36, '\0');                                    // what is known of the target: nothing
    append_number<std::uint32_t>(link, 1);                    // an ordinary window
    // 64 bytes are written by now, so 12 zeros fill the header.
    link.append(header_size - link.size(), '\0');
    link += target_part(shortcut.target);
    append_text(link, shortcut.folder.native());
    append_text(link, shortcut.arguments);
    link.append(4, '\0');                                     // nothing more
    return link;
}

std::optional<std::string> shell_link_arguments(std::string_view bytes) {
    Cursor link(bytes);
    if (link.number<std::uint32_t>() != header_size || link.take(identifier.size()) != identifier) return std::nullopt;
    const auto parts = link.number<std::uint32_t>();
    // Size, identifier and flags, 4 + 16 + 4 bytes, are read already.
    link.take(header_size - 24);
    if (parts & has_item_list) link.take(link.number<std::uint16_t>());
    // This size includes its own four bytes, unlike that of the item list. One below 4 is raised
    // to 4, as the subtraction would otherwise wrap round to a huge number.
    if (parts & has_target) link.take(std::max(link.number<std::uint32_t>(), 4u) - 4);
    for (auto part : {has_name, has_relative_path, has_folder, has_arguments}) {
        if (!(parts & part)) continue;
        const auto length = link.number<std::uint16_t>();
        Cursor units(link.take(length * (parts & is_utf16 ? 2 : 1)));
        // Earlier texts are read only to get past them. Arguments that the link is too short for
        // are not returned in part.
        if (part != has_arguments || !link) continue;
        if (!(parts & is_utf16)) return valid_utf8(units.rest());
        std::u16string text(length, u'\0');
        for (auto& unit : text) unit = units.number<std::uint16_t>();
        return from_utf16(text);
    }
    return std::nullopt;
}

}
