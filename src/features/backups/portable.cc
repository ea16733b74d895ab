/*
 * Makes and restores backups that hold the publisher's packages and the player's saves instead of
 * the installed files. A backup derives the downloads from the installed version, writes packages,
 * saves and a manifest into one archive, and reads it all back. A restore copies the packages into
 * a staging folder, installs the game there, lays the saves over it and activates the result. Both
 * run within a GameWork, which counts the bytes and is given the outcome at the end.
 */
#include "backups/portable.h"
#include "backups/new_backup.h"
#include "backups/portable_archive.h"
#include "backups/publisher_files.h"
#include "backups/restore.h"
#include "base/digest.h"
#include "downloads/activation.h"
#include "downloads/checks.h"
#include "downloads/install_request.h"
#include "files/guards.h"
#include "files/known_paths.h"
#include "json/read.h"
#include <fmt/format.h>

namespace backups {

using namespace storage;

namespace {

using archive::ZipWriter;
using files::InstalledFile, files::OwnedFile;
using library::InstalledVersion;

constexpr BackupWords words{
    .name = "tolvu-portable-",
    .no_folder = "Choose a backup folder.",
    .in_game = "Choose a new backup file outside the game installation.",
    .unclear = "Could not check the backup destination.",
    .taken = "Choose a new backup file outside the game installation.",
    .unopened = "Could not open a game save.",
    .changed = "A game save changed during the backup. Close other tools and try again.",
    .uncreated = "Could not create a temporary portable backup.",
    .unfinished = "Could not finish writing the portable backup.",
    .unflushed = "Could not flush the portable backup.",
    .unnamed = "Could not save the portable backup. Choose a new file name."};

// The files that the game's package did not bring.
template <class File>
std::vector<File> files_outside_package(std::vector<File> files, const InstalledVersion& package) {
    // Serves both directions: a backup uses it to pick the files worth saving, and a restore to
    // see whether a save collides with a file that the packages bring.
    const files::KnownPaths brought(package.files);
    std::erase_if(files, [&](auto& file) { return brought.find(file.path); });
    return files;
}

Result<std::vector<InstalledFile>> find_saves(const InstalledVersion& package, const files::GoOn& go_on) {
    // A file counts as a save by its extension and by not being in the package's list. One that
    // the package brought is left out even if the game has changed it since.
    auto found = TRY(files::scan_installed_files(package.root, go_on)).files;
    std::erase_if(found, [](auto& file) { return !has_save_extension(file.path); });
    return files_outside_package(std::move(found), package);
}

Result<> add_saves(ZipWriter& archive, PortableManifest& manifest, const Path& root,
                   const std::vector<InstalledFile>& saves, const files::GoOn& go_on) {
    for (auto& save : saves) {
        const Path path = TRY(files::join_archive_entry(root, save.path));
        // Members are numbered `saves/0`, `saves/1` and so on, and the real path stands only in
        // the manifest. The number is the count of saves recorded so far, so each must be recorded
        // before the next is added.
        auto& member =
            archive.add(fmt::format("saves/{}", manifest.saves.size()), save.bytes, unix_seconds(save.modified));
        std::string digest = TRY(add_installed_file(archive, member, save, path, words, go_on));
        manifest.saves.push_back({TRY(slash_path(save.path)), std::move(digest), save.bytes});
    }
    return {};
}

// Comes last in the archive, since the digests of the saves are known only once they were copied.
// The record is written to text once, and the digest is taken from that same text.
Result<> add_manifest(ZipWriter& archive, const PortableManifest& manifest) {
    const auto record = json::write(manifest);
    if (!record) return fail("Could not write the portable manifest.");
    if (record->size() > largest_backup_record) return fail("The portable manifest is too large.");
    if (!archive.add(std::string(portable_record), *record) ||
        !archive.add(std::string(portable_digest), text_of(sha256(*record))))
        return fail("Could not save the portable verification record.");
    return {};
}

// Installs the game into the new folder `target`, as a download would.
Result<InstalledVersion> install_publisher_files(const downloads::Job& job, const std::vector<Path>& staged,
                                                 const Path& target, const files::GoOn& go_on) {
    // Staged files and expected members are matched by position, so both must keep the order of
    // publisher_members.
    const auto expected = publisher_members(job);
    if (staged.size() != expected.size()) return fail("The portable backup is missing a reviewed publisher file.");
    for (std::size_t i = 0; i < staged.size(); ++i)
        if (files::kind_of(staged[i]) != files::Kind::file ||
            TRY(files::sha256_file(staged[i], go_on)) != expected[i].sha256)
            return fail("A portable publisher file failed SHA-256 verification.");
    // The installation's own progress isn't counted; go_on gets 0 bytes and is asked only whether
    // to continue.
    const auto install =
        TRY(downloads::stage_install(job, staged, target, [&](std::uint64_t, std::uint64_t) { return go_on(0); }));
    TRY(files::validate_windows_executable(install.executable));
    return downloads::installed_version(job, target, target, install);
}

Result<std::string> back_up(const BackupWork& work, GameWork& told, net::Client& client, const std::string& game,
                            const Path& destination) {
    const InstalledVersion package = TRY(find_managed_installation(*TRY(work.store.lock()), game));
    const auto job = TRY(downloads::portable_reference_job(game, package));
    const Path folder = TRY(check_backup_place(destination, package.root, words));
    const std::string_view interrupted = "The portable backup was interrupted.";
    // The total isn't known before the saves are found, so this first count starts with 0.
    const auto saves = TRY(find_saves(package, told.count(0, interrupted)));
    std::uint64_t bytes = TRY(backup_size(saves));
    if (__builtin_add_overflow(bytes, job.total, &bytes)) return fail("The backup size could not be calculated.");
    TRY(files::ensure_free_space(folder, bytes, "the portable backup"));

    // With 900 MB of packages and 100 MB of saves, the disk needs 1,000 MB but the progress runs
    // to 2,000 MB.
    const auto go_on = told.count(2 * bytes, interrupted);    // everything is read back afterwards
    // Both the saves and the record refer to this one object: add_saves fills in its list, and
    // add_manifest writes it out afterwards.
    PortableManifest manifest{.game = game, .package = without_computer(package)};
    TRY(write_backup(
        work.store, folder, destination, words,
        [&](ZipWriter& archive) -> Result<> {
            TRY(require_download_window(work.store));
            std::vector<ZipWriter::Member*> packages;
            // The members are added now and filled last. Their addresses are kept while add_saves
            // adds more, so the writer has to leave its members in place.
            for (auto& file : publisher_members(job)) packages.push_back(&archive.add(file.path, file.bytes));
            // The saves are copied while the game is still held. Only after that may it be left,
            // as the packages come from the network and not from its folder.
            TRY(add_saves(archive, manifest, package.root, saves, go_on));
            TRY(told.leave_game());                           // the packages may take an evening
            TRY(fetch_publisher_files(archive, packages, job, work.store, client, told, go_on));
            return add_manifest(archive, manifest);
        },
        [&](const Path& written) -> Result<> {
            // Opens the written file like any other portable backup. Without a target, both calls
            // only read and compare.
            const auto backup = TRY(PortableArchive::open(written));
            TRY(backup.copy_publisher_files(go_on));
            return backup.copy_saves(go_on);
        }));
    return fmt::format("Verified the portable publisher files and {} local saves.", saves.size());
}

Result<std::string> restore(const BackupWork& work, GameWork& told, const PortableArchive& backup) {
    const std::string& game = backup.manifest.game;
    const Path folder = TRY(downloads::game_install_folder(*TRY(work.store.lock()), game));
    const std::uint64_t bytes = TRY(backup.bytes());
    const auto staging = TRY(stage_restore(work.store, folder, bytes,
                                           {.name = "tolvu-portable-restore-",
                                            .what = "the portable restore",
                                            .unmade = "Could not open a portable staging folder."}));

    // The packages are read once more when they are installed.
    const auto go_on = told.count(bytes + backup.job.total, "The game restore was interrupted.");
    const auto packages = TRY(backup.copy_publisher_files(go_on, &staging.path));
    // The game gets a folder of its own beside the packages, so that activating it doesn't take
    // them along.
    const Path staged = staging.path / "game";
    InstalledVersion installed = TRY(install_publisher_files(backup.job, packages, staged, go_on));
    // If the packages bring the path of one of 12 saves, 11 remain and the restore is refused.
    // This must come before the saves are copied into the same folder.
    if (files_outside_package(backup.manifest.saves, installed).size() < backup.manifest.saves.size())
        return fail("A portable save conflicts with a publisher file.");
    TRY(backup.copy_saves(go_on, &staged));
    // Reached only when the game and its saves are complete in staging; until then the game's own
    // folder isn't written to.
    const std::string title =
        TRY(activate_restored_installation(work.store, game, folder, staged, std::move(installed), go_on));
    return fmt::format("Restored {} from verified publisher files with {} saves.", title, backup.manifest.saves.size());
}

}

Result<std::string> create_portable_backup(const BackupWork& work, net::Client& client, const std::string& game,
                                           const Path& destination) {
    const auto told = TRY(work.begin(WorkKind::backup, game));
    // The result goes through `end` whether it is a success or an error, so the work is concluded
    // either way.
    return told->end(back_up(work, *told, client, game, destination));
}

Result<std::string> restore_portable_backup(const BackupWork& work, const Path& chosen) {
    // Opened before the work begins, because only the manifest says which game the work is for.
    const PortableArchive backup = TRY(PortableArchive::open(chosen));
    const auto told = TRY(work.begin(WorkKind::restore, backup.manifest.game));
    return told->end(restore(work, *told, backup));
}

}
