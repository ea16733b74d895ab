#pragma once
#include "catalogue/records.h"
#include "files/guards.h"
#include "files/owned_file.h"
#include <map>
#include <memory>
#include <set>

// What the player has: `library-v1.json`, and the form in which its parts travel in backups.
namespace library {

using files::OwnedFile, files::Path;

enum class UpdateMode : std::uint8_t { manual, on_launch, automatic, priority };
enum class DuringPlay : std::uint8_t { inherit, allow, pause };

// How updates of a game are taken.
struct UpdatePolicy {
    UpdateMode mode = UpdateMode::manual;
    bool hold = false;                                        // stay with the installed version
    DuringPlay during_play = DuringPlay::inherit;             // what becomes of its downloads while a game is played
    bool operator==(const UpdatePolicy&) const = default;
    static const json::Record table;
};
inline constexpr std::string_view hold_reason =
    "This installed version is held. Turn off the hold in Update policy to switch versions.";

// One installed release of a game.
struct InstalledVersion {
    Path root;
    Path executable;                                          // inside `root`
    std::string version;
    std::uint64_t release_id = 0, asset_id = 0;
    std::string asset_name, asset_url, release_url;
    std::string digest;                                       // of the package
    std::string integrity_source;                             // who said so
    std::optional<catalogue::Dependency> dependency;
    bool data_prepared = false;                               // the player's original data has been set up in it
    // When the player's files in it came from a backup or from a folder of his own, in Unix ms; 0 for never. Versions
    // that follow one another hand them on, and this with them: copies with another date have other files.
    std::uint64_t restored_at = 0;
    bool restored = false;                                    // what older launchers wrote of it, until it is read
    std::uint64_t archive_bytes = 0;
    std::uint64_t bytes = 0;                                  // installed
    std::vector<OwnedFile> files;
    static const json::Record table;
};

Path program_in(const InstalledVersion& version);             // below `root`; empty when it is not known
// With this the names of the folders begin in which copies of its package lie, wherever the game is.
std::string folder_name_start(const InstalledVersion& version);

struct ManagedInstallation {
    InstalledVersion current;
    std::vector<InstalledVersion> previous;                   // at most 3, newest first
    static const json::Record table;
};

// A build for testing beside the regular installation.
struct TestingInstallation {
    InstalledVersion version;
    bool selected = false;                                    // it is the one that Play starts
    static const json::Record table;
};

// A program, and how it starts.
struct Target {
    Path executable;
    std::string sha256;
    std::vector<std::string> arguments;
    std::optional<Path> working_directory;
    std::string version_label;
    std::optional<ManagedInstallation> managed;               // none: the player imported the program
    // From a library backup, which may be somebody else's: the arguments, and the working folder with the relocated
    // roots. They hold for this program and for no other one.
    bool merged_arguments = false, merged_folders = false;
    static const json::Record table;
};

struct Entry {
    std::string game_id;                                      // "custom-…" for a program that the player added
    std::string title;
    std::uint64_t added_at = 0;
    bool custom = false;
    Target now;                                               // what Play starts
    // Of a game with a setup wizard: the wizard while the game is played, the game while the wizard is.
    std::optional<Target> other;
    std::optional<std::uint64_t> cartridge_arguments_asset;   // the release file whose cartridge the arguments name
    std::optional<TestingInstallation> testing;
    UpdatePolicy updates;
    files::RelocatedRoots relocated_roots;
    std::vector<Path> left_by_repairs;                        // versions with what he had changed, as there was no room
    static const json::Record table;
};

// What the launcher installed for the game, on either side of a setup pair. None: the player imported a program.
const ManagedInstallation* installation(const Entry& entry);
bool plays_testing(const Entry& entry);                       // Play starts that version
// The version that an update replaces: the installed one, or else the one for testing.
const InstalledVersion* version_to_replace(const Entry& entry);
// Whether two copies came from the same package.
bool is_same_version(const InstalledVersion& a, const InstalledVersion& b);
// All versions on disk: the current one, the retained ones, the one for testing.
std::vector<const InstalledVersion*> recorded_versions(const Entry& entry);

// A game that left the library. What the player has in its folders stays there.
struct UninstalledGame {
    Entry entry;                                              // as it was
    std::vector<InstalledVersion> left_behind;                // by earlier uninstalls, newest first, until all came back
    // Versions of which all came back that can: what the player has no more since then, he gave up.
    std::set<Path> settled;
    static const json::Record table;
};
std::vector<const InstalledVersion*> recorded_versions(const UninstalledGame& game);
// Those that the player had last, newest first.
std::vector<const InstalledVersion*> left_by_uninstalls(const UninstalledGame& game);

template <class T> struct Games {
    std::uint32_t version = 1;
    std::map<std::string, std::shared_ptr<const T>, std::less<>> entries;        // by id; shared, so that a copy is cheap
    static const json::Record table;
};
using Document = Games<Entry>;
using UninstalledGames = Games<UninstalledGame>;

}

template <>
inline constexpr json::Spelling json::names<library::UpdateMode>[] = {"manual", "on-launch", "automatic", "priority"};
template <> inline constexpr json::Spelling json::names<library::DuringPlay>[] = {"inherit", "allow", "pause"};
