/*
 * Gathers the command tables of the features into one list and finds a command in it by name. The
 * tables are defined elsewhere; a feature's table counts only if its name stands in the macro.
 */
#include "app/commands.h"
#include <algorithm>

// One for each feature. The same list declares them and fills `all_commands`.
#define TABLES \
    achievement_commands, backup_commands, capture_commands, chart_commands, community_commands, \
    desktop_api_commands, discovery_commands, download_commands, enhancer_commands, launch_commands, \
    layout_commands, library_commands, media_commands, mod_commands, notification_commands, openmw_commands, \
    openttd_commands, overlay_commands, play_commands, preferences_commands, preview_commands, publishing_commands, \
    release_commands, saves_commands, self_update_commands, snapshot_commands, storage_commands, tray_commands, \
    upload_commands, upscaler_commands, web_gaming_commands, website_commands, window_commands, workshop_commands

// The macro expands to names with commas, so this one statement declares every table.
extern const std::span<const commands::Command> TABLES;

namespace app {

std::span<const std::span<const commands::Command>> all_commands() {
    static const std::span<const commands::Command> tables[] = {TABLES};
    return tables;
}

// Searches table by table and answers the first match, as a reference into the table itself. An
// unknown name ends the program.
const commands::Command& command_named(std::string_view name) {
    for (auto table : all_commands())
        if (auto row = std::ranges::find(table, name, &commands::Command::name); row != table.end()) return *row;
    std::terminate();                                         // the program itself asks
}

}
