#pragma once
#include "library/records.h"
#include "store/document.h"

struct Core;
namespace library { struct State; }

// The folders in which games are installed. The main library lies beside the state files; the player may add more,
// often on other disks. Each of those has a marker file with its id, so that a folder counts only while it is the one
// that was added. In a library, every game has a folder of its own, and every installed version a folder in that.
namespace storage {

using files::Path;

inline constexpr std::string_view main_library = "app";
// In the data folder: settings that some games keep apart from their versions, a folder for each game.
inline constexpr std::string_view application_profiles = "application-profiles";

struct Document {                                             // `storage-locations-v1.json`
    std::string default_location{main_library};               // where new games go
    std::map<std::string, Path, std::less<>> folders;         // by id, without the main library
    static const json::Record table;
};

struct Locations {
    Path main_root;
    Result<store::Document<Document>> stored; // or why it could not be read; the main library works without it
};
Locations load_locations(const Path& data_folder);

// The library's folder, when it can be used now.
Result<Path> resolve_location(const Locations& locations, std::string_view id);
// The id of the library that holds the version. Asks no disk.
Result<std::string> location_of_installation(const Locations& locations, std::string_view game,
                                             const library::InstalledVersion& version);
// The folder of that library, when it can be used now.
Result<Path> resolve_installation_root(const Locations& locations, std::string_view game,
                                       const library::InstalledVersion& version);
// Refuses only while that library's disk is away.
Result<> ensure_connected(const Locations& locations, std::string_view game, const library::InstalledVersion& version);
// Where the game's next version goes: the library that has the game, or else the default one.
Result<Path> resolve_install_root(const Core& core, std::string_view game);

// Makes a library in the folder that the player chose. One that is there already is no failure: it gets back its marker,
// or its place in the list when it lay elsewhere before or `library` has games in it. The refusal of a copy of one that
// is in use has its id as code.
Result<> add_location(Locations& locations, const Path& chosen, const library::State* library = nullptr);
Result<> set_default_location(Locations& locations, const std::string& id);

}
