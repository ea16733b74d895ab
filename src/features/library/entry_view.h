#pragma once
#include "library/records.h"

namespace library {

// A game as the pages show it: how it starts, and what matters of its installation.
struct EntryView {
    std::string game_id, title;
    Path executable;
    std::string sha256;
    std::uint64_t added_at = 0;
    std::vector<std::string> arguments;
    std::optional<Path> working_directory;
    std::string version_label;
    bool custom = false;
    bool managed = false;                                     // Play starts what the launcher installed
    bool has_other_setup_target = false;
    std::optional<std::string> setup_package_version;
    bool can_choose_cartridge = false;
    std::uint64_t installed_bytes = 0;
    std::optional<std::uint64_t> release_id, asset_id;
    std::optional<std::string> package_sha256, dependency_sha256;
    bool data_prepared = false;
    std::vector<std::string> previous_versions;
    std::optional<std::string> earlier_version;               // to which going back leads
    std::optional<std::string> testing_version;
    bool testing_selected = false;
    UpdatePolicy updates;
    std::uint64_t recorded_bytes = 0;                         // what all its versions took
    std::optional<std::string> package_version;               // the player may name the game's own as he likes
    static const json::Record table;
};

EntryView library_entry_view(const Entry& entry);
std::vector<EntryView> library_entry_views(const Document& library);

}
