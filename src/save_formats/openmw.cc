/*
 * Walks the outer records to the one marked SAVE, then the smaller records inside it, and reports
 * the level if the save depends on Morrowind and has a character name of 1 to 256 bytes. Both
 * walks take a header, read the size at its byte 4 and take that many bytes; they differ in the
 * header's length, 16 bytes outside and 8 inside.
 */
#include "base/text.h"
#include "save_formats/bytes.h"
#include "save_formats/readers.h"

// OpenMW: records with a name and a size, one of which tells of the character.
namespace save_formats {
namespace {

Result<std::string_view> find_character(std::string_view save) {
    SaveCursor records(save);
    // The leading TES3 record counts as one of the eight, so SAVE may be the eighth at the latest.
    for (int i = 0; i < 8; ++i) {
        const auto header = TRY(records.take_bytes(16));
        const auto data = TRY(records.take_bytes(number_at<std::uint32_t>(header, 4)));
        if (header.starts_with("SAVE")) return data;
    }
    return fail("No supported OpenMW SAVE record found.");
}

bool is_morrowind(std::string_view content_file) {
    // For an empty or all-NUL name the search gives npos, and adding 1 wraps to 0, which leaves an
    // empty name that does not match.
    const auto end = content_file.find_last_not_of('\0') + 1;
    return same_ignoring_ascii_case(content_file.substr(0, end), "morrowind.esm");
}

}

Result<Readings> read_openmw(std::string_view save) {
    if (!save.starts_with("TES3")) return fail("Not an OpenMW ESM save.");
    SaveCursor character(TRY(find_character(save)));
    bool for_morrowind = false;
    std::uint64_t name_size = 0, level = 0;
    while (!character.at_end()) {
        const auto header = TRY(character.take_bytes(8));
        const auto data = TRY(character.take_bytes(number_at<std::uint32_t>(header, 4)));
        const auto name = header.substr(0, 4);
        if (name == "DEPE") for_morrowind = for_morrowind || is_morrowind(data);
        if (name == "PLNA") name_size = data.size();
        if (name == "PLLE" && data.size() == 4) level = number_at<std::uint32_t>(data, 0);
    }
    if (level == 0 || level > 1000) return fail("Invalid saved Morrowind level.");
    if (!for_morrowind || name_size == 0 || name_size > 256)
        return fail("This OpenMW save does not identify a Morrowind character.");
    return Readings{ProgressReading{{"level", level}}};
}

}
