#pragma once
#include "media/index_files.h"

namespace media {

// How the copy of a file stands.
struct CopyState {
    std::string hash;
    std::uint64_t size_bytes = 0, cached_bytes = 0;
    bool complete = false, kept = false;
    std::optional<std::string> captured_at;                   // of the first saved page that shows the file
    static const json::Record table;
};

struct CacheSummary {
    std::uint64_t bytes = 0, reserved_bytes = 0, byte_limit = cache_bytes, chunks = 0, chunk_limit = cache_chunks,
                  documents = 0;
    std::set<std::string> kept;
    static const json::Record table;
};

// Pages of galleries and sections of files, as the service sent them last. What the player keeps is never dropped for
// something else.
//
// Each change writes a new index first; only then does it count, and sections that nothing needs any more are deleted.
class Cache {
public:
    // Leaves out what was damaged or belongs to nothing. The folder above must exist.
    static Result<Cache> open(files::Path folder);

    Result<> save_document(SharedPage page, const std::optional<std::string>& after);
    SharedPage find_saved_document(std::string_view project, const std::optional<std::string>& after);
    Result<> withdraw_from_documents(std::string_view sha256);                // the galleries that show the file
    std::optional<Asset> find_asset(std::string_view sha256) const { return index.find(sha256); }

    Result<> store_chunk(const Asset& asset, std::uint64_t number, std::string_view bytes);
    std::optional<std::string> read_chunk(const Asset& asset, std::uint64_t number);
    bool has_chunk(const Asset& asset, std::uint64_t number) const;
    bool has_every_chunk(const Asset& asset) const;
    bool verify_complete_copy(const Asset& asset);            // reads it once; a wrong one is removed

    Result<> keep_copy(const std::string& sha256);
    Result<> release_copy(const std::string& sha256);         // its sections may now make room for others
    Result<> remove_copy(const std::string& sha256);
    Result<> reset_media_cache();
    CopyState copy_state(const Asset& asset);
    CacheSummary cache_summary() const;

private:
    explicit Cache(files::Path folder) : folder(std::move(folder)), index_files(this->folder) {}
    Result<> save_cache_index(const Index& next, Draft* section = nullptr);
    void take(Index next, const ChunkNames& dropped);
    Result<> change(Index next, const ChunkNames& dropped);
    Result<> change_pages(Index next);
    Result<> shrink(Index next, const ChunkNames& dropped);
    Result<> sweep_chunk_folder() const;

    files::Path folder;
    Index index;
    IndexFiles index_files;
    std::set<std::string, std::less<>> verified;              // read whole since the start, and found right
};

}
