#pragma once
#include "archive/input.h"
#include <vector>

namespace archive {

struct ZipEntry {
    std::string raw_name;                                     // the bytes as stored
    std::string unicode_name;                                 // as older archivers add it
    std::uint8_t system = 0;                                  // that it was made on; 0 is MS-DOS
    std::uint16_t flags = 0, method = 0;
    std::uint32_t crc = 0, attributes = 0;
    std::uint64_t packed_size = 0, size = 0;
    std::optional<std::int64_t> modified;                     // Unix seconds, where the archive tells them
    std::uint64_t begin = 0, end = 0;                         // its local header and data lie between

    std::string name() const;                                 // in UTF-8; as stored it may be in code page 437
    bool is_folder() const;                                   // by its name, or by its attribute on MS-DOS
    bool is_encrypted() const { return flags & 1; }
    bool is_readable() const { return !is_encrypted() && (method == 0 || method == 8); }     // stored or deflated
    std::optional<std::uint32_t> unix_mode() const;
    bool is_link() const { return (unix_mode().value_or(0) & 0xf000) == 0xa000; }
};

// The record at the very end of a ZIP archive.
struct ZipEnd {
    std::uint64_t position = 0;
    std::uint16_t disk = 0, directory_disk = 0, entries_here = 0, entries = 0;
    std::uint32_t directory_size = 0, directory_offset = 0;

    static std::optional<ZipEnd> find(const Input& input);    // its comment must reach the last byte
    // Whether the archive is in one piece, and its directory lies before this record and within these limits.
    bool is_within(std::uint64_t most_entries, std::uint64_t largest_directory) const;
};

// A ZIP archive with its directory. The directory must be whole and the entries may not overlap; their data is read and
// checked only on demand. Split archives are refused.
class Zip {
public:
    static std::optional<Zip> open(const Input& input);
    const std::vector<ZipEntry>& entries() const { return list; }               // in the order of the directory
    const ZipEntry* find(std::string_view raw_name) const;                      // the first of that name

    bool has_repeated_names() const;

    // The entry's content, its CRC-32 checked at the end. None when it is not readable or not where the directory says.
    std::unique_ptr<Source> read(const ZipEntry& entry) const;
    std::unique_ptr<Source> read_packed(const ZipEntry& entry) const;           // as it is stored, for any method
    // The whole content of a plain file that was not compressed, if it has no more bytes than that.
    std::optional<std::string> read_stored(std::string_view name, std::uint64_t most) const;

private:
    explicit Zip(const Input& input) : input(input) {}
    void find_ends(std::uint64_t directory);
    Input input;
    std::vector<ZipEntry> list;
    std::vector<std::uint32_t> by_name;
};

}
