/*
 * Reads the names of the masters from the first record of a plugin: 16 bytes of head, then a
 * header of the size that the head states, at most 1 MiB. The header is walked as a row of tagged
 * records, and each "MAST" adds one name in file order.
 */
#include "mod_formats/tes3_plugin.h"
#include "base/cursor.h"
#include "base/text.h"
#include "files/guards.h"

namespace mod_formats {

Result<std::vector<std::string>> read_plugin_masters(const archive::Input& plugin) {
    constexpr std::uint64_t head_size = 16, largest_header = 1'048'576;
    constexpr std::size_t most_masters = 256;
    const auto head = plugin.text(0, head_size);
    if (!head) return fail("A content plugin is truncated.");
    if (!head->starts_with("TES3")) return fail("A content plugin is not a Morrowind TES3 plugin.");
    const auto size = Cursor(std::string_view(*head).substr(4)).number<std::uint32_t>();
    if (size > largest_header) return fail("A plugin header exceeds its budget.");
    const auto header = plugin.text(head_size, size);
    if (!header) return fail("A plugin header is truncated.");

    std::vector<std::string> masters;
    for (Cursor records(*header); !records.rest().empty();) {
        const auto tag = records.take(4);
        const auto length = records.number<std::uint32_t>();
        if (!records) return fail("A plugin record is truncated.");
        // Taken before the tag is looked at, because records of other kinds must be stepped over
        // too.
        std::string_view data = records.take(length);
        if (!records) return fail("Invalid plugin record length.");
        if (tag != "MAST") continue;
        if (!is_valid_utf8(data)) return fail("A plugin master name is unsupported.");
        // Names may end in zero bytes: a record of 14 bytes with "Morrowind.esm" and one zero
        // leaves 13 characters.
        data = data.substr(0, data.find_last_not_of('\0') + 1);
        TRY(files::check_archive_name(data));
        if (data.contains('/') || masters.size() == most_masters) return fail("A plugin master is invalid.");
        masters.emplace_back(data);
    }
    return masters;
}

}
