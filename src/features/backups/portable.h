#pragma once
#include "backups/backup.h"
#include "net/client.h"

// Carries an installed game to another computer, as far as somebody has reviewed its very build: its packages are
// fetched again from their publisher, and the player's saves join them.
namespace backups {

// Each answers what to tell the player.
Result<std::string> create_portable_backup(const BackupWork& work, net::Client& client, const std::string& game,
                                           const Path& destination);
Result<std::string> restore_portable_backup(const BackupWork& work, const Path& chosen);

}
