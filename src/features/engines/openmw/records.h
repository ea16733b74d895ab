#pragma once
#include "files/files.h"
#include <map>
#include <vector>

namespace json { struct Record; }

// What the launcher remembers of OpenMW's mods: profiles, which choose mods, and the packages that were imported.
namespace engines::openmw {

using files::Path;

// A mod in a profile.
struct Choice {
    std::string id;                                           // of its package
    std::optional<std::string> version;                       // of the package; without one it cannot be played
    bool enabled = false;
    std::optional<std::vector<std::string>> plugins;          // those to load; without a list, all that the package has
    bool operator==(const Choice&) const = default;
    static const json::Record table;
};

struct Profile {
    std::string id, name, game_id;
    std::vector<Choice> mods;                                 // in the order in which they load
    bool operator==(const Profile&) const = default;
    static const json::Record table;
};

struct FileRecord {
    std::string path;                                         // "/" between folders, spelled as in the archive
    std::uint64_t bytes = 0;
    std::string sha256;
    bool operator==(const FileRecord&) const = default;
    static const json::Record table;
};
std::vector<std::string_view> paths_of(const std::vector<FileRecord>& files);

// Imported data, which never changes: its folder below "packages" is named by `archive_sha256`.
struct Package {
    std::string id, title, game_id, version, archive_sha256;
    std::string data_root;                                    // the folder in the package that the engine reads, or ""
    std::vector<FileRecord> files;
    std::map<std::string, std::vector<std::string>> plugins;  // at the top of the data root, each with its masters
    std::vector<std::string> archives;                        // the same for BSA archives
    bool operator==(const Package&) const = default;
    static const json::Record table;
};

struct Registry {
    std::uint64_t revision = 0;                               // one more with each time that it is written
    std::vector<Profile> profiles;
    std::map<std::string, Package> packages;                  // by mod
    std::map<std::string, std::vector<Package>> history;      // earlier versions, the oldest first
    std::map<std::string, Path> data_paths;                   // each profile's folder of the game's own data
    static const json::Record table;
};

// A set of data in an archive, which the player may choose.
struct Component {
    std::string id, label;
    std::vector<std::string> files, plugins;                  // below its data root
    bool operator==(const Component&) const = default;
    static const json::Record table;
};

// What an archive has to offer.
struct Plan {
    std::string token, title, format;
    std::vector<Component> components;
    std::vector<std::string> warnings;
    std::uint64_t skipped_files = 0;
    std::string profile_id;
    std::optional<std::string> mod_id;                        // that the import replaces or repairs
    std::vector<std::string> taken;                           // components of which that mod was made, if it is known
    bool operator==(const Plan&) const = default;
    static const json::Record table;
};

// A plan that waits for the player, with the files that were taken out of the archive.
struct Pending {
    Plan plan;
    std::string source_sha256;
    std::vector<FileRecord> files;
    std::string profile_id;
    std::optional<std::string> mod_id;
    std::uint64_t revision = 0;                               // of the registry when it was prepared
    static const json::Record table;
};

}
