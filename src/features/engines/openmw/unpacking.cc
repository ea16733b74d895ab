/*
 * Writes the files of an archive into a folder and keeps count of their sizes, with checks for
 * which entries and paths will do. An Unpacking is used in order: begin tests the free space and
 * makes the folders, write fills the files and notes their hashes, and finish flushes the folder
 * to disk. The folders have to exist before write, which creates files but no parents.
 */
#include "engines/openmw/unpacking.h"
#include "base/parallel.h"
#include "engines/openmw/registry.h"
#include "files/files.h"
#include <algorithm>
#include <numeric>
#include <set>

namespace engines::openmw {

std::uint64_t size_of(std::span<const FileRecord> files) {
    const auto add = [](std::uint64_t sum, const FileRecord& file) { return sum + file.bytes; };
    return std::accumulate(files.begin(), files.end(), std::uint64_t(), add);
}

Result<> make_folders(const Path& folder, std::span<const FileRecord> files) {
    // Files in one folder share a parent, and the set has each parent made and checked once.
    std::set<Path> parents;
    for (auto& file : files) parents.insert((folder / file.path).parent_path());
    for (auto& parent : parents) TRY(ensure_mod_storage_folder(parent));
    return {};
}

Result<> Unpacking::begin(std::span<const FileRecord> files) const {
    const std::uint64_t size = size_of(files);
    // Where the free space is unknown, the size itself stands in for it, so the test passes and
    // writing goes ahead.
    if (files::disk_space(folder).free.value_or(size) < size) return fail(no_storage);
    return make_folders(folder, files);
}

Result<> Unpacking::write(archive::Source& content, FileRecord& record) const {
    // Asks with no bytes done, so that a cancelled import stops before it creates another file.
    TRY(go_on(0));
    auto file = files::create(folder / record.path, true);
    if (!file) return fail(wording.not_created);
    record.sha256 = TRY(archive::write_entry(content, std::move(*file), record.bytes, wording.content, go_on));
    return {};
}

Result<> Unpacking::write(const archive::Zip& zip, std::span<const std::size_t> entries,
                          std::span<FileRecord> files) const {
    constexpr std::size_t threads = 4;                        // each may need a few megabytes
    // Entry i belongs to files[i], so both spans need the same length. Each task changes its own
    // record alone and needs no lock, but go_on can be called from several threads at once.
    return in_parallel(entries.size(), [&](std::size_t i) -> Result<> {
        auto content = zip.read(zip.entries()[entries[i]]);
        return content ? write(*content, files[i]) : fail(wording.unreadable);
    }, threads);
}

Result<> Unpacking::finish() const {
    if (files::flush_disk(folder)) return fail(wording.not_flushed);
    return {};
}

files::GoOn in_bytes_of(const archive::Input& archive, std::span<const FileRecord> files, const files::GoOn& go_on) {
    // For an archive of 100 bytes whose files hold 400, the share is 0.25, and 40 bytes written
    // are told as 10. The minimum of 1 avoids a division by zero when the files are empty. The
    // result refers to go_on, which must outlive it.
    const double share = double(archive.size()) / double(std::max<std::uint64_t>(size_of(files), 1));
    return [&go_on, share](std::uint64_t more) { return go_on(std::uint64_t(double(more) * share)); };
}

bool is_whole(const archive::Zip& zip, const archive::ZipEntry& entry) {
    // Encrypted entries pass here if their packed data can be read; is_plain is what turns them
    // down.
    return (entry.is_encrypted() || entry.is_readable()) && zip.read_packed(entry);
}

bool is_plain(const archive::ZipEntry& entry) {
    constexpr std::uint32_t any = 0xf000, folder = 0x4000, file = 0x8000;
    // The top four bits of a Unix mode give the kind. Mode 0x81a4 yields 0x8000, a regular file; a
    // symbolic link yields 0xa000 and is refused. A missing mode counts as 0 and passes.
    const auto kind = entry.unix_mode().value_or(0) & any;    // many archivers leave it out
    return !entry.is_encrypted() && (kind == 0 || kind == folder || kind == file);
}

Result<> place_file(mod_formats::PackageNames& names, std::string_view path, const char* not_created,
                    const char* too_many) {
    using enum mod_formats::PackageNames::Place;
    // A place taken by a folder leaves the switch and gets the caller's own message for a file
    // that cannot be created.
    switch (names.place(path)) {
        case free: return {};
        case too_many_folders: return fail(too_many);
        case below_a_file: return fail("The mod storage folder could not be created.");
        case taken_by_a_folder: break;
    }
    return fail(not_created);
}

}
