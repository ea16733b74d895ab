#pragma once
#include "files/files.h"
#include <array>

// Crispy Doom keeps each save in a file of its own beside the program, "doomsav23.dsg".
namespace saves {

using files::Path;

// Eight pages with eight saves each: the tens are the page, the units the place on it, both counted from 0.
using Slot = std::uint64_t;
constexpr bool is_slot(Slot slot) { return slot <= 77 && slot % 10 <= 7; }
inline constexpr auto all_slots = [] {
    std::array<Slot, 64> slots{};
    for (std::size_t i = 0; i < slots.size(); ++i) slots[i] = i / 8 * 10 + i % 8;
    return slots;
}();

inline constexpr std::uint64_t largest_save = 524'288;

Path slot_file_path(const Path& folder, Slot slot);
// What the launcher keeps beside the slot's file: the save that was there before, and earlier ones by their SHA-256.
Path previous_copy_of(const Path& slot_file);
Path history_copy_of(const Path& slot_file, std::string_view sha256);

bool is_crispy_doom_save(std::string_view content);
inline constexpr std::size_t save_head = 51;                  // bytes that tell whether it is one, and its label
// What the player called the save, and its map: "Hangar run · E1M3".
std::optional<std::string> save_label(std::string_view head);

// Reads the save in a file of one of these kinds; nothing when there is no such file.
Result<std::optional<std::string>> inspect_save_slot(const Path& file);
Result<std::optional<std::string>> digest_of_slot(const Path& file);         // its SHA-256

}
