/*
 * Turns parsed JSON saves into readings. Each public reader first tests a marker text or version
 * to know its format, then takes numbers through require_unsigned_field, so that a missing or
 * out-of-range value fails the read. Some fields are only tested and never returned. read_2ship
 * can give two readings, one for each section it finds, and the others give one.
 */
#include "save_formats/fields.h"
#include "save_formats/readers.h"
#include <algorithm>
#include <bit>

namespace save_formats {
namespace {

constexpr std::uint64_t any_32_bits = 0xFFFF'FFFF;

// The name in the slots of a game that was begun.
bool is_begun(const json::View& new_file) {
    std::vector<std::uint64_t> letters;
    new_file.each([&](std::string_view, const json::Value& item) {
        // The name is stored as numbers: 90, 69, 76, 68, 65, 51. At most seven are kept, as a
        // seventh is enough to make the comparison with six letters fail, however long the list
        // is. Items that are no whole numbers are passed over.
        if (auto letter = item.whole(); letter && letters.size() < 7) letters.push_back(*letter);
    });
    return std::ranges::equal(letters, std::string_view("ZELDA3"));
}

Result<ProgressReading> read_2ship_section(const json::View& section) {
    // Proves that the list exists, so the next line may dereference it.
    if (!section.find<json::Array>("/playerData/newf")) return fail("Missing Majora's Mask save identity.");
    if (!is_begun(*section.at("/playerData/newf"))) return fail("This Majora's Mask slot is not initialized.");
    const auto items = TRY(require_unsigned_field(section, "/inventory/questItems", 0, any_32_bits));
    const auto health = TRY(require_unsigned_field(section, "/playerData/healthCapacity", 16, 320));
    return ProgressReading{{"questItems", items}, {"healthCapacity", health}};
}

}

Result<Readings> read_paperboat(const json::View& save) {
    if (save.find<std::string>("/magicString") != "Mario Story 006") return fail("Not a PaperBoat / Paper Mario save.");
    // The slot and the version are only tested for their range; their values are dropped.
    TRY(require_unsigned_field(save, "/saveSlot", 0, 3));
    TRY(require_unsigned_field(save, "/majorVersion", 0, 1));
    const auto level = TRY(require_unsigned_field(save, "/player/level", 1, 27));
    const auto spirits = TRY(require_unsigned_field(save, "/summary/spiritsRescued", 0, 7));
    return Readings{ProgressReading{{"level", level}, {"spirits", spirits}}};
}

Result<Readings> read_ghostship(const json::View& save) {
    TRY(require_unsigned_field(save, "/version", 1, 2));
    // A missing field does not equal true, so a save without these marks is read on.
    if (save.find<bool>("/shipSaveData/features/rando") == true ||
        save.find<bool>("/shipSaveData/achievementSaveData/cheated") == true)
        return fail("Randomizer and game-marked cheated Ghostship saves are not supported by these "
                    "standard-game goals.");

    if (!save.find<json::Object>("/courseStars")) return fail("Missing Ghostship course-star data.");
    const auto courses = *save.at("/courseStars");
    std::size_t count = 0;
    int stars = 0;
    bool are_sound = true;
    // The callback cannot make the reader fail by itself, so it notes bad values in are_sound,
    // which is tested after the walk.
    courses.each([&](std::string_view course, const json::Value& value) {
        ++count;
        // These two count as entries of the table, but their values are neither tested nor added
        // to the stars.
        if (course == "CG" || course == "CAKE_END") return;
        const auto bits = value.whole();
        are_sound = are_sound && bits && *bits <= 255;
        // Only the low seven bits count: 255 is a valid value and adds 7. A value that is no whole
        // number adds 0 here and fails later through are_sound.
        stars += std::popcount(bits.value_or(0) & 0x7F);
    });
    if (!courses.at("/BOB") || count > 26) return fail("Unsupported Ghostship course table.");
    const auto flags = TRY(require_unsigned_field(save, "/flags", 0, any_32_bits));
    if (!are_sound) return fail("Invalid course-star bitfield.");
    // Bits 24 to 30 of the flags are stars too: 0x03000000 adds two.
    stars += std::popcount(flags >> 24 & 0x7F);
    // Courses and flags together could exceed 120 even when each field is within its own range.
    if (stars > 120) return fail("This is not a supported standard 120-star save.");
    return Readings{ProgressReading{{"stars", stars}}};
}

Result<Readings> read_2ship(const json::View& save) {
    TRY(require_unsigned_field(save, "/version", 4, 8));
    Readings readings;
    // Either section may be absent, but one that is present and bad fails the whole save, even if
    // the other is good.
    for (auto pointer : {"/newCycleSave/save/saveInfo", "/owlSave/save/saveInfo"})
        if (auto section = save.at(pointer)) readings.push_back(TRY(read_2ship_section(*section)));
    if (readings.empty()) return fail("No supported new-cycle or owl-save section found.");
    return readings;
}

Result<Readings> read_ship_of_harkinian(const json::View& save) {
    TRY(require_unsigned_field(save, "/version", 1, 1));
    TRY(require_unsigned_field(save, "/sections/base/version", 1, 4));
    // The pointers below start from this part of the tree and not from the root.
    const auto base = save.at("/sections/base/data");
    if (!base) return fail("Missing Ship of Harkinian base save.");
    // Tested only; the health is not part of the reading.
    TRY(require_unsigned_field(*base, "/healthCapacity", 48, 320));
    const auto equipment = TRY(require_unsigned_field(*base, "/inventory/equipment", 0, 0xFFFF));
    const auto items = TRY(require_unsigned_field(*base, "/inventory/questItems", 0, any_32_bits));
    const auto skulltulas = TRY(require_unsigned_field(*base, "/inventory/gsTokens", 0, 100));
    return Readings{ProgressReading{{"equipment", equipment}, {"questItems", items}, {"skulltulas", skulltulas}}};
}

Result<Readings> read_daggerfall_unity(const json::View& save) {
    if (save.find<std::string>("/header/description") != "Daggerfall Unity Save Game v1")
        return fail("Not a supported Daggerfall Unity save.");
    const auto name = save.find<std::string>("/playerData/playerEntity/name").value_or("");
    // The name is only tested and not returned. Its limit of 256 counts bytes, not letters.
    if (name.empty() || name.size() > 256) return fail("Missing Daggerfall character identity.");
    const auto level = TRY(require_unsigned_field(save, "/playerData/playerEntity/level", 1, 100));
    return Readings{ProgressReading{{"level", level}}};
}

}
