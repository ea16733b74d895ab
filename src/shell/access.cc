/*
 * Answers whether a window may call one of the shell's own operations. Two fixed tables feed it:
 * the operations of each module, and the permissions and sets granted to each window. On first use
 * they are expanded into one map from an operation such as "plugin:window|close" to the windows
 * that may call it. From then on each question is a lookup in that map, and whatever has no row
 * there is refused.
 */
#include "shell/access.h"
#include "base/text.h"
#include <algorithm>
#include <fmt/format.h>

namespace shell {
namespace {

// Operations in the order of their module's default set, then those outside it.
struct Module { std::string_view key, by_default, others; };
// Names are separated by spaces, also across joined literals: without the space at the end of a
// piece, its last name would fuse with the first of the next. Moving a name from `others` to
// `by_default` grants it to each window that holds the module's default set.
constexpr Module modules[] = {
    {"core:app",
     "version name shell_version identifier bundle_type register_listener remove_listener supports_multiple_windows",
     "app_hide app_show default_window_icon exit fetch_data_store_identifiers remove_data_store set_app_theme "
     "set_dock_visibility"},
    {"core:event", "listen unlisten emit emit_to", ""},
    {"core:image", "new from_bytes from_path rgba size", ""},
    {"core:menu",
     "new append prepend insert remove remove_at items get popup create_default set_as_app_menu set_as_window_menu text "
     "set_text is_enabled set_enabled set_accelerator set_as_windows_menu_for_nsapp set_as_help_menu_for_nsapp "
     "is_checked set_checked set_icon",
     ""},
    {"core:path", "resolve_directory resolve normalize join dirname extname basename is_absolute", ""},
    {"core:resources", "close", ""},
    {"core:tray",
     "new get_by_id remove_by_id set_icon set_menu set_tooltip set_title set_visible set_temp_dir_path "
     "set_icon_as_template set_icon_with_as_template set_show_menu_on_left_click",
     ""},
    {"core:webview", "get_all_webviews webview_position webview_size internal_toggle_devtools",
     "clear_all_browsing_data create_webview create_webview_window print reparent set_webview_auto_resize "
     "set_webview_background_color set_webview_focus set_webview_position set_webview_size set_webview_zoom "
     "webview_close webview_hide webview_show"},
    {"core:window",
     "get_all_windows scale_factor inner_position outer_position inner_size outer_size is_fullscreen is_minimized "
     "is_maximized is_focused is_decorated is_resizable is_maximizable is_minimizable is_closable is_visible is_enabled "
     "title current_monitor primary_monitor monitor_from_point available_monitors cursor_position theme "
     "is_always_on_top activity_name scene_identifier internal_toggle_maximize",
     "center close create destroy hide maximize minimize request_user_attention show start_dragging "
     "start_resize_dragging toggle_maximize unmaximize unminimize "
     "set_always_on_bottom set_always_on_top set_background_color set_badge_count set_badge_label set_closable "
     "set_content_protected set_cursor_grab set_cursor_icon set_cursor_position set_cursor_visible set_decorations "
     "set_effects set_enabled set_focus set_focusable set_fullscreen set_fullscreen_on_monitor set_icon "
     "set_ignore_cursor_events set_max_size set_maximizable set_min_size set_minimizable set_overlay_icon set_position "
     "set_progress_bar set_resizable set_shadow set_simple_fullscreen set_size set_size_constraints set_skip_taskbar "
     "set_theme set_title set_title_bar_style set_visible_on_all_workspaces"},
    {"dialog", "message save open", ""},
    {"opener", "open_url reveal_item_in_dir", "open_path"},
    {"updater", "check download install download_and_install", ""},
};
// What "core:default" stands for. Each key here needs its own entry in `modules`, because the
// expansion looks it up without asking whether it is there. The dialog, the opener and the updater
// are not part of it and have to be granted by name.
constexpr std::string_view shell_wide[] = {
    "core:path", "core:event", "core:window", "core:webview", "core:app", "core:image", "core:resources", "core:menu",
    "core:tray"};

// Permissions and sets of each window.
struct Granted { std::string_view window, names; };
// Each name must exist in the catalogues, spelt with hyphens as `permission_for` makes it, since
// `resolve_grants` follows the lookup's result unchecked. A window without a row here may call
// nothing.
constexpr Granted grants[] = {
    {"friends-chat", "core:default core:window:allow-start-dragging core:window:allow-close core:window:allow-minimize "
                     "core:window:allow-toggle-maximize opener:allow-open-url"},
    {"game-overlay", "core:default core:window:allow-start-dragging core:window:allow-close core:window:allow-minimize "
                     "core:window:allow-toggle-maximize"},
    {"game-pin", "core:default core:window:allow-start-dragging"},
    {"main", "core:default core:window:allow-start-dragging core:window:allow-close core:window:allow-minimize "
             "core:window:allow-toggle-maximize opener:allow-open-url"},
    {"tolvu-tray-menu", "core:event:allow-listen core:event:allow-unlisten"},
};

using Names = std::vector<std::string_view>;
struct Catalogue {                                            // of one module
    std::vector<std::string> default_set;                     // permissions, or whole sets of other modules
    std::map<std::string, Names, std::less<>> permissions;    // "allow-close" and the operations that it allows
};

std::string permission_for(std::string_view operation) {
    std::string name = fmt::format("allow-{}", operation);
    // "start_dragging" becomes "allow-start-dragging", the form that the grants use. The operation
    // itself keeps its underscores.
    std::ranges::replace(name, '_', '-');
    return name;
}

std::map<std::string, Catalogue, std::less<>> make_catalogues() {
    std::map<std::string, Catalogue, std::less<>> made;
    // The set of "core" holds names of whole sets, such as "core:path:default". Their colon is how
    // `resolve_grants` tells them from plain permissions.
    for (auto key : shell_wide) made["core"].default_set.push_back(fmt::format("{}:default", key));
    for (const Module& module : modules) {
        Catalogue& catalogue = made[std::string(module.key)];
        for (auto operation : words(module.by_default)) {
            catalogue.default_set.push_back(permission_for(operation));
            catalogue.permissions[permission_for(operation)] = {operation};
        }
        // These get a permission but stay out of the default set, so a window has them only when
        // its grant names them.
        for (auto operation : words(module.others)) catalogue.permissions[permission_for(operation)] = {operation};
    }
    return made;
}

Grants resolve_grants() {
    const auto catalogues = make_catalogues();
    Grants rows;
    // The lambda gets itself as a parameter because it cannot name itself in its own body. The
    // recursion ends because only the set of "core" refers to other sets, and those hold nothing
    // but permissions.
    auto grant = [&](auto& self, std::string_view window, std::string_view name) -> void {
        // The last colon divides, as module names may contain one: "core:window:allow-close" gives
        // "core:window" and "allow-close", while "core:default" gives "core" and "default".
        auto colon = name.rfind(':');
        auto module = name.substr(0, colon), identifier = name.substr(colon + 1);
        const Catalogue& catalogue = catalogues.find(module)->second;
        if (identifier == "default") {
            // A member with a colon is already a full name. Any other belongs to this module:
            // "allow-close" in "core:window" becomes "core:window:allow-close".
            for (auto& member : catalogue.default_set)
                self(self, window, member.contains(':') ? member : fmt::format("{}:{}", module, member));
            return;
        }
        // The row drops the "core:" in front: "core:window" gives "plugin:window|close". For
        // "opener" no colon is found, and npos + 1 wraps to 0, which keeps the whole name. The
        // window labels are views into the constant table, so they outlive the map.
        for (auto operation : catalogue.permissions.find(identifier)->second)
            rows[fmt::format("plugin:{}|{}", module.substr(module.find(':') + 1), operation)].push_back(window);
    };
    for (auto& [window, names] : grants)
        for (auto name : words(names)) grant(grant, window, name);
    return rows;
}

bool is_granted(std::string_view operation, std::string_view window) {
    const auto row = granted_operations().find(operation);
    return row != granted_operations().end() && std::ranges::find(row->second, window) != row->second.end();
}

}

const Grants& granted_operations() {
    // Built by the first caller, and C++ makes other threads wait until it is done. After that it
    // is only read, so no lock is needed.
    static const auto resolved_once = resolve_grants();
    return resolved_once;
}

Result<> admit_operation(std::string_view operation, std::string_view window) {
    if (is_granted(operation, window)) return {};
    return fail(fmt::format("Command {} not allowed by ACL", operation));
}

Result<> admit_link(std::string_view address, std::string_view window) {
    const bool is_web = address.starts_with("https://") || address.starts_with("http://");
    if (is_web && is_granted("plugin:opener|open_url", window)) return {};
    return fail(fmt::format("Not allowed to open url {}", address));
}

}
