#pragma once
#include "core/core.h"
#include "library/records.h"
#include "preferences/records.h"

// The whole library in one file: to keep, or to carry to another computer.
namespace backups {

struct LibraryBackup {
    std::uint32_t version = 1;
    std::vector<std::shared_ptr<const library::Entry>> entries;
    preferences::PreferencesDocument preferences;
    static const json::Record table;
};

// False when the player cancels.
Result<bool> export_backup(shell::Shell& shell, Store& store);
// Adds what this computer lacks and changes nothing that is there. Games come back as programs that are still the same
// on this computer. Answers a sentence that sums up.
Result<std::string> import_backup(shell::Shell& shell, Store& store, std::stop_token stop);

}
