/*
 * Reads and writes JSON state files under a size limit that the caller sets. The value comes as an
 * untyped pointer, so `type` must describe what it points to. A write goes to a temporary file
 * beside the target, which takes the target's place only when it was written whole. The checks for
 * links cover that temporary name as well.
 */
#include "store/state_file.h"
#include "base/about.h"
#include "base/digest.h"
#include <fmt/format.h>

namespace store::detail {
namespace {

// `unfinished-v1.json` becomes `unfinished-v1.json.tmp`, in the same folder.
Path temporary_of(const Path& path) { return Path(path).replace_extension("json.tmp"); }

Result<> read_document(const Path& path, std::uint64_t limit, const json::Type& type, void* into) {
    const auto too_large = fail("The local data file exceeds its size limit.");
    files::Failure failure;
    const auto target = std::filesystem::status(path, failure);
    if (!std::filesystem::exists(target)) return fail("The local data file is unavailable.");
    // A folder or a pipe is refused here, before anything is opened.
    if (!std::filesystem::is_regular_file(target)) return too_large;

    auto file = files::open_following(path);
    auto text = file ? file->read_rest(limit) : std::unexpected(file.error());
    if (!text) return text.error() == std::errc::file_too_large ? too_large : fail("Could not read local data.");
    if (!json::read_into(type, into, *text))
        return fail("Local data could not be read. Keep a copy before repairing it.");
    return {};
}

}

Result<> read(const Path& path, std::uint64_t limit, const json::Type& type, void* into) {
    return about(path.native(), read_document(path, limit, type, into));
}

Result<> write(const Path& path, std::uint64_t limit, const json::Type& type, const void* value) {
    const Path folder = path.parent_path();
    // A bare `state.json` has no parent, and `/` is its own; neither names a file in a folder.
    if (folder.empty() || folder == path) return fail("Invalid local data folder.");
    if (files::make_folders(folder)) return fail("The local data folder is not writable.");

    std::uint64_t size = 0;
    // Begins as true, so that a failure before the encoder runs is not reported as one of
    // encoding.
    Result<bool> written = true;
    const Path temporary = temporary_of(path);
    const auto replace = [&](json::Layout layout) {
        // Counted anew for each layout, or the compact attempt would start above the limit.
        size = 0;
        return files::replace(path, [&](files::File& file) {
            written = json::write(type, value, layout, [&](std::string_view piece) {
                size += piece.size();
                // False ends the encoding, at the limit or when the disk refuses a piece; `size`
                // tells the two apart afterwards.
                return size <= limit && !file.write(std::as_bytes(std::span(piece)));
            });
            return written.value_or(false);
        }, temporary, 0600);
    };
    auto failed = replace(json::Layout::indented);
    if (size > limit) failed = replace(json::Layout::compact);            // a third smaller
    if (!failed) return {};
    if (!written) return fail("Could not encode local data.");
    if (size > limit) return fail("The local data file exceeds its size limit.");
    if (*failed == files::Step::create) return fail("Could not save local data.", not_written);
    if (*failed == files::Step::rename) return fail("Could not replace the local data file.");
    return fail("Could not flush local data.", not_written);
}

bool set_aside(const Path& path, std::uint64_t limit) {
    const Path aside = fmt::format("{}.{}", path.native(), random_hex_token());
    // The file must be readable within the limit before it is renamed, so one that is out of reach
    // keeps its name. The rename never replaces another file.
    return files::read_whole(path, limit) && !files::rename_without_replace(path, aside);
}

Result<bool> find_unlinked(const Path& path, std::string_view what) {
    const auto kind = files::kind_of(path);
    if (kind == files::Kind::unreadable) return fail(fmt::format("The {} is unavailable.", what));
    if (kind == files::Kind::link) return fail(fmt::format("The {} cannot be redirected.", what));
    // False means that nothing is there, which is no error.
    return kind != files::Kind::missing;
}

Result<> ensure_unlinked(const Path& path, std::string_view what) {
    if (is_redirected(path)) return fail(fmt::format("The {} cannot be redirected.", what));
    return {};
}

}

bool store::is_redirected(const Path& path) {
    return files::is_link(path) || files::is_link(detail::temporary_of(path));
}
