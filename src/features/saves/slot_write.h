#pragma once
#include "saves/slots.h"

// How saves get into slots. Whatever happens on the way, each save that was there is still in the slot, its previous
// copy or the history. Callers hold the library lock, so that nobody starts the game or moves its files meanwhile.
namespace saves {

// Said when the saves are no longer as the player saw them.
inline constexpr const char* save_changed = "The local save changed. Refresh to compare the current versions.";

// The slot's save, if it is the one that the player saw: `expected` is its SHA-256; none: it was empty.
Result<std::optional<std::string>> inspect_expected_slot(const Path& slot_file,
                                                         const std::optional<std::string>& expected);

// Another save than the expected one stays, and so does everything else. Answers whether the slot's save became its
// previous copy.
Result<bool> write_slot_with_retention(const Path& slot_file, std::string_view save,
                                       const std::optional<std::string>& expected);

// The same with a save that is kept beside the slot. `backup` is the SHA-256 of the one that the player chose.
Result<bool> restore_previous_local_copy(const Path& slot_file, const std::optional<std::string>& expected,
                                         std::string_view backup);
Result<bool> restore_local_history_entry(const Path& slot_file, const std::optional<std::string>& expected,
                                         std::string_view backup);

// Puts the content in the file's place: there always is the old one or the new one.
Result<> replace_file_with_bytes(const Path& path, std::string_view content);

}
