#pragma once
#include "backups/backup_archive.h"
#include "storage/game_work.h"

// The player saves a game's files into one archive, and brings them back beside what is there.
namespace backups {

// What backups and restores work with.
struct BackupWork {
    Store& store;
    shell::Shell& shell;
    const platform::Vault& vault;
    std::stop_token ending;                                   // of the program

    Result<std::unique_ptr<storage::GameWork>> begin(storage::WorkKind kind, const std::string& game) const {
        return storage::GameWork::begin(store, shell, kind, game, ending);
    }
};

// The installed version that a backup of the game holds.
Result<library::InstalledVersion> find_managed_installation(const Core& core, std::string_view game);

// Each answers what to tell the player. The archive bears its name only once it was read back and proven.
Result<std::string> create_game_file_backup(const BackupWork& work, const std::string& game, const Path& destination);
Result<std::string> restore_game_file_backup(const BackupWork& work, const Path& chosen);

}
