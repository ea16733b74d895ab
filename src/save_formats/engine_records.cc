/*
 * Reads achievement records that engines write as plain binary files. Where the layout is fixed,
 * length and any signature are tested first, because the loops then read at set offsets; the
 * OpenRCT2 list varies in length and is walked with a checked cursor instead. A value out of its
 * range fails the whole read rather than being skipped.
 */
#include "save_formats/bytes.h"
#include "save_formats/readers.h"
#include <algorithm>
#include <fmt/format.h>
#include <ranges>

// Small files in which engines themselves keep what was achieved.
namespace save_formats {
namespace {

// The first numbers of a file, as "native0", "native1" and so on.
Result<ProgressReading> read_natives(std::string_view save, int count, std::uint32_t most, const char* problem) {
    ProgressReading reading;
    // The caller must have made sure that the save holds four bytes for each of the count numbers.
    Cursor values(save);
    for (int i = 0; i < count; ++i) {
        const auto value = values.number<std::uint32_t>();
        if (value > most) return fail(problem);
        reading[fmt::format("native{}", i)] = value;
    }
    return reading;
}

Result<ProgressReading> read_pilot(std::string_view record) {
    ProgressReading reading{{"completed", 0}};
    for (int mission = 1; mission <= 14; ++mission) {
        // Missions count from 1, so their bytes are 41 to 54 of the record. Unsigned, a byte such
        // as 0xFF is 255 and fails the test below instead of passing as -1.
        const std::uint8_t difficulty = record[40 + mission];
        if (difficulty > 3) return fail("Invalid saved mission difficulty.");
        reading[fmt::format("mission{}", mission)] = difficulty;
        // Any difficulty but 0 counts as completed: 0, 2 and 3 add two.
        reading["completed"] += difficulty != 0;
    }
    return reading;
}

}

Result<Readings> read_rsdk_achievements(std::string_view save) {
    if (save.size() != 768) return fail("Expected the engine's 768-byte UData.bin achievement record.");
    auto reading = TRY(read_natives(save, 64, 100, "Unsupported native achievement value."));
    // Only the full 100 counts, so 99 does not. The count is taken before nativeCount joins the
    // map and thus covers just the 64 values read.
    const auto complete = std::ranges::count(reading | std::views::values, 100);
    reading["nativeCount"] = complete;
    return Readings{reading};
}

Result<Readings> read_mania_achievements(std::string_view save) {
    if (save.size() != 1024) return fail("Expected the engine's 1024-byte Achievements.bin file.");
    // The 256 numbers of four bytes fill the 1024 bytes exactly.
    return Readings{TRY(read_natives(save, 256, 1, "Unsupported Sonic Mania achievement value."))};
}

Result<Readings> read_cave_story(std::string_view save) {
    // The length comes first, which also keeps the fixed offsets used below inside the save.
    const bool sound = save.size() >= 1540 && save.size() <= 1600 &&
                       (save.starts_with("Do041115") || save.starts_with("Do041220")) && save.substr(536, 4) == "FLAG";
    if (!sound) return fail("Unsupported Cave Story profile signature or length.");
    const auto life = number_at<std::uint16_t>(save, 28);
    if (life < 3 || life > 999) return fail("Invalid Cave Story maximum life.");

    ProgressReading reading{{"maxLife", life}};
    // Eight places of 20 bytes, from 56 up to 216, each with the code first and the level four
    // bytes on.
    for (std::size_t weapon = 56; weapon < 56 + 8 * 20; weapon += 20) {
        const auto code = number_at<std::uint32_t>(save, weapon), level = number_at<std::uint32_t>(save, weapon + 4);
        if (code > 13 || level > 3) return fail("Unsupported Cave Story weapon data.");
        // Code 0 marks an empty place, which leaves no entry. Its level must still be in range.
        if (code != 0) reading[fmt::format("weapon{}", code)] = 1;
    }
    return Readings{reading};
}

Result<Readings> read_dark_forces_pilots(std::string_view save) {
    constexpr std::size_t header = 5, size = 1067, pilots = 14;
    if (save.size() != header + pilots * size || !save.starts_with("PCF\x12\x0E"))
        return fail("Unsupported Dark Forces pilot-file header or length.");
    Readings readings;
    // A record whose first byte is zero is skipped unread, so its difficulties are not tested.
    // With no used record the result is an empty list, not a failure.
    for (std::size_t at = header; at < save.size(); at += size)
        if (save[at] != 0) readings.push_back(TRY(read_pilot(save.substr(at, size))));
    return readings;
}

Result<Readings> read_openrct2_scores(std::string_view save) {
    SaveCursor cursor(save);
    const auto version = TRY(cursor.read_le_unsigned<std::uint32_t>());
    if (version != 1 && version != 2) return fail("Unsupported OpenRCT2 high-score version.");
    const auto count = TRY(cursor.read_le_unsigned<std::uint32_t>());
    // Tested before the loop, so that the number in the file cannot ask for more rounds than this.
    if (count > 10'000) return fail("Too many scenario records.");
    for (std::uint32_t i = 0; i < count; ++i) {
        if (TRY(cursor.read_terminated_text(512)).empty()) return fail("Scenario identity is missing.");
        TRY(cursor.read_terminated_text(512));                // who holds the record
        // After its two texts, a record has 12 more bytes in version 1 and 16 in version 2. A
        // wrong width would shift all the records behind it.
        TRY(cursor.take_bytes(version == 1 ? 4 : 8));         // its value
        TRY(cursor.take_bytes(8));                            // its date
    }
    if (!cursor.at_end()) return fail("Unexpected trailing OpenRCT2 save data.");
    // Only the count is returned. The records are walked to prove that as many are there and that
    // nothing follows them.
    return Readings{ProgressReading{{"scenarios", count}}};
}

}
