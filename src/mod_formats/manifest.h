#pragma once
#include "json/table.h"
#include "mod_formats/pack_archive.h"

namespace mod_formats {

struct ModVersion {
    std::uint16_t major = 0, minor = 0, patch = 0;            // all zeros: none
    auto operator<=>(const ModVersion&) const = default;
    std::string text() const;                                 // "1.2.3"
};
// Three numbers; what follows "-" or "+" behind the last one does not count.
std::optional<ModVersion> parse_mod_version(std::string_view text);

struct ModDependency {
    std::string id;
    ModVersion least;
    bool operator==(const ModDependency&) const = default;
};
std::optional<ModDependency> parse_mod_dependency(std::string_view text);        // "some_mod" or "some_mod:1.2.3"

// `mod.json`, by which a mod describes itself.
struct ModManifest {
    struct Nothing { static const json::Record table; };
    struct List : std::variant<std::vector<std::string>, Nothing> {              // an empty one may be written as {}
        using variant::variant;
        std::vector<std::string> items() const;
        static const json::Choice table;
    };
    std::string id;
    std::optional<std::string> version, minimum_raradu_version, game_id, display_name;
    std::optional<std::vector<std::string>> authors;
    List dependencies, optional_dependencies;
    static const json::Record table;
};

// A manifest whose versions and dependencies make sense.
struct CheckedManifest {
    std::string id;
    std::vector<ModDependency> dependencies;
    std::optional<std::string> display_name, game_id;
    ModVersion version, minimum_game_version;
    bool is_complete = false;                                 // only then does it count for other mods
};
std::optional<CheckedManifest> check_manifest(ModManifest manifest);
Result<CheckedManifest> read_manifest(std::string_view text);

// Textures need no manifest: the pack's file name stands for the id then.
enum class PackKind : std::uint8_t { mod, textures };
PackKind kind_of_pack(const Path& path);                      // by its extension

Result<CheckedManifest> read_pack_manifest(const PackArchive& pack, const Path& path, PackKind kind);
Result<std::string> read_pack_mod_id(const Path& path);

// Of a mod that is a folder; nothing when it has no manifest, or is a link.
struct FolderManifest {
    CheckedManifest manifest;
    files::Look look;                                         // of the manifest's file
};
Result<std::optional<FolderManifest>> read_folder_manifest(const Path& folder);

}
