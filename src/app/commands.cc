#include "app/commands.h"
#include <algorithm>

// One table for each feature.
#define TABLES(each) \
    each(achievement_commands) each(backup_commands) each(capture_commands) each(chart_commands) \
    each(community_commands) each(discovery_commands) each(download_commands) each(enhancer_commands) \
    each(launch_commands) each(library_commands) each(media_commands) each(mod_commands) each(notification_commands) \
    each(openmw_commands) each(openttd_commands) each(overlay_commands) each(play_commands) each(preferences_commands) \
    each(release_commands) each(saves_commands) each(snapshot_commands) each(storage_commands) each(tray_commands) \
    each(upcoming_commands) each(upload_commands) each(upscaler_commands) each(web_gaming_commands) \
    each(website_commands) each(window_commands) each(workshop_commands)

#define DECLARED(table) extern const std::span<const commands::Command> table;
TABLES(DECLARED)

namespace app {

std::span<const std::span<const commands::Command>> all_commands() {
#define LISTED(table) table,
    static const std::span<const commands::Command> tables[] = {TABLES(LISTED)};
    return tables;
}

const commands::Command& command_named(std::string_view name) {
    for (auto table : all_commands())
        if (auto row = std::ranges::find(table, name, &commands::Command::name); row != table.end()) return *row;
    std::terminate();                                         // the program itself asks
}

}
