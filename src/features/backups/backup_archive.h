#pragma once
#include "archive/zip.h"
#include "library/records.h"
#include "platform/vault.h"

// The archive of a game-file backup: every file of an installed version as it lies in its folder, a manifest of them,
// and a proof that only the player who made it can open.
//
//     game/PATH …, backup.json, proof.bin
namespace backups {

using files::Path;

struct Backup {                                               // `backup.json`
    std::uint8_t version = 1;
    std::string game;
    library::InstalledVersion package;                        // without its folder, which the program's path begins in
    std::vector<std::string> folders;
    std::vector<files::OwnedFile> files;
    static const json::Record table;
};

inline constexpr std::string_view backup_record = "backup.json", backup_proof = "proof.bin";
inline constexpr std::uint64_t largest_backup_record = 67'108'864, largest_backup_proof = 8'192;

// The path as archives write it, with "/" between folders.
Result<std::string> slash_path(const Path& path);
// What every manifest must hold, when it is written and when it is read.
Result<> validate_backup_manifest(const Backup& backup);

// The proof of a manifest's text; nothing when it cannot be made.
std::optional<std::string> prove_backup(const platform::Vault& vault, std::string_view record);

// A member's whole content.
Result<std::string> read_backup_member(const archive::Zip& zip, std::string_view name, std::uint64_t limit);

// Reads a member and compares its digest. With `target`, a new file of that name gets its content and its time.
struct MemberWords { const char *missing, *unexpected, *uncreated, *changed; };
Result<> check_member(const archive::Zip& zip, std::string_view name, const files::OwnedFile& expected,
                      const MemberWords& words, const files::GoOn& go_on, const Path* target = nullptr);

// A backup whose manifest was proven and found valid.
struct BackupArchive {
    archive::Zip zip;
    Backup manifest;

    static Result<BackupArchive> open(files::File file, const platform::Vault& vault);
    std::uint64_t bytes() const;                              // of the game's files
    // Reads every file and compares its digest. With a target, the folders and files are made there too.
    Result<> check_files(const files::GoOn& go_on, const Path* target = nullptr) const;
};

// The sum, unless it has no room.
template <class Files> Result<std::uint64_t> backup_size(const Files& files) {
    std::uint64_t total = 0;
    for (auto& file : files)
        if (__builtin_add_overflow(total, file.bytes, &total)) return fail("The backup size could not be calculated.");
    return total;
}

}
