#include "app/commands.h"

using Rows = const std::span<const commands::Command>;
extern Rows
    achievement_commands,
    backup_commands,
    capture_commands,
    chart_commands,
    community_commands,
    snapshot_commands,
    discovery_commands,
    download_commands,
    launch_commands,
    library_commands,
    media_commands,
    mod_commands,
    notification_commands,
    openmw_commands,
    openttd_commands,
    overlay_commands,
    play_commands,
    preferences_commands,
    release_commands,
    saves_commands,
    storage_commands,
    tray_commands,
    upcoming_commands,
    upload_commands,
    web_gaming_commands,
    website_commands,
    window_commands,
    workshop_commands;

namespace app {

std::span<const std::span<const commands::Command>> all_commands() {
    static const std::span<const commands::Command> tables[] = {
        achievement_commands,
        backup_commands,
        capture_commands,
            chart_commands,
        community_commands,
        snapshot_commands,
        discovery_commands,
        download_commands,
        launch_commands,
        library_commands,
        media_commands,
        mod_commands,
        notification_commands,
        openmw_commands,
        openttd_commands,
        overlay_commands,
        play_commands,
        preferences_commands,
        release_commands,
        saves_commands,
        storage_commands,
        tray_commands,
        upcoming_commands,
        upload_commands,
        web_gaming_commands,
        website_commands,
        window_commands,
        workshop_commands,
    };
    return tables;
}

}
