/*
 * Recognises the archive by its marks, turns its directory into a map from lower-case names to
 * slices of the save, and reads progress from fixed places in two of those files. The order
 * matters: the later steps use offsets that hold only once read_mm7 has compared the sizes of
 * those files. The slices point into the caller's bytes, so the save has to outlive the map.
 */
#include "base/text.h"
#include "save_formats/bytes.h"
#include "save_formats/readers.h"
#include <algorithm>

// Might and Magic VII: an archive of named files.
namespace save_formats {
namespace {

using Files = std::map<std::string, std::string_view, std::less<>>;

Result<> check_identity(std::string_view save) {
    const Error wrong("Expected a Might and Magic VII LOD save.");
    // The length 4 is given because the mark ends in a NUL, which a view made from the plain
    // literal would drop.
    if (TRY(slice_at(save, 0, 4)) != std::string_view("LOD\0", 4)) return std::unexpected(wrong);
    if (TRY(read_fixed_identity(TRY(slice_at(save, 4, 80)))) != "MMVII") return std::unexpected(wrong);
    if (number_at<std::uint32_t>(TRY(slice_at(save, 172, 4)), 0) != 1) return std::unexpected(wrong);
    return {};
}

Result<Files> read_directory(std::string_view save) {
    const auto header = TRY(slice_at(save, 0, 286));
    const auto place = number_at<std::uint32_t>(header, 272), size = number_at<std::uint32_t>(header, 276);
    // Three entries make a table of 96 bytes, with entries at 0, 32 and 64.
    const std::size_t table = 32 * number_at<std::uint16_t>(header, 284);
    if (place < 288 || table == 0 || table > 32 * 4096 || table > size) return fail("Invalid MM7 save directory.");

    const auto region = TRY(slice_at(save, place, size));
    Files files;
    for (std::size_t at = 0; at < table; at += 32) {
        const auto entry = region.substr(at, 32);
        const auto name = ascii_lower(TRY(read_fixed_identity(entry.substr(0, 16))));
        if (name.empty() || number_at<std::uint16_t>(entry, 28) != 0) return fail("Invalid MM7 save entry.");
        const auto data = number_at<std::uint32_t>(entry, 16);
        // Places count from the start of the region, not of the save. After a table of 96 bytes
        // the first place allowed is 96.
        if (data < table) return fail("MM7 save data overlaps its directory.");
        // A repeated name keeps its first entry, though the bounds of the later ones are still
        // checked.
        files.try_emplace(name, TRY(slice_at(region, data, number_at<std::uint32_t>(entry, 20))));
    }
    return files;
}

Result<> check_location(std::string_view header) {
    const auto location = ascii_lower(TRY(read_fixed_identity(header.substr(20, 20))));
    if (!location.ends_with(".odm") && !location.ends_with(".blv")) return fail("MM7 save location is invalid.");
    return {};
}

Result<std::uint64_t> lowest_level(std::string_view party) {
    // Starts at the highest level accepted, so levels 12, 9, 15 and 11 give 9. The last member
    // begins at 2676 + 3 * 6972 = 23592, well inside the 90680 bytes that read_mm7 asks for first.
    std::uint64_t lowest = 1000;
    for (int i = 0; i < 4; ++i) {
        const auto member = party.substr(2676 + i * 6972);
        const auto level = number_at<std::uint16_t>(member, 50);
        if (member[0] == 0 || std::uint8_t(member[17]) > 35 || level == 0 || level > 1000)
            return fail("Invalid MM7 party member.");
        lowest = std::min<std::uint64_t>(lowest, level);
    }
    return lowest;
}

}

Result<Readings> read_mm7(std::string_view save) {
    TRY(check_identity(save));
    const auto files = TRY(read_directory(save));
    const auto header = files.find("header.bin"), party = files.find("party.bin");
    if (header == files.end()) return fail("MM7 save header is missing.");
    if (party == files.end()) return fail("MM7 party data is missing.");
    if (header->second.size() != 100 || party->second.size() != 90'680 || !files.contains("clock.bin"))
        return fail("Unsupported MM7 save structures.");

    TRY(check_location(header->second));
    const auto level = TRY(lowest_level(party->second));
    const auto taverns = party->second.substr(1957, 13);      // whether a game of cards was won there
    // The explicit length keeps the leading NUL in the set. Once other bytes are refused, counting
    // the ones below accounts for all 13 places.
    if (taverns.find_first_not_of(std::string_view("\0\1", 2)) != taverns.npos)
        return fail("Invalid MM7 Arcomage results.");
    return Readings{ProgressReading{{"partyLevel", level},
                                    {"gold", number_at<std::uint32_t>(party->second, 1844)},
                                    {"arcomageTaverns", std::ranges::count(taverns, 1)}}};
}

}
