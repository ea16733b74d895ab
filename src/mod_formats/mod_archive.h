#pragma once
#include "archive/zip.h"
#include <span>

// ZIP archives that bring mods, held in memory. All that is in them is judged before any of it is unpacked.
namespace mod_formats {

std::string member_name(const archive::ZipEntry& entry);      // in UTF-8; as stored it may be in code page 437

// What the archive may hold, and what is said when it holds anything else.
struct ArchiveRules {
    std::size_t most_entries;
    std::uint64_t most_bytes;                                 // of all entries together
    const char *too_many, *unreadable_entry, *too_large, *unsafe;
    std::optional<std::span<const std::string>> names = {};   // nothing else may be there
};
Result<> check_entries(const archive::Zip& zip, const ArchiveRules& rules);

// The size of the archive, and what its end record says.
Result<> check_zip_directory(std::string_view archive, std::uint16_t most_entries);

const archive::ZipEntry* find_entry(const archive::Zip& zip, std::string_view name);
// The entry's content, or its first `most` + 1 bytes. Nothing when it is damaged.
std::optional<std::string> read_entry(const archive::Zip& zip, const archive::ZipEntry& entry, std::uint64_t most);

}
