#pragma once
#include "base/result.h"
#include "media/gallery_page.h"
#include <set>

// What the cache has: the content of its index file.
namespace media {

inline constexpr std::uint64_t cache_bytes = 268'435'456, cache_chunks = 512;

struct SavedPage {
    std::string key;                                          // of its project and cursor
    std::optional<std::string> after;
    std::uint64_t touched = 0;                                // Unix ms of its last use
    std::string digest;                                       // of its text
    static const json::Record table;                          // of these; the page follows them
    SharedPage page;
};

struct SavedChunk {                                           // a section of a file
    std::string hash;
    std::uint64_t index = 0, bytes = 0;
    std::string digest;                                       // of the section
    std::uint64_t touched = 0;
    static const json::Record table;
};

struct Index {
    std::vector<SavedPage> documents;                         // the last saved first
    std::vector<SavedChunk> chunks;                           // the last stored last
    std::set<std::string> kept;                               // the files that the player keeps

    std::optional<Asset> find(std::string_view sha256) const;
    bool holds(std::string_view sha256) const;                // whether a page shows the file
    std::uint64_t size_of(std::string_view sha256) const;     // 0 when none does
};

using ChunkNames = std::vector<std::string>;                  // of files that are wanted no more

std::string document_key(std::string_view project, const std::optional<std::string>& after);
std::string chunk_file_name(std::string_view sha256, std::uint64_t number);
bool is_cache_file_name(std::string_view name);

Index read_cache_index(std::string_view text);                // what holds together of it
// The file's text but for the long ones of the pages: each stands behind its head, which has its digest. So files with
// the same heads begin with the same pages.
struct IndexText { std::vector<std::string> heads; std::string rest; };
IndexText cache_index_text(const Index& index);
bool has_room_for(const std::vector<SavedPage>& pages);       // within 75 pages and 4 MiB of text

// Drops sections of files that are not kept, the longest unused first, until all has its room. Kept files have their
// whole size reserved.
Result<ChunkNames> enforce_cache_limits(Index& index);

}
