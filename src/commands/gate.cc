#include "commands/gate.h"
#include <algorithm>
#include <array>

namespace commands {
namespace {

constexpr auto of_overlay = std::to_array<std::string_view>({
    "collectible_request", "friend_request", "guide_request", "hub_request", "message_request", "native_auth_begin",
    "native_auth_cancel", "native_auth_link", "native_auth_sign_out", "native_auth_status", "open_privacy",
    "overlay_capture_delete", "overlay_capture_list", "overlay_capture_open", "overlay_capture_preview",
    "overlay_close", "overlay_context", "overlay_install_streamline", "overlay_notes_request", "overlay_overview",
    "overlay_pin_arrange", "overlay_pin_set", "overlay_record_folder", "overlay_record_start",
    "overlay_record_status", "overlay_record_stop", "overlay_recorder_install", "overlay_replay_save",
    "overlay_replay_start", "overlay_screenshot", "overlay_upscaler_status", "overlay_upscaler_toggle",
    "overlay_upscaler_tune", "prepare_profile_capture", "social_open_library", "social_window_context",
    "upload_profile_capture",
});
constexpr auto of_pinned_panel = std::to_array<std::string_view>({"overlay_pin_arrange", "overlay_pin_snapshot"});
constexpr auto of_tray_menu = std::to_array<std::string_view>(
    {"tray_menu_action", "tray_menu_dismiss", "tray_menu_model", "tray_menu_present"});
constexpr auto of_main_window = std::to_array<std::string_view>({
    "exe_rtx_apply_dlss_upgrade", "exe_rtx_apply_experimental_pack", "exe_rtx_import_experimental_pack",
    "exe_rtx_inspect", "exe_rtx_remove_experimental_pack", "exe_rtx_restore_original_dlls",
    "exe_rtx_save_experimental_tuning", "exe_rtx_set_auto_upscale", "library_layout_backup",
    "remote_install_configure", "remote_install_status", "web_gaming_clear_data", "web_gaming_install_streamline",
    "web_gaming_open_url", "web_gaming_pin_game", "web_gaming_probe_hardware", "web_gaming_remove_game",
    "web_gaming_save_profile", "web_gaming_upscaler_sharpness", "web_gaming_upscaler_start",
    "web_gaming_upscaler_stop", "web_gaming_upscaler_tune",
});
constexpr auto without_account = std::to_array<std::string_view>({
    "close_friends_chat", "close_launcher_window", "launcher_update_check", "launcher_update_restart",
    "launcher_update_status", "native_auth_begin", "native_auth_cancel", "native_auth_link", "native_auth_sign_out",
    "native_auth_status", "open_privacy", "overlay_close", "quit_launcher",
});

bool in(const auto& list, std::string_view command) { return std::ranges::find(list, command) != list.end(); }

}

bool command_allowed(std::string_view window, std::string_view command, Account* account) {
    const bool main = window == "main";
    if (window == "game-overlay" && !in(of_overlay, command)) return false;
    if (window == "game-pin" && !in(of_pinned_panel, command)) return false;
    if (in(of_main_window, command) && !main) return false;
    if (window == "tolvu-tray-menu" || in(of_tray_menu, command)) return window == "tolvu-tray-menu" && in(of_tray_menu, command);
    if (in(without_account, command)) return true;
    if (!account) return false;

    if (command == "launch_offline_game" || command == "native_offline_library") return main && account->may_play_offline();
    if (command == "save_archive_request") return main && account->has_identity();
    if (command == "play_pending_library_shortcut") {
        if (!main) return false;
        const auto phase = account->phase();
        return phase == "signed-in" || phase == "offline";
    }
    return account->phase() == "signed-in";
}

}
