#pragma once
#include "files/files.h"
#include "json/read.h"

// The versioned JSON files in which every feature keeps what it must remember.
namespace store {

using files::Path;

struct FileRule {
    std::string_view name;                                    // "preferences-v1.json"
    std::uint64_t limit;                                      // bytes, for reading and for writing
};

namespace detail {
Result<> read(const Path& path, std::uint64_t limit, const json::Type& type, void* into);
Result<> write(const Path& path, std::uint64_t limit, const json::Type& type, const void* value);
Result<bool> find_unlinked(const Path& path, std::string_view what);
Result<> ensure_unlinked(const Path& path, std::string_view what);
bool set_aside(const Path& path, std::uint64_t limit);        // what can be read, but is damaged
}

// Whether the file, or the temporary one through which it is written, is a link.
bool is_redirected(const Path& path);

// The document, or one of four sentences. Reads through links, changes nothing.
template <class T> Result<T> read_state_file(const Path& path, std::uint64_t limit) {
    T document{};
    if (auto read = detail::read(path, limit, json::type<T>, &document); !read)
        return std::unexpected(std::move(read.error()));
    return document;
}

// The old document or the new one stands in the file at any moment, never a mixture. A refusal has this code when the
// disk took nothing, as when it is full.
inline constexpr const char* not_written = "not_written";
template <class T> Result<> write_state_file(const Path& path, const T& document, std::uint64_t limit) {
    return detail::write(path, limit, json::type<T>, &document);
}

// As `read_state_file`; a file that does not exist, and only that, is the default document.
template <class T> Result<T> load_state_file(const Path& path, std::uint64_t limit) {
    if (files::kind_of(path) == files::Kind::missing) return T{};
    return read_state_file<T>(path, limit);
}

// The same for what the launcher can do without: a damaged one is set aside under another name, and a new one begins.
// Nothing when it is out of reach for now.
template <class T>
std::optional<T> load_or_begin_anew(const Path& path, std::uint64_t limit, Result<> (*validate)(const T&)) {
    auto document = load_state_file<T>(path, limit);
    if (document && validate(*document)) return std::move(*document);
    return detail::set_aside(path, limit) ? std::optional(T{}) : std::nullopt;
}

// As `load_state_file`, for files that must not be links. `what` names them: "The local shortcut index cannot be
// redirected."
template <class T> Result<T> load_unlinked_file(const Path& path, std::uint64_t limit, std::string_view what) {
    if (!TRY(detail::find_unlinked(path, what))) return T{};
    return read_state_file<T>(path, limit);
}
template <class T>
Result<> write_unlinked_file(const Path& path, const T& document, std::uint64_t limit, std::string_view what) {
    TRY(detail::ensure_unlinked(path, what));
    return write_state_file(path, document, limit);
}

}
