#pragma once
#include "core/core.h"
#include "library/records.h"

// Beside the settled OpenTTD, which is the game's ordinary installation, the player can have its next version, for
// testing. It lies in a folder of its own in the game's, keeps its own settings and saves, and counts only while the
// player chose it.
namespace engines::openttd {

using files::Path;

struct TestingRelease {
    std::string version;
    std::uint64_t download_bytes = 0;                         // with its graphics
    std::string source;                                       // the page that tells of it
    static const json::Record table;
};
Result<TestingRelease> offered_testing_release(const Core& core);

// The answers are sentences for the player.
Result<std::string> use_testing(Store& store);
Result<std::string> use_stable(Store& store);
Result<std::string> remove_testing(Store& store);             // its settings and saves stay

Path testing_root(const Path& game_folder, std::uint64_t asset);     // a new name for an installation

// The library entry as Play starts it while Testing is chosen. What did not change since `read_testing_ahead` is not
// read again.
Result<library::Entry> testing_entry(const Core& core, const library::Entry& entry);
void read_testing_ahead(const library::InstalledVersion& version);

}
