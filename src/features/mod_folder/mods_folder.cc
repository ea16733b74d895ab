/*
 * Finds the folder for a game's mods and holds the checks on folders and files that this takes.
 * The way leads from the program to its game folder, and from there to `mods` beside the game or
 * below the data root. Failures come back as results, which TRY passes on to the caller.
 */
#include "mod_folder/mods_folder.h"
#include "base/text.h"
#include "catalogue/mod_adapters.h"
#include "files/guards.h"

namespace mod_folder {
namespace {

// A folder that lacks is fine as long as nothing else has its name.
Result<Path> child_folder(const Path& folder, std::string_view name, bool create) {
    // Without `create` the path that is returned may lead to nothing yet.
    if (create) return ensure_child_folder(folder, name);
    const Path child = folder / name;
    const auto kind = files::kind_of(child);
    if (kind != files::Kind::folder && kind != files::Kind::missing) return fail(files_conflict);
    return child;
}

}

Result<Path> resolve_mods_folder(const Path& executable, const std::optional<Path>& install_root, const Path& data_root,
                                 const catalogue::ModAdapter& adapter, bool create) {
    files::Failure failure;
    const Path program = std::filesystem::canonical(executable, failure);
    if (failure) return fail("Install the managed game first.");
    const bool is_game = same_ignoring_ascii_case(program.filename().native(), adapter.executable);
    // A missing file gets this message, while something other than a plain file leaves through TRY
    // as a conflict.
    if (!is_game || !TRY(inspect_file(program)))
        return fail("Choose this game’s verified raradu executable from your library.");

    Path base = TRY(local_game_folder(install_root.value_or(program.parent_path())));
    // What counts is whether there is a size, not how large it is, so an empty portable.txt makes
    // the game portable too.
    if (!TRY(inspect_file(base / "portable.txt")))
        base = TRY(child_folder(TRY(local_game_folder(data_root)), adapter.app_folder, create));
    return child_folder(base, "mods", create);
}

Result<Path> local_game_folder(const Path& path) {
    files::Failure failure;
    const Path folder = std::filesystem::canonical(path, failure);
    if (failure) return fail(no_local_folder);
    // Asked of the canonical path, so a local link that leads to a network folder is seen for what
    // it is.
    if (files::is_on_network(folder)) return fail("Choose a game folder on a local drive.");
    if (files::kind_of(folder) != files::Kind::folder) return fail(no_local_folder);
    return folder;
}

Result<Path> ensure_child_folder(const Path& folder, std::string_view name) {
    const Path child = folder / name;
    if (files::kind_of(child) == files::Kind::missing && files::make_folders(child)) return fail(change_unfinished);
    // The kind is asked again after the folder was made, in case something else took the name in
    // between.
    if (files::kind_of(child) != files::Kind::folder) return fail(files_conflict);
    return child;
}

Result<std::optional<std::uint64_t>> inspect_file(const Path& path) {
    const auto kind = files::kind_of(path);
    if (kind == files::Kind::missing) return std::nullopt;
    files::Failure failure;
    const auto size = std::filesystem::file_size(path, failure);
    // A file that goes away between the two questions is a conflict, not a missing file.
    if (kind != files::Kind::file || failure) return fail(files_conflict);
    return size;
}

Result<bool> file_matches_pack(const Path& path, const Pack& pack) {
    // A missing file has no size and so differs from the pack's. The digest is worked out only
    // when the sizes agree.
    if (TRY(inspect_file(path)) != pack.archive_bytes) return false;
    const auto sha256 = files::sha256_of_program(path);
    if (!sha256) return fail(change_unfinished);
    return *sha256 == pack.archive_sha256;
}

}
