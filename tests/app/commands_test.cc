#include "app/commands.h"
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <set>
#include <sstream>

namespace {

// What the pages call: the name, how it runs, and the keys of its arguments in their order.
constexpr std::string_view expected = R"(
back_up_game_files task gameId
back_up_portable_game task gameId
bulk_library_edit at_once ids action value
cancel_library_move at_once gameId
cancel_preparation at_once gameId
cancel_workshop_pending_install task listingId installedPublicationId pendingPublicationId
change_game_launch_profile task gameId expected change
change_library_shortcut task gameId location action
change_openttd_channel task action
chart_request task action kind period snapshot
check_all_updates task
check_followed_releases task
check_game_progress task
check_release task gameId
check_workshop_requirements task listingId publicationId archiveSha256
choose_cover task gameId role
choose_creator_image task
choose_game_cartridge task gameId
choose_lamborghini_rom task
choose_launch_profile_folder task
choose_library_storage task
choose_marketplace_zip task target
choose_profile_avatar task
choose_progress_source task gameId reset
choose_project_media task
choose_working_directory task gameId reset
clear_downloads at_once
close_friends_chat at_once
close_launcher_window at_once
cloud_saves_request task action data
collectible_request task action data
community_group_request task action data
community_mod_catalogue task query
confirm_workshop_feedback_access task listingId publicationId accountKey
control_download at_once id action
control_downloads at_once action selection
create_collection at_once name color
creator_request task action data
curator_request task action data
delete_collection at_once id
desktop_api_connect at_once gameId
desktop_api_disconnect at_once id
discovery_action at_once action gameId expectedOwner refreshedTags tagExcludedProjects
exe_rtx_apply_dlss_upgrade task gameId
exe_rtx_apply_experimental_pack task gameId
exe_rtx_import_experimental_pack task gameId pickFolder
exe_rtx_inspect task gameId
exe_rtx_remove_experimental_pack task gameId
exe_rtx_restore_original_dlls task gameId
exe_rtx_save_experimental_tuning task gameId tuning
exe_rtx_set_auto_upscale task gameId enabled qualityPreset sharpness
export_backup task
export_game_capture task id gameId videos includeDestination clip
forum_request task action data
friend_request task action data
game_language task gameId
game_launch_profiles task gameId
game_library_storage at_once gameId
guide_request task action data
hub_request task action data
import_backup task
import_executable task gameId title autoEnableRtx
install_diablo_shareware task
install_marketplace_preview task target verifyOnly repair
install_rigel_shareware task
install_workshop_pack task listingId publicationId listingTitle overlapToken collectionPin repair restoreFromPublicationId
keep_workshop_subscription task listingId
launch_browser_game task gameId privateSession
launch_game task gameId
launch_offline_game task gameId
launcher_update_check at_once
launcher_update_preferences at_once automatic
launcher_update_restart task
launcher_update_status at_once
library_layout_backup task action layout expected
library_shortcut_status task gameId
library_storage at_once
library_sync_control task action expected
local_covers at_once
marketplace_edit_local task lease operation snapshot
marketplace_editor_context task accountKey spaceId listingId
marketplace_preview_copy_saves task target source selection
marketplace_preview_local_status task target
marketplace_preview_play task target
marketplace_preview_running at_once target
marketplace_preview_save_plan task target source
marketplace_preview_save_sources task target
marketplace_preview_stop task target
marketplace_recover task operation requestKey accountKey
marketplace_request task action data requestHash listingDraft
measure_game_storage task gameId
media_cache_request task action hash
message_request task action data
mod_profile_cancel_import task token
mod_profile_choose_data task profileId
mod_profile_finish_import task profileId modId token components
mod_profile_import_archive task profileId modId
mod_profile_launch task profileId
mod_profile_prepare_import task profileId modId
mod_profile_verify_files task profileId
mod_profiles_save task profiles revision
mod_profiles_snapshot task
move_library_game at_once gameId location
native_auth_begin at_once remember
native_auth_cancel at_once
native_auth_link at_once
native_auth_sign_out at_once
native_auth_status at_once
native_offline_library at_once
notification_action at_once action id enabled
open_catalogue_creator_profile at_once profileId
open_catalogue_creator_source at_once source
open_catalogue_project at_once gameId
open_collection_portal at_once manageConnections
open_community_mod task id
open_creator_event_calendar at_once eventId
open_creators_portal at_once
open_curators_portal at_once
open_folder at_once gameId
open_forum_portal at_once
open_friends_chat task target
open_friends_portal at_once
open_guides_portal at_once
open_media_source at_once url
open_messages_portal at_once
open_mod_source at_once modId evidence
open_people_portal at_once
open_people_profile at_once handle
open_privacy at_once
open_project at_once gameId browserEdition browserGameData browserGuide setupGuide
open_support_portal at_once
openmsx_status task
openttd_testing_release at_once
overlay_arm_window at_once
overlay_capture_delete task id gameId videos
overlay_capture_list task gameId videos
overlay_capture_open at_once id gameId videos
overlay_capture_preview task id gameId enlarged thumbnail
overlay_close at_once
overlay_configure task config
overlay_context at_once
overlay_install_streamline task
overlay_notes_request task action data
overlay_overview at_once
overlay_pin_arrange task arranging
overlay_pin_set task panel
overlay_pin_snapshot task
overlay_preview task
overlay_record_folder at_once
overlay_record_start task options
overlay_record_status at_once shortcutTiming
overlay_record_stop at_once
overlay_recorder_install task
overlay_replay_save task
overlay_replay_start task options
overlay_screenshot at_once
overlay_status at_once
overlay_upscaler_status at_once
overlay_upscaler_toggle task enabled qualityPreset sharpness
overlay_upscaler_tune at_once sharpness neuralPreset neuralIntensity neuralLocalTone neuralStructure neuralSkinHudProtect splitCompare
play_pending_library_shortcut task
playtest_request task action data
prepare_original_data task gameId
prepare_profile_capture task id accountKey
preview_game_capture_clip task gameId id clip
prioritize_download at_once id
project_media_request task action data
project_media_upload_action task data
project_media_upload_state at_once
project_media_upload_sync task
public_media_request task projectId after
queue_adopt_game task gameId assetId
queue_install at_once gameId assetId
queue_updates at_once
quit_launcher at_once
rank_wishlist at_once gameId rank
release_calendar_request task action data
release_marketplace_zip at_once selectionId keepSelection
remote_install_configure task enabled label
remote_install_status at_once
remove_game at_once gameId
reorder_collections at_once expected order
repair_game at_once gameId
reset_local_artwork at_once gameId role
restore_game_files task
restore_wishlist at_once gameId rank addedAt
rollback_game at_once gameId
save_archive_request task action data
save_collection at_once id name color rules gameIds
save_discovery_preferences at_once expectedOwner includeDevelopment useLibraryInterests managedOnly platform excludedGenres excludedTags tagExcludedProjects systems genres
save_launch_options at_once gameId arguments version
save_profile_media_copy task item
save_settings at_once value
select_setup_target at_once gameId wizard
set_default_library_storage at_once id
set_game_capture_marker task gameId id second marked
set_game_language task gameId expected language
set_game_preferences at_once gameId value
set_game_update_policy at_once gameId value
set_local_game_title at_once gameId title
set_openmsx task install
set_workshop_version_hold task listingId installedPublicationId held
snapshot at_once includeReleases
social_open_library task target
social_window_context task
source_mod_action task modId action
source_mod_snapshot task
stop_game at_once gameId
support_request task action data
take_social_library_target at_once
tray_menu_action task ticket id
tray_menu_dismiss task
tray_menu_model task
tray_menu_present task ticket height
uninstall_game task gameId
unsubscribe_workshop_pack task listingId
upload_marketplace_zip task target buildId selectionId
upload_profile_capture task captureId accountKey details
verify_game task gameId
verify_library_collection_handoff task target
web_gaming_clear_data at_once clearHistory clearSessionStorage
web_gaming_install_streamline task
web_gaming_open_url task url title privateSession
web_gaming_pin_game at_once id title url category allowCrossOrigin
web_gaming_probe_hardware at_once
web_gaming_remove_game at_once gameId clearSiteData
web_gaming_save_profile at_once profile
web_gaming_upscaler_sharpness at_once sharpness
web_gaming_upscaler_start task gameId
web_gaming_upscaler_stop at_once
web_gaming_upscaler_tune at_once sharpness neuralPreset neuralIntensity neuralLocalTone neuralStructure neuralSkinHudProtect splitCompare
workshop_load_order task request
workshop_review_playtime at_once publicationId
workshop_subscriptions task
)";

}

TEST_CASE("the table holds every command of the pages once, with its keys") {
    std::set<std::string> wanted, found;
    std::istringstream lines{std::string(expected)};
    for (std::string line; std::getline(lines, line);) if (!line.empty()) wanted.insert(line);
    for (auto table : app::all_commands())
        for (auto& command : table) {
            std::string line = fmt::format("{} {}", command.name, command.run == commands::Run::task ? "task" : "at_once");
            for (auto key : command.keys) if (!key.empty()) line += fmt::format(" {}", key);
            CHECK_MESSAGE(found.insert(line).second, line);
            CHECK_MESSAGE(wanted.contains(line), line);
        }
    for (auto& line : wanted) CHECK_MESSAGE(found.contains(line), line);
}
