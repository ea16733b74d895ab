/*
 * Asks for the strongest claim on a folder first: being named in the library or a launch profile
 * keeps all files, being merely remembered keeps the player's files.
 */
#include "storage/needs.h"
#include "library/document.h"
#include "library/launch_profiles.h"

namespace storage {

Need who_needs(const Core& core, const files::Path& folder, std::string_view leaving) {
    if (library::is_named(*core.library, folder, leaving)) return Need::all_files;
    // When that cannot be told, somebody does.
    if (library::is_named_in_profiles(core.data_folder, *core.library, folder, leaving).value_or(true))
        return Need::all_files;
    return library::is_remembered(*core.library, folder) ? Need::player_files : Need::none;
}

}
