/*
 * Finds previews in the data folder and reads the record that lies beside their files.
 * preview_folder names the place of the target itself, while open_earlier_preview opens another
 * publication of the same listing and holds its record against what the caller described. Links
 * are refused along the way, and only make_ordinary_folder changes the disk.
 */
#include "marketplace/previews/installed.h"
#include "marketplace/previews/checks.h"
#include "store/state_files.h"
#include <algorithm>

namespace previews {
namespace {

// Looks at just the paths it is given, not at the folders above them, so callers list each level.
bool has_link(std::initializer_list<Path> paths) { return std::ranges::any_of(paths, files::is_link); }

}

// The account key and the publication ID become folder names as they are, so the target must have
// passed check_target.
Result<Path> preview_folder(const Path& data_folder, const Target& target) {
    const Path library = data_folder / library_folder, account = library / target.account_key;
    Path preview = account / target.publication_id;
    if (has_link({data_folder, library, account, preview, preview / store::preview_installation.name}))
        return fail("Private preview folders must be ordinary local directories.");
    return preview;
}

// The record alone is not enough: the folder with the files must be there as well.
Result<Installation> load_installation(const Path& preview) {
    const auto& [name, limit] = store::preview_installation;
    const bool is_installed = files::kind_of(preview) == files::Kind::folder &&
                              files::kind_of(preview / files_folder) == files::Kind::folder;
    if (!is_installed || files::is_link(preview / name)) return fail("Choose an installed preview on this PC.");
    return store::read_state_file<Installation>(preview / name, limit);
}

// An existing folder is left as it is, and something else of that name is refused, not replaced.
Result<> make_ordinary_folder(const Path& path) {
    const auto kind = files::kind_of(path);
    if (kind == files::Kind::missing && files::make_folders(path))
        return fail("Could not create the private preview library.");
    if (kind != files::Kind::missing && kind != files::Kind::folder)
        return fail("Private preview folders must be ordinary local directories.");
    return {};
}

Result<EarlierPreview> open_earlier_preview(const Path& data_folder, const Target& target, const Release& release) {
    // The ID becomes a folder name below, so its form is checked before a path is built.
    if (!is_canonical_id(release.publication_id) || release.publication_id == target.publication_id)
        return fail("Choose an earlier installed preview from this channel.");
    const Path library = data_folder / library_folder, account = library / target.account_key;
    if (has_link({data_folder, library, account})) return fail("The private preview folder is unavailable.");
    EarlierPreview earlier{.folder = account / release.publication_id, .installation = {}};
    earlier.installation = TRY(load_installation(earlier.folder));

    const Recipe& recipe = earlier.installation.recipe;
    // Put together from the record, so that one comparison covers the five fields.
    const Release installed{
        recipe.publication_id, recipe.build_id, recipe.version, recipe.archive_sha256, recipe.launch_path};
    const bool is_the_targets = recipe.account_key == target.account_key && recipe.listing_id == target.listing_id &&
                                recipe.architecture == target.architecture;
    // The count must match and keep to the limit: 5001 files are refused even if the recipe says
    // 5001.
    const std::size_t count = earlier.installation.files.size();
    if (!is_the_targets || installed != release || count != recipe.file_count || count > most_files)
        return fail("The earlier installed preview does not match its reviewed version.");
    return earlier;
}

}
