#pragma once
#include "archive/input.h"
#include <vector>

namespace archive {

struct SevenZipEntry {
    std::string name;                                         // "/" between folders
    bool is_folder = false;
    bool is_anti = false;                                     // says that a file is to be deleted
    std::uint32_t attributes = 0;                             // Windows' own; a Unix mode may stand in the upper half
    std::uint64_t size = 0;
    std::optional<std::uint32_t> crc;
    std::optional<std::size_t> block;                         // whose content has its own; none when it is empty
};

// Entries that are packed together, and the coders that undo it. Each coder makes one stream out of one or more others.
struct SevenZipBlock {
    struct Coder {
        std::uint64_t method = 0;
        std::string properties;
        std::uint64_t size = 0;                               // of what it makes
        std::vector<std::size_t> inputs;                      // numbers of coders, or of packed streams behind these
    };
    struct Packed { std::uint64_t offset, size; };
    std::vector<Coder> coders;
    std::vector<Packed> packed;
    std::size_t last = 0;                                     // the coder that makes the content
    std::optional<std::uint32_t> crc;

    bool is_encrypted() const;
    std::uint64_t memory() const;                             // that unpacking needs, about, when there is a folder
};

// A stretch of a block's content that can be unpacked without what comes before it.
struct SevenZipRun {
    std::uint64_t offset, size;                               // in the content
    std::uint64_t packed_offset;                              // where to begin unpacking
    std::uint64_t skipped = 0;                                // what comes out there before the stretch
};

class SevenZip {
public:
    struct Limits { std::uint32_t decoder_kib; std::uint64_t entries, header_bytes; };
    // Nothing when the directory is damaged, encrypted or beyond a limit.
    static std::optional<SevenZip> open(const Input& input, Limits limits);
    const std::vector<SevenZipEntry>& entries() const { return list; }
    const std::vector<SevenZipBlock>& blocks() const { return block_list; }

    // The contents of its entries, one after another. None when a coder is unknown or needs more memory than allowed.
    std::unique_ptr<Source> read(const SevenZipBlock& block) const;
    // What is no longer in memory may wait in a file without a name in that folder.
    std::unique_ptr<Source> read(const SevenZipBlock& block, const SevenZipRun& run,
                                 const files::Path& folder = {}) const;
    std::vector<SevenZipRun> runs(const SevenZipBlock& block) const;             // all of it, in order

private:
    SevenZip(const Input& input, Limits limits) : input(input), limits(limits) {}
    std::optional<std::uint64_t> settled(const SevenZipBlock& block, const SevenZipRun& run) const;
    Input input;
    Limits limits;
    std::vector<SevenZipEntry> list;
    std::vector<SevenZipBlock> block_list;
};

}
