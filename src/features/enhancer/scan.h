#pragma once
#include "enhancer/records.h"
#include "files/files.h"
#include "library/records.h"

// What a game brings to draw its picture, and what can be done about it.
namespace enhancer {

// A game as the library has it, for work that goes on without the library lock.
struct Subject {
    std::string id;
    files::Path executable;
    bool is_managed = false;                                  // its files are the launcher's own
    files::Path data_folder, sdk;
    std::shared_ptr<const library::Document> library;         // with the games whose files are not this one's

    files::Path backups() const { return data_folder / "exe-dlss-backups"; }                  // those of all games
    files::Path pack() const { return data_folder / "experimental-dlss5-pack"; }
};

// Reads every library that a newer one could replace. The settings are left to the caller.
Result<ScanReport> scan_executable(const Subject& game, const files::GoOn& go_on = files::always);

std::string joined(const std::set<std::string>& names);       // "one, other"

}
