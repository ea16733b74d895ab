#pragma once
#include "media/records.h"
#include "shell/shell.h"

// The answers of the two media schemes: which part of a file is meant, and the headers that every answer bears.
namespace media {

struct Range {
    int status = 200;                                         // 206: a part of the file
    std::uint64_t first = 0, last = 0;                        // both are sent
    std::uint64_t size() const { return last - first + 1; }
    bool operator==(const Range&) const = default;
};

// What a file is, as far as its answers tell.
struct Content {
    std::string sha256, mime;
    std::uint64_t size = 0;
    std::string tag() const { return '"' + sha256 + '"'; }
    bool operator==(const Content&) const = default;
};

// What is asked for of the file; nothing when it has no such part, or none can be read from the headers. A part of a
// video is cut to 2 MiB.
std::optional<Range> parse_media_range(const std::map<std::string, std::string>& headers, const Content& file);

// Visible ASCII and tabs only.
bool is_plain_header(std::string_view value);

// All answers are for the program's own pages. A whole picture that would fill the memory is refused.
shell::MediaAnswer media_response(const Range& range, const Content& file, std::string body);
shell::MediaAnswer media_error_response(int status, std::optional<std::uint64_t> size = {});
shell::MediaAnswer media_preflight_response();

}
