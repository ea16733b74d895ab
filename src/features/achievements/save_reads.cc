/*
 * Reads a save and keeps the outcome by path. A stored outcome serves again while the adapter, the
 * size and the modification time are the same; otherwise the file is checked, read whole, checked
 * again and handed to its adapter.
 */
#include "achievements/save_reads.h"
#include "base/digest.h"
#include <sys/stat.h>

namespace achievements {
namespace {

constexpr std::uint64_t largest_save = 67'108'864;

// Seconds and nanoseconds become one number: 2 s and 5 ns give 2000000005.
FileState state_of(const struct stat& status) {
    return {std::uint64_t(status.st_size), status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec};
}

Result<FileState> check_file(const files::Path& path, std::string_view adapter) {
    struct stat status;
    // lstat describes a link itself, not its target, so the test for a regular file below refuses
    // links.
    if (::lstat(path.c_str(), &status) < 0) return fail("Save file is unavailable.");
    const FileState state = state_of(status);
    if (!S_ISREG(status.st_mode) || state.size == 0 || state.size > largest_save)
        return fail("Save is empty, linked, or exceeds the 64 MiB reader limit.");
    const auto* reader = save_formats::find_adapter(adapter);
    if (reader && !reader->fits(state.size))
        return fail("This file's size does not match the selected game's save format.");
    return state;
}

// The whole save, unless the game writes it at this moment.
Result<std::string> read_unchanged(const files::Path& path, const FileState& before) {
    const auto file = files::open(path);
    if (!file) return fail("Could not open this save for reading.");
    std::string content(before.size, '\0');
    const auto got = file->read_at(0, std::as_writable_bytes(std::span(content)));
    if (!got) return fail("Could not read the game save.");
    struct stat status;
    // Asks by path, not through the open file, so that a save replaced by a new file under the
    // same name is noticed too.
    if (::stat(path.c_str(), &status) < 0) return fail("Save changed during its progress check.");
    if (*got != before.size || state_of(status) != before)
        return fail("The game is updating this save; it will be checked again automatically.");
    return content;
}

}

Result<const SaveRead*> read_found_save(const files::Path& path, const std::string& adapter, SaveReads& reads) {
    const FileState state = TRY(check_file(path, adapter));
    auto read = reads.find(path);
    if (read == reads.end() || read->second.adapter != adapter || read->second.state != state) {
        // A failure here returns before the map is touched, so the next look tries again.
        const std::string save = TRY(read_unchanged(path, state));
        read = reads.insert_or_assign(path, SaveRead{adapter, state, sha256_hex(save),
                                                     save_formats::read_save_progress(adapter, save)}).first;
    }
    // A save that the adapter could not read is stored as well: the same error returns without
    // another read until the file changes.
    if (auto& readings = read->second.readings; !readings) return std::unexpected(readings.error());
    return &read->second;
}

}
