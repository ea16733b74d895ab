/*
 * Pairs the names of stored documents with the byte limits that belong to them, so that reading
 * and writing take both from one constant. The functions of store want a path and a limit
 * separately: a caller joins name to its folder and hands over limit as it stands. A reader with a
 * smaller limit than the writer's could refuse a document that the program itself wrote. Being
 * inline constexpr, each rule is one object for the whole program and needs no source file.
 */
#pragma once
#include "store/state_file.h"

// Every state file of the program with the most bytes that are read from it and written to it.
namespace store {

// 8'388'608 is 8 × 1024 × 1024 bytes, or 8 MiB. Changing a name abandons the old file:
// load_state_file finds nothing under the new one and returns the default document, without an
// error.
inline constexpr FileRule preferences_file{"preferences-v1.json", 8'388'608};
inline constexpr FileRule storage_locations_file{"storage-locations-v1.json", 131'072};
// 256 MiB, which with library_file is the largest limit here.
inline constexpr FileRule unfinished_file{"unfinished-v1.json", 268'435'456};
inline constexpr FileRule new_storage_location_file{"new-storage-location-v1.json", 16'384};
inline constexpr FileRule library_file{"library-v1.json", 268'435'456};
inline constexpr FileRule uninstalled_games_file{"uninstalled-games-v1.json", 67'108'864};
inline constexpr FileRule library_backup{"tolvu-library.json", 16'777'216};
inline constexpr FileRule releases_file{"releases-v1.json", 12'582'912};
// A decimal limit: 4 MiB would be 4'194'304 bytes, as in notifications_file.
inline constexpr FileRule charts_file{"public-charts-v1.json", 4'000'000};
inline constexpr FileRule downloads_file{"downloads-v1.json", 8'388'608};
inline constexpr FileRule remote_install_file{"remote-install-v1.json", 4'096};
inline constexpr FileRule running_games_file{"running-games-v1.json", 65'536};
inline constexpr FileRule play_time_file{"play-time-v1.json", 65'536};
inline constexpr FileRule save_slots_file{"save-slots-v1.json", 65'536};
inline constexpr FileRule launch_profiles_file{"launch-profiles-v1.json", 8'388'608};
inline constexpr FileRule game_shortcuts_file{"game-shortcuts-v1.json", 1'048'576};
inline constexpr FileRule library_sync_file{"library-sync-v1.json", 4'300'000};
inline constexpr FileRule library_layout_export{"tolvu-library-layout.json", 5'242'880};
inline constexpr FileRule automatic_progress_file{"automatic-progress-v1.json", 8'388'608};
inline constexpr FileRule workshop_subscriptions_file{"workshop-subscriptions-v1.json", 1'048'576};
inline constexpr FileRule workshop_version_holds_file{"workshop-version-holds-v1.json", 32'768};
inline constexpr FileRule workshop_left_file{"workshop-left-v1.json", 65'536};
inline constexpr FileRule workshop_playtime_file{"workshop-playtime-v1.json", 1'048'576};
inline constexpr FileRule source_mods_file{"source-mods-v1.json", 262'144};
inline constexpr FileRule game_overlay_file{"game-overlay-v1.json", 1'024};
inline constexpr FileRule exe_rtx_file{"exe-rtx-v1.json", 524'288};
inline constexpr FileRule notifications_file{"notifications-v1.json", 4'194'304};
inline constexpr FileRule native_account_file{"native-account-v1.json", 12'000};
inline constexpr FileRule native_offline_file{"native-offline-v1.json", 12'000};
inline constexpr FileRule friends_chat_window_file{"friends-chat-window-v1.json", 1'024};
inline constexpr FileRule web_gaming_file{"web-gaming-v1.json", 524'288};

// In folders of their own.
inline constexpr FileRule cloud_saves_file{"cloud-saves-{}-v1.json", 65'536};                  // one for each key
// native_mod_receipt has this same file name with twice the limit, so the two must never share a
// folder. Each needs its own rule, too: a receipt of 10'000 bytes fits there and is too large
// here.
inline constexpr FileRule workshop_receipt{"receipt.json", 8'192};
inline constexpr FileRule mod_registry{"registry.json", 16'777'216};
inline constexpr FileRule native_mod_receipt{"receipt.json", 16'384};
inline constexpr FileRule openmw_import_plan{"plan.json", 8'388'608};
inline constexpr FileRule openmw_choice{"", 4'096};                                            // named by its package
inline constexpr FileRule capture_index{"captures.json", 288'000};
inline constexpr FileRule capture_note{"", 4'096};                                             // named by its capture
// A name as general as this one does not tell whose file it is. The folder does, so a caller must
// not put it straight into a shared one.
inline constexpr FileRule replay_owner{"owner.json", 1'024};
inline constexpr FileRule recorder_record{"recorder.json", 1'024};
inline constexpr FileRule streamline_receipt{"streamline-receipt.json", 32'768};
inline constexpr FileRule dlss_backups{"manifest.json", 262'144};
inline constexpr FileRule experimental_manifest{"experimental-manifest.json", 262'144};
inline constexpr FileRule pack_manifest{"pack-manifest.json", 262'144};
inline constexpr FileRule media_cache_index{"index-v1.json", 6'291'456};
inline constexpr FileRule media_transfers{"transfers-v1.json", 1'048'576};
inline constexpr FileRule preview_installation{"installation.json", 4'194'304};
inline constexpr FileRule marketplace_requests{"", 3'200'000};                                 // named by its owner
inline constexpr FileRule staged_update{"staged.json", 65'536};
inline constexpr FileRule update_settings{"settings.json", 1'024};

}
