#pragma once
#include "json/table.h"
#include <algorithm>

// What is known of a creator's media on its way to the service, as it stands in `transfers-v1.json`.
namespace uploads {

inline constexpr std::uint64_t part_size = 5'242'880;         // in which large files are sent
inline constexpr std::uint32_t most_parts = 26;
inline constexpr std::size_t most_operations = 32, most_selections = 8;

constexpr std::uint64_t part_count(std::uint64_t bytes) { return (bytes + part_size - 1) / part_size; }
constexpr std::uint64_t bytes_of_parts(std::uint64_t parts, std::uint64_t bytes) {
    return std::min(parts * part_size, bytes);
}

struct FileInfo {
    std::string name, kind, mime;
    std::uint64_t size_bytes = 0;
    std::string sha256;
    bool same_content(const FileInfo& other) const {          // whatever it is called
        return kind == other.kind && mime == other.mime && size_bytes == other.size_bytes && sha256 == other.sha256;
    }
    bool operator==(const FileInfo&) const = default;
    static const json::Record table;
};

// A file that is stored part by part, as the storage calls it.
struct Multipart {
    std::string upload_id, key;
    bool operator==(const Multipart&) const = default;
    static const json::Record table;
};
struct Part {
    std::string etag;
    std::uint32_t part_number = 0;
    bool operator==(const Part&) const = default;
    static const json::Record table;
};

struct Upload {
    std::string id, selection_id, session_tag, account_key, space_id, project_id;
    FileInfo file;
    std::string reserve_key, complete_key;                    // the same for each try, so that the service knows it again
    std::optional<std::string> asset_id;
    std::optional<Multipart> multipart;
    std::vector<Part> parts;                                  // that are stored for certain
    bool provider_confirmed = false;                          // all bytes are
    std::string phase = "reserving";                          // uploading, validating, ready, paused, error
    std::optional<std::string> error;

    void fail_with(std::string_view text);                    // keeps as much of it as the journal takes
    std::string pathname() const;                             // under which the storage keeps the file
    bool operator==(const Upload&) const = default;
    static const json::Record table;
};

struct Journal {
    std::uint32_t version = 1;
    std::vector<Upload> operations;
    static const json::Record table;
};

std::uint64_t size_limit(std::string_view kind);              // 0 for a kind that cannot be sent
bool is_visible(std::string_view text, std::size_t least, std::size_t most);  // that many bytes, no control characters
bool is_project_id(std::string_view text);
bool is_valid(const FileInfo& file);
bool is_valid(const Multipart& multipart);
bool is_valid(const Upload& upload);
// Whether these are the parts 1, 2, 3 and so on.
bool are_in_order(const std::vector<Part>& parts);

}
