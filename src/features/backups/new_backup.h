#pragma once
#include "archive/zip_writer.h"
#include "files/installed_files.h"
#include "storage/counted_copy.h"
#include "storage/unfinished.h"

// A backup on its way to the player's disk: an archive beside its later place, which bears its name only once it was
// read back and proven.
namespace backups {

using files::Path;

// Each kind of backup says in its own words what went wrong.
struct BackupWords {
    storage::ScratchName name;                                // until it is finished
    const char *no_folder, *in_game, *unclear, *taken;        // of the place that the player chose
    const char *unopened, *changed;                           // of a file of the game
    const char *uncreated, *unfinished, *unflushed, *unnamed; // of the archive
};

// The canonical folder of a new backup. It may not lie in the installation, and nothing may have its name.
Result<Path> check_backup_place(const Path& chosen, const Path& installation, const BackupWords& words);

// Puts a file of the game into its member, and answers its digest.
Result<std::string> add_installed_file(const archive::ZipWriter& archive, archive::ZipWriter::Member& member,
                                       const files::InstalledFile& listed, const Path& path, const BackupWords& words,
                                       const files::GoOn& go_on);
std::int64_t unix_seconds(std::filesystem::file_time_type time);

// Adds all members but leaves the end to the caller; and reads the written file.
using FillBackup = std::function<Result<>(archive::ZipWriter&)>;
using ProveBackup = std::function<Result<>(const Path&)>;
Result<> write_backup(Store& store, const Path& folder, const Path& chosen, const BackupWords& words,
                      const FillBackup& fill, const ProveBackup& prove);

}
