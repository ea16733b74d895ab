/*
 * Backs up an installed game into one archive and restores such an archive as an installation. A
 * backup lists the files, writes them with their digests, adds a manifest and a proof of it, and
 * reads the finished archive back. A restore opens the archive with its proof, unpacks it into a
 * staging folder while checking it, and only then activates the result. Both report through a
 * GameWork, whose counter also lets them be interrupted, and take the library lock only for short
 * steps, not while files are copied.
 */
#include "backups/backup.h"
#include "backups/new_backup.h"
#include "backups/restore.h"
#include "base/parallel.h"
#include "downloads/checks.h"
#include "downloads/install_request.h"
#include "files/installed_files.h"
#include "json/read.h"
#include "library/document.h"
#include "storage/files_in_use.h"
#include "storage/state.h"
#include <fmt/format.h>

namespace backups {

using namespace storage;

namespace {

using archive::ZipWriter;
using library::InstalledVersion;

constexpr BackupWords words{
    .name = "tolvu-backup-",
    .no_folder = "Choose a folder for the backup.",
    .in_game = "Choose a backup folder outside the game installation.",
    .unclear = "Could not check the backup destination.",
    .taken = "A file already uses that name. Choose a new backup file.",
    .unopened = "An installed game file could not be opened.",
    .changed = "A game file changed during backup. Close other tools and try again.",
    .uncreated = "Could not create a temporary backup file.",
    .unfinished = "Could not finish writing the game backup.",
    .unflushed = "Could not flush the game backup.",
    .unnamed = "Could not save the verified backup. Choose a new file name."};

// The package comes by value because its paths are changed here: the executable becomes relative
// and the root is cleared, so the manifest does not depend on where the game was installed. An
// executable at /g/release-1/bin/a.exe with the root /g/release-1 is recorded as bin/a.exe.
Result<Backup> describe(const std::string& game, InstalledVersion package, const files::InstalledListing& found) {
    const auto program = files::path_inside(package.root, package.executable);
    if (!program || program->empty()) return fail("The executable is outside its installed package.");
    package.executable = *program;
    package.root.clear();
    Backup backup{.game = game, .package = std::move(package)};
    // The listing may hold the root itself as an empty path, which needs no record.
    for (auto& folder : found.folders) if (!folder.empty()) backup.folders.push_back(TRY(slash_path(folder)));
    // The digest stays empty until fill has read the file. The order of found.files is kept, and
    // fill relies on it.
    for (auto& file : found.files) backup.files.push_back({TRY(slash_path(file.path)), "", file.bytes});
    return backup;
}

// All files, the manifest with their digests, and its proof.
Result<> fill(ZipWriter& archive, Backup& backup, const Path& root, const files::InstalledListing& found,
              const platform::Vault& vault, const files::GoOn& go_on) {
    std::vector<ZipWriter::Member*> members;
    // The members are added one by one before the parallel part, so that index i means the same
    // file in members, found.files and backup.files.
    for (auto& file : found.files)
        members.push_back(&archive.add("game/" + file.path, file.bytes, unix_seconds(file.modified)));
    TRY(in_parallel(members.size(), [&](std::size_t i) -> Result<> {
        const auto& file = found.files[i];
        // Each task writes only the digest of its own index, so the tasks need no lock among
        // themselves.
        backup.files[i].sha256 =
            TRY(add_installed_file(archive, *members[i], file, root / file.path, words, go_on));
        return {};
    }, files_at_once));
    // A second scan must equal the first. It notices files that were added or removed meanwhile,
    // which the reading of the listed files alone would miss.
    if (TRY(files::scan_installed_files(root, go_on)) != found)
        return fail("The game folder changed during backup. Close other tools and try again.");

    // Has to wait until here, because the digests are complete only after all files have been
    // read.
    TRY(validate_backup_manifest(backup));
    const auto record = json::write(backup);
    if (!record) return fail("Could not record the backup contents.");
    if (record->size() > largest_backup_record) return fail("The game backup contains too many file records.");
    // The proof covers the exact bytes of the record, so the same string must go into the archive;
    // writing the JSON anew after this could break the match.
    const auto proof = prove_backup(vault, *record);
    if (!proof) return fail("Windows could not protect the backup verification record.");
    if (!archive.add(std::string(backup_record), *record)) return fail("Could not write the backup manifest.");
    if (!archive.add(std::string(backup_proof), *proof)) return fail("Could not write the backup verification record.");
    return {};
}

// A sentence on the other versions of the game in which it still saves, if there are any.
Result<std::string> tell_of_other_versions(Store& store, const std::string& game, const InstalledVersion& package,
                                           const files::GoOn& go_on) {
    auto core = TRY(store.lock());
    const Path data_folder = core->data_folder;
    const auto entry = core->library->share(game);            // outlasts the lock
    // The lock is given back before the disk is searched, so that other work does not wait for it.
    // From here on only the copied path and the shared entry may be used.
    core.release();
    std::vector<EarlierVersion> others;
    files::Failure failure;
    // An error while listing ends the loop without a message; the versions found until then are
    // still looked at.
    for (std::filesystem::directory_iterator folder(package.root.parent_path(), failure), end;
         !failure && folder != end; folder.increment(failure))
        if (folder->path() != package.root && folder->path().filename().native().starts_with("release-"))
            others.push_back({folder->path()});
    if (entry)
        for (auto* version : library::recorded_versions(*entry))
            for (auto& other : others) if (other.root == version->root) other.program = program_in(*version);

    const InstalledVersion* const present[] = {&package};
    const auto in_use = TRY(find_files_in_use(others, present, data_folder, go_on));
    std::vector<std::string> named;
    // The answer at index i belongs to others[i]; an empty one means that the present version does
    // not use that folder.
    for (std::size_t i = 0; i < others.size(); ++i) if (!in_use[i].empty()) named.push_back(others[i].root);
    if (named.empty()) return "";
    return fmt::format(" Its settings name {}, too: what it saves there is not in the backup.",
                       fmt::join(named, " and "));
}

// The order matters: the place is checked and the files are listed before anything is written, and
// the size from that listing sets both the progress total and the free space asked for.
Result<std::string> back_up(const BackupWork& work, GameWork& told, const std::string& game, const Path& destination) {
    // The package is a copy, so the lock need not last beyond this statement.
    const InstalledVersion package = TRY(find_managed_installation(*TRY(work.store.lock()), game));
    const Path root = package.root, folder = TRY(check_backup_place(destination, root, words));
    const std::string_view interrupted = "The game backup was interrupted.";
    // The total is 0 because the size is not known before this scan.
    const auto found = TRY(files::scan_installed_files(root, told.count(0, interrupted)));
    const std::uint64_t bytes = TRY(backup_size(found.files));
    // For 300 MB of files the total is 600 MB: one pass to write them and one to check them.
    const auto go_on = told.count(2 * bytes, interrupted);    // everything is read back afterwards
    Backup backup = TRY(describe(game, package, found));
    TRY(files::ensure_free_space(folder, bytes, "the game backup"));

    TRY(write_backup(
        work.store, folder, destination, words,
        [&](ZipWriter& archive) { return fill(archive, backup, root, found, work.vault, go_on); },
        [&](const Path& written) -> Result<> {
            // Opens the written file anew and goes through the same BackupArchive::open that a
            // restore uses, so a file that could not be restored for its manifest or proof fails
            // now. The same counter goes on for the second half.
            auto file = files::open(written);
            if (!file) return fail("Could not reopen the backup for verification.");
            return TRY(BackupArchive::open(std::move(*file), work.vault)).check_files(go_on);
        }));
    // The backup is complete by now, so a failed search for other versions only leaves out the
    // extra sentence.
    return fmt::format("Backed up and verified {} game files.{}", backup.files.size(),
                       tell_of_other_versions(work.store, game, package, go_on).value_or(""));
}

Result<std::string> restore(const BackupWork& work, GameWork& told, const BackupArchive& backup) {
    const std::string& game = backup.manifest.game;
    // The target folder comes from the game named in the manifest, not from where the backup file
    // lies.
    const Path folder = TRY(downloads::game_install_folder(*TRY(work.store.lock()), game));
    const auto staging = TRY(stage_restore(work.store, folder, backup.bytes(),
                                           {.name = "tolvu-restore-",
                                            .what = "the restored game",
                                            .unmade = "Could not create a staging folder for the restored game."}));
    const Path staged = staging.path / "game";
    // make_folders returns an error code, so a true value means failure.
    if (files::make_folders(staged)) return fail("Could not create the restored game folder.");
    const auto go_on = told.count(backup.bytes(), "The game restore was interrupted.");
    // Given a folder, the check also unpacks the files into it; in back_up it gets none and only
    // reads.
    TRY(backup.check_files(go_on, &staged));

    // Undoes what describe did to the executable: bin/a.exe becomes a path below the staged
    // folder. The root is still empty when the package is handed on.
    InstalledVersion package = backup.manifest.package;
    package.executable = TRY(files::join_archive_entry(staged, TRY(slash_path(package.executable))));
    const std::string title =
        TRY(activate_restored_installation(work.store, game, folder, staged, std::move(package), go_on));
    return fmt::format("Restored {} and verified {} game files. Existing game folders were kept.", title,
                       backup.manifest.files.size());
}

}

Result<InstalledVersion> find_managed_installation(const Core& core, std::string_view game) {
    const auto* entry = core.library->find(game);
    if (!entry) return fail("Install this game first.");
    // The current managed version comes first; a version under test counts only when there is no
    // managed one.
    const InstalledVersion* version = entry->now.managed ? &entry->now.managed->current
                                    : entry->testing ? &entry->testing->version : nullptr;
    if (!version) return fail("This installation is managed outside Tolvu.");
    // Both calls serve as checks here: their failure ends the search, and the recorded version is
    // returned as it stands.
    TRY(resolve_installation_root(core.storage->locations, game, *version));
    TRY(downloads::check_recorded_package(game, *version));
    // Returns a copy, because the pointer leads into the library, which may change once the caller
    // gives up the lock.
    return *version;
}

Result<std::string> create_game_file_backup(const BackupWork& work, const std::string& game, const Path& destination) {
    const auto told = TRY(work.begin(WorkKind::backup, game));
    // The outcome passes through end whether it is a success or an error, so the work that began
    // above is also closed after a failure.
    return told->end(back_up(work, *told, game, destination));
}

Result<std::string> restore_game_file_backup(const BackupWork& work, const Path& chosen) {
    TRY(files::check_library_folder(chosen));
    auto file = files::open(chosen);
    if (!file) return fail("Could not open the game backup.");
    // The archive is opened before the work begins, because only its manifest tells which game the
    // work is for. An archive that does not open therefore returns its error without any work
    // having begun.
    const BackupArchive backup = TRY(BackupArchive::open(std::move(*file), work.vault));
    const auto told = TRY(work.begin(WorkKind::restore, backup.manifest.game));
    return told->end(restore(work, *told, backup));
}

}
