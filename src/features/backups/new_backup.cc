/*
 * Checks the place of a new backup, copies files of the game into the archive, and gives the
 * finished archive its name. write_backup sets the order: the caller's `fill` adds the members to
 * a temporary file, the archive is finished and flushed, `prove` reads it from the disk, and only
 * then is it renamed. An error at any step returns before the rename, so the chosen name never
 * stands for a half-written backup.
 */
#include "backups/new_backup.h"
#include "base/about.h"
#include "base/digest.h"
#include "files/guards.h"

namespace backups {

using namespace storage;

using archive::ZipWriter;

Result<Path> check_backup_place(const Path& chosen, const Path& installation, const BackupWords& words) {
    TRY(files::check_library_folder(chosen));
    if (!chosen.has_filename()) return fail(words.no_folder);
    const Path folder = TRY(files::validate_local_folder(chosen.parent_path()));
    // Both folders went through validate_local_folder first, so the comparison doesn't depend on
    // how the player's path was spelled.
    if (files::path_inside(TRY(files::validate_local_folder(installation)), folder)) return fail(words.in_game);
    const auto there = files::kind_of(chosen);
    if (there == files::Kind::unreadable) return fail(words.unclear);
    if (there != files::Kind::missing) return fail(words.taken);
    return folder;
}

// Rounds down, also before 1970: half a second before the epoch gives -1, not 0.
std::int64_t unix_seconds(std::filesystem::file_time_type time) {
    const auto since = std::chrono::file_clock::to_sys(time).time_since_epoch();
    return std::chrono::floor<std::chrono::seconds>(since).count();
}

Result<std::string> add_installed_file(const ZipWriter& archive, ZipWriter::Member& member,
                                       const files::InstalledFile& listed, const Path& path, const BackupWords& words,
                                       const files::GoOn& go_on) {
    TRY(files::check_library_folder(path));
    auto file = files::open(path);
    if (!file) return about(listed.path, fail(words.unopened));
    const auto read = [&](std::span<std::byte> into) {
        const auto count = file->read(into);
        return count ? std::optional(*count) : std::nullopt;
    };
    const auto write = [&](std::uint64_t offset, std::span<const std::byte> piece) {
        return archive.fill(member, offset, piece);
    };
    Copied copied = TRY(copy_counted(read, listed.bytes, write, go_on));
    files::Failure gone;
    // Asked after the copying, so that a change made while the file was being read is noticed too.
    if (std::filesystem::last_write_time(path, gone) != listed.modified || gone)
        return about(listed.path, fail(words.changed));
    // The checksum is known only after the last piece, so the caller must not finish the archive
    // before this.
    member.crc = copied.crc;
    return std::move(copied.sha256);
}

Result<> write_backup(Store& store, const Path& folder, const Path& chosen, const BackupWords& words,
                      const FillBackup& fill, const ProveBackup& prove) {
    // Lies in the folder of the final file, so the rename at the end never has to move data to
    // another volume.
    const Scratch temporary = TRY(Scratch::reserve(store, folder, words.name));
    auto file = files::create(temporary.path, true);
    if (!file) return fail(words.uncreated);
    ZipWriter archive([&](std::uint64_t offset, std::string_view bytes) {
        return !file->write_at(offset, bytes_of(bytes));
    }, ZipWriter::Sizes::large);
    TRY(fill(archive));
    if (!archive.finish()) return fail(words.unfinished);
    if (file->flush()) return fail(words.unflushed);
    file->forget_cached();                                    // the disk is to be proven, not the memory
    TRY(prove(temporary.path));

    // Filling and proving can take long, so the place is checked once more. The rename also
    // refuses to replace a file that has appeared there since.
    TRY(files::check_library_folder(chosen));
    if (files::rename_without_replace(temporary.path, folder / chosen.filename()) || files::flush_folder(folder))
        return fail(words.unnamed);
    return {};
}

}
