/*
 * Maps an id to its storage folder and deletes that folder on request, with the id checked before
 * it becomes part of a path.
 */
#include "web_gaming/site_data.h"
#include "base/text.h"

namespace web_gaming {

Result<files::Path> site_data_folder(const files::Path& data_folder, std::string_view id) {
    if (id != browser_session && !is_game_id(id)) return fail("Invalid browser storage identifier.");
    return data_folder / "browser-games" / id;
}

Result<> clear_browser_storage(const files::Path& data_folder, std::string_view id) {
    const files::Path folder = TRY(site_data_folder(data_folder, id));
    // Checked before anything is deleted: through a linked parent, the removal would reach a
    // folder somewhere else.
    if (files::is_link(folder.parent_path())) return fail("Browser storage folder cannot be a link.");
    if (files::is_link(folder)) return fail("Browser session folder cannot be a link.");
    if (files::remove_tree(folder))
        return fail("Close the active browser window before clearing its stored site data.");
    return {};
}

}
