/*
 * Backs up an installed game's files into a new archive and verifies it before it gets its final
 * name. create_game_file_backup() claims the game under the library lock, then works without the
 * lock: it lists the folder, copies the files in parallel into a temporary archive and reads that
 * back from disk. The manifest is written after the files, because their digests come out of the
 * copying, and the proof is made over the manifest's exact bytes. The closing rename does not
 * replace a file that appeared meanwhile.
 */
#include "storage/backup.h"
#include "archive/zip_writer.h"
#include "base/digest.h"
#include "base/parallel.h"
#include "downloads/checks.h"
#include "files/installed_files.h"
#include "json/read.h"
#include "library/document.h"
#include "storage/counted_copy.h"
#include "storage/state.h"
#include "storage/unfinished.h"
#include <fmt/format.h>

namespace storage {
namespace {

using archive::ZipWriter;
using library::InstalledVersion;

std::int64_t unix_seconds(std::filesystem::file_time_type time) {
    const auto since = std::chrono::file_clock::to_sys(time).time_since_epoch();
    // floor rounds towards the past before 1970 as well: half a second before the epoch becomes
    // -1, where a plain cast would give 0.
    return std::chrono::floor<std::chrono::seconds>(since).count();
}

// The canonical folder of a new backup.
Result<Path> check_destination(const Path& destination, const Path& installation) {
    TRY(files::check_library_folder(destination));
    if (!destination.has_filename()) return fail("Choose a folder for the backup.");
    const Path folder = TRY(files::validate_local_folder(destination.parent_path()));
    // A backup inside the game's folder would turn up in the scans itself, and the second scan in
    // write_archive() would no longer match the first.
    if (files::path_inside(TRY(files::validate_local_folder(installation)), folder))
        return fail("Choose a backup folder outside the game installation.");
    const auto there = files::kind_of(destination);
    // A name that cannot be examined is not taken for a free one.
    if (there == files::Kind::unreadable) return fail("Could not check the backup destination.");
    if (there != files::Kind::missing) return fail("A file already uses that name. Choose a new backup file.");
    return folder;
}

// Makes the manifest independent of this computer: the executable becomes relative to the root,
// the root is emptied, and paths get slashes. Digests stay empty until write_archive() fills them
// in by index, so `backup.files` must keep the order of `found.files`.
Result<Backup> describe(const std::string& game, InstalledVersion package, const files::InstalledListing& found) {
    const auto program = files::path_inside(package.root, package.executable);
    if (!program || program->empty()) return fail("The executable is outside its installed package.");
    package.executable = *program;
    package.root.clear();
    Backup backup{.game = game, .package = std::move(package)};
    for (auto& folder : found.folders) if (!folder.empty()) backup.folders.push_back(TRY(slash_path(folder)));
    for (auto& file : found.files) backup.files.push_back({TRY(slash_path(file.path)), "", file.bytes});
    return backup;
}

Result<Copied> copy_into(ZipWriter::Member& member, const files::InstalledFile& listed, const Path& path,
                         files::File& archive, const files::GoOn& go_on) {
    TRY(files::check_library_folder(path));
    auto file = files::open(path);
    if (!file) return fail("An installed game file could not be opened.");
    const auto read = [&](std::span<std::byte> into) {
        const auto count = file->read(into);
        return count ? std::optional(*count) : std::nullopt;
    };
    const auto write = [&](std::uint64_t offset, std::span<const std::byte> piece) {
        // write_at() reports a failure, while the copier wants true for success. Offsets count
        // from the member's own place in the archive, so files copied at the same time write to
        // separate ranges.
        return !archive.write_at(member.data + offset, piece);
    };
    const Copied copied = TRY(copy_counted(read, listed.bytes, write, go_on));
    files::Failure gone;
    // The time is compared after the last read, so a file rewritten during its copy is noticed.
    // The call must stand left of `gone`, which it sets.
    if (std::filesystem::last_write_time(path, gone) != listed.modified || gone)
        return fail("A game file changed during backup. Close other tools and try again.");
    member.crc = copied.crc;
    return copied;
}

// All files, the manifest with their digests, and its proof.
Result<> write_archive(files::File& archive, Backup& backup, const Path& root, const files::InstalledListing& found,
                       const platform::Vault& vault, const files::GoOn& go_on) {
    ZipWriter writer([&](std::uint64_t offset, std::string_view bytes) {
        return !archive.write_at(offset, bytes_of(bytes));
    }, ZipWriter::Sizes::large);
    std::vector<ZipWriter::Member*> members;
    // Every member gets its place from the listed size before a copy starts. The pointers are kept
    // while more members are added, so the references from add() have to stay valid.
    for (auto& file : found.files)
        members.push_back(&writer.add("game/" + file.path, file.bytes, unix_seconds(file.modified)));
    TRY(in_parallel(members.size(), [&](std::size_t i) -> Result<> {
        // One index means the same file in `found.files`, `backup.files` and `members`, and each
        // task writes only to its own entries.
        const auto& file = found.files[i];
        backup.files[i].sha256 = TRY(copy_into(*members[i], file, root / file.path, archive, go_on)).sha256;
        return {};
    }, files_at_once));
    // The time check in copy_into() sees one file during its copy. This second scan also finds
    // files that were added, removed or changed after their turn.
    if (TRY(files::scan_installed_files(root, go_on)) != found)
        return fail("The game folder changed during backup. Close other tools and try again.");

    TRY(validate_backup_manifest(backup));
    const auto record = json::write(backup);
    if (!record) return fail("Could not record the backup contents.");
    if (record->size() > largest_backup_record) return fail("The game backup contains too many file records.");
    // The proof covers the same string that goes into the archive below; writing the manifest out
    // a second time could yield other bytes.
    const auto proof = prove_backup(vault, *record);
    if (!proof) return fail("Windows could not protect the backup verification record.");
    if (!writer.add(std::string(backup_record), *record)) return fail("Could not write the backup manifest.");
    if (!writer.add(std::string(backup_proof), *proof)) return fail("Could not write the backup verification record.");
    if (!writer.finish()) return fail("Could not finish writing the game backup.");
    if (archive.flush()) return fail("Could not flush the game backup.");
    archive.forget_cached();                                  // the disk is to be proven, not the memory
    return {};
}

}

Result<InstalledVersion> find_managed_installation(const Core& core, std::string_view game) {
    const auto* entry = core.library->find(game);
    if (!entry) return fail("Install this game first.");
    // A managed game gives its current version, even if another is being tested; the tested one
    // counts only without a managed one. The version is returned as a copy, so it can be used
    // after the lock is gone.
    const InstalledVersion* version = entry->managed ? &entry->managed->current
                                    : entry->testing ? &entry->testing->version : nullptr;
    if (!version) return fail("This installation is managed outside Tolvu.");
    TRY(resolve_installation_root(core.storage->locations, game, *version));
    TRY(downloads::check_recorded_package(game, *version));
    return *version;
}

Result<std::string> create_game_file_backup(const BackupWork& work, const std::string& game, const Path& destination) {
    // Locals end in reverse order, and the destructor of Operation locks the store itself.
    // Declared after `core`, it would ask for a lock that its own thread still holds on an early
    // return.
    std::optional<Operation> operation;                       // ends after the lock
    auto core = TRY(work.store.lock());
    // The check and the claim happen under one lock, so no other work can take the game between
    // them.
    TRY(ensure_game_not_busy(*core, game));
    operation.emplace(work.store, *core, game);
    InstalledVersion package = TRY(find_managed_installation(*core, game));
    core.release();

    const Path root = package.root, folder = TRY(check_destination(destination, root));
    const std::string_view interrupted = "The game backup was interrupted.";
    const auto found = TRY(
        files::scan_installed_files(root, reported(work.shell, *operation, 0, work.ending, interrupted)));
    const std::uint64_t bytes = TRY(backup_size(found.files));
    // Everything is read back afterwards.
    const auto go_on = reported(work.shell, *operation, 2 * bytes, work.ending, interrupted);
    Backup backup = TRY(describe(game, std::move(package), found));
    TRY(files::ensure_free_space(folder, bytes, "the game backup"));

    // The temporary file lies in the destination's own folder, so the rename at the end needs no
    // copy to another disk.
    const Path temporary = folder / ("tolvu-backup-" + random_hex_token().substr(0, 6));
    // The name is listed before the file is created, so the file never exists unlisted.
    const Unfinished listed = TRY(Unfinished::list(work.store, {{temporary, {}}}));
    auto archive = files::create(temporary, true);
    if (!archive) return fail("Could not create a temporary backup file.");
    TRY(write_archive(*archive, backup, root, found, work.vault, go_on));
    auto written = files::open(temporary);
    if (!written) return fail("Could not reopen the backup for verification.");
    TRY(TRY(BackupArchive::open(std::move(*written), work.vault)).check_files(go_on));

    TRY(files::check_library_folder(destination));
    // Both calls return a failure, and the folder is flushed only if the rename succeeded.
    if (files::rename_without_replace(temporary, folder / destination.filename()) || files::flush_folder(folder))
        return fail("Could not save the verified backup. Choose a new file name.");
    return fmt::format("Backed up and verified {} game files.", backup.files.size());
}

}
