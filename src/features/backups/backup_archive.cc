/*
 * Reads back the archive of a game's files and decides whether it may be used. BackupArchive::open
 * takes the manifest and the proof out of the zip, compares the sealed digest, and only then
 * parses the manifest and holds it against the archive's entries. check_files afterwards sends
 * each listed file through check_member, several at once, either to compare digests or to write
 * the files out as well. Names go through checked_name and lower_case before they are compared, so
 * every lookup in the manifest must use the same form of key.
 */
#include "backups/backup_archive.h"
#include "base/about.h"
#include "base/digest.h"
#include "base/parallel.h"
#include "base/text.h"
#include "downloads/checks.h"
#include "downloads/user_files.h"
#include "files/guards.h"
#include "json/read.h"
#include "storage/counted_copy.h"
#include <algorithm>
#include <set>
#include <unordered_map>

namespace backups {

using namespace storage;

using json::required;

constinit const json::Record Backup::table = {"Backup", json::strict, {
    required("version", &Backup::version),
    required("game", &Backup::game),
    required("package", &Backup::package),
    required("folders", &Backup::folders),
    required("files", &Backup::files)}};

namespace {

// Sealing and opening a proof both pass this text, so the two calls must keep using the same one.
constexpr std::string_view purpose = "Tolvu game-file backup 01";

// The name as it is checked and written again.
Result<std::string> checked_name(std::string_view name) { return slash_path(TRY(files::archive_entry_path(name))); }

}

// Turns `bin\game.exe` into `bin/game.exe`. Text that is not valid UTF-8 is refused before
// anything is replaced.
Result<std::string> slash_path(const Path& path) {
    std::string text = path.native();
    if (!is_valid_utf8(text)) return fail("A game file has an unsupported name.");
    std::ranges::replace(text, '\\', '/');
    return text;
}

// Names are compared as Windows does.
Result<> validate_backup_manifest(const Backup& backup) {
    const auto& package = backup.package;
    if (backup.version != 1 || !package.root.empty()) return fail("This game backup format is unsupported.");
    // The program's path gets the same form as the keys below: `Bin\Game.EXE` is looked up as
    // `bin/game.exe`.
    const std::string program = lower_case(TRY(checked_name(TRY(slash_path(package.executable)))));
    // Folders and files share this set, so `Data` and `data` conflict even when one is a folder
    // and the other a file. A name must also come out of checked_name exactly as it went in.
    std::set<std::string> names;
    for (auto& folder : backup.folders)
        if (TRY(checked_name(folder)) != folder || !names.insert(lower_case(folder)).second)
            return about(folder, fail("The game backup contains conflicting folder names."));
    // Points into `backup.files`, which stays unchanged while this function runs.
    std::unordered_map<std::string, const files::OwnedFile*> found;
    for (auto& file : backup.files) {
        std::string key = lower_case(file.path);
        if (TRY(checked_name(file.path)) != file.path || !names.insert(key).second)
            return about(file.path, fail("The game backup contains conflicting file names."));
        found.emplace(std::move(key), &file);
    }

    bool has_program = false;
    // Each file of the package must be in the backup with the same size and digest, settings files
    // excepted. The reverse isn't asked: files that the package doesn't list, such as saves, may
    // be there too.
    for (auto& file : package.files) {
        const std::string key = lower_case(TRY(checked_name(file.path)));
        has_program = has_program || key == program;
        if (downloads::is_settings_file(file.path)) continue; // the player may have changed or removed it
        const auto kept = found.find(key);
        if (kept == found.end() || kept->second->bytes != file.bytes || kept->second->sha256 != file.sha256)
            return about(file.path, fail("The installed package has missing or changed program files. Repair it in "
                                         "Tolvu before backing it up."));
    }
    // The program must be listed by the package and also lie in the backup. The first alone would
    // let a program through that counts as a settings file and was skipped above.
    if (!has_program || !found.contains(program) || !program.ends_with(".exe"))
        return fail("The game backup is missing its verified Windows executable.");
    return {};
}

// Only the digest is sealed, so the proof stays small while the manifest may grow to its own
// limit.
std::optional<std::string> prove_backup(const platform::Vault& vault, std::string_view record) {
    return vault.seal(text_of(sha256(record)), purpose);
}

// The size that the entry declares is held against the limit before any content is read, so an
// oversized member costs no memory.
Result<std::string> read_backup_member(const archive::Zip& zip, std::string_view name, std::uint64_t limit) {
    const auto* entry = zip.find(name);
    if (!entry) return fail("The game backup is missing its verification record.");
    if (entry->is_folder() || entry->size > limit) return fail("The game backup verification record is invalid.");
    const auto source = zip.read(*entry);
    auto content = source ? archive::read_rest(*source, entry->size) : std::nullopt;
    if (!content) return fail("The game backup record could not be read.");
    return *std::move(content);
}

Result<> check_member(const archive::Zip& zip, std::string_view name, const files::OwnedFile& expected,
                      const MemberWords& words, const files::GoOn& go_on, const Path* target) {
    const auto* entry = zip.find(name);
    if (!entry) return fail(words.missing);
    // Method 0 means stored without compression in the ZIP format; a compressed member is refused
    // even if its content would match.
    if (entry->is_folder() || entry->is_link() || entry->size != expected.bytes || entry->method != 0)
        return fail(words.unexpected);
    // Without a target, `made` and `write` stay empty and the member is only read and hashed.
    files::File made;
    WritePiece write;
    if (target) {
        auto created = files::create(*target, true);
        if (!created) return fail(words.uncreated);
        made = std::move(*created);
        write = [&](std::uint64_t, std::span<const std::byte> piece) { return !made.write(piece); };
    }
    const auto source = zip.read(*entry);
    const auto read = [&](std::span<std::byte> into) { return source ? source->read(into) : std::nullopt; };
    // The digest is known only after the last piece. With a target, wrong content may already lie
    // there when this fails, so the target must be a place that the caller can throw away.
    if (TRY(copy_counted(read, expected.bytes, write, go_on)).sha256 != expected.sha256) return fail(words.changed);
    // Comes after the last write, which would otherwise replace the time again.
    if (made && entry->modified) made.set_modified(*entry->modified);
    return {};
}

Result<BackupArchive> BackupArchive::open(files::File file, const platform::Vault& vault) {
    const auto input = archive::Input::of(std::move(file));
    auto zip = input ? archive::Zip::open(*input) : std::nullopt;
    if (!zip) return fail("This file is not a supported Tolvu game backup.");
    const std::string record = TRY(read_backup_member(*zip, backup_record, largest_backup_record));
    const auto proof = vault.open(TRY(read_backup_member(*zip, backup_proof, largest_backup_proof)), purpose);
    if (!proof) return fail("Use the Windows user and PC that created this Tolvu backup.");
    // Must stay ahead of the parsing: until the digests agree, the record is only text from a file
    // that the player chose.
    if (std::string_view(*proof) != text_of(sha256(record)))
        return fail("The backup manifest failed its integrity check.");
    auto manifest = json::read<Backup>(record);
    if (!manifest) return fail("The game backup manifest could not be read.");
    // The two are the manifest and the proof: with 10 files listed, the archive must hold exactly
    // 12 entries.
    if (zip->entries().size() != manifest->files.size() + 2)
        return fail("The game backup contains unrecorded members.");
    TRY(validate_backup_manifest(*manifest));
    TRY(backup_size(manifest->files));
    TRY(downloads::check_recorded_package(manifest->game, manifest->package));
    return BackupArchive{*std::move(zip), *std::move(manifest)};
}

// open refuses a sum that overflows, so an opened archive never falls back to 0 here while its
// manifest is unchanged.
std::uint64_t BackupArchive::bytes() const { return backup_size(manifest.files).value_or(0); }

Result<> BackupArchive::check_files(const files::GoOn& go_on, const Path* target) const {
    if (target)
        for (auto& folder : manifest.folders)
            if (files::make_folders(TRY(files::join_archive_entry(*target, folder))))
                return fail("Could not create a folder during restore.");

    constexpr MemberWords words{.missing = "The backup is missing a game file.",
                                .unexpected = "A backup member has an unexpected format or length.",
                                .uncreated = "Could not create a game file during restore.",
                                .changed = "A game file in the backup failed SHA-256 verification."};
    // The workers finish in no fixed order, which is why the folders are made before. Each takes
    // its own index, and the manifest's names are unique, so no two write the same file.
    TRY(in_parallel(manifest.files.size(), [&](std::size_t i) -> Result<> {
        const files::OwnedFile& file = manifest.files[i];
        const std::string name = "game/" + file.path;
        if (!target) return check_member(zip, name, file, words, go_on);
        const Path path = TRY(files::join_archive_entry(*target, file.path));
        return check_member(zip, name, file, words, go_on, &path);
    }, files_at_once));
    // One flush after all files, so that success is answered only once they were sent to the disk.
    if (target && files::flush_disk(*target)) return fail("Could not flush a restored game file.");
    return {};
}

}
