/*
 * Decides whether a private preview may be installed and whether an installed one is still as
 * reviewed. A `Target` is checked by itself first, then the `Recipe` against that target, and
 * after installation the files on disk against the stored record and the recipe. Files of the
 * program must match byte for byte, while saves and settings belong to the player and may differ.
 * All refusals come back as errors, and nothing on disk is changed.
 */
#include "marketplace/previews/checks.h"
#include "base/parallel.h"
#include "base/text.h"
#include "downloads/user_files.h"
#include "files/installed_files.h"
#include "marketplace/previews/installed.h"
#include "marketplace/previews/save_search.h"
#include <algorithm>

namespace previews {
namespace {

// Both upper limits may be reached exactly: 536,870,912 bytes unpacked and 134,217,728 bytes for
// the archive.
constexpr std::uint64_t most_bytes = 512 * 1'048'576, smallest_zip = 22,
                        largest_zip = 128 * 1'048'576;

// The text must come back from `check_text` just as it was, so a version that would need any
// change is refused.
bool is_version(const std::string& text) { return !text.empty() && check_text(text, 80) == text; }

// Before anything is read: whether the record fits the recipe, and no two of its files are the same one.
bool fits(const Installation& installed, const Recipe& recipe) {
    // A sum that overflows is refused, as it could otherwise wrap round to the expected size.
    std::uint64_t bytes = 0;
    files::KnownPaths paths;
    for (const files::OwnedFile& file : installed.files)
        if (__builtin_add_overflow(bytes, file.bytes, &bytes) || !paths.add(file.path))
            return false;
    // Count and sum must both match exactly: two files of 100 and 250 bytes need a `file_count` of
    // 2 and `expanded_bytes` of 350.
    return installed.recipe == recipe && installed.files.size() == recipe.file_count &&
           bytes == recipe.expanded_bytes && has_program(installed.files, recipe);
}

}

bool is_canonical_id(std::string_view text) {
    // The first test must stay first, as it ensures that positions 14 and 19 exist. They hold the
    // UUID's version and variant: `123e4567-e89b-42d3-a456-426614174000` has `4` and `a` there and
    // passes.
    return is_canonical_uuid(text) && text[14] >= '1' && text[14] <= '5' && std::string_view("89ab").contains(text[19]);
}

bool is_supported(std::string_view architecture) { return is_one_of(architecture, {"x86", "x64"}); }

Result<> check_target(const Target& target) {
    const bool is_sound = is_account_key(target.account_key) && is_canonical_id(target.listing_id) &&
                          is_canonical_id(target.publication_id) && target.archive_bytes >= smallest_zip &&
                          target.archive_bytes <= largest_zip && is_version(target.version);
    if (!is_sound) return fail("Choose a current private preview from your library.");
    // Asked after the other fields, so a wrong architecture gets its own message only when the
    // rest of the target is in order.
    if (!is_supported(target.architecture))
        return fail("This private preview is for a different Windows architecture.");
    return {};
}

Result<> check_recipe(const Target& target, const Recipe& recipe) {
    // A launch path that cannot be an archive entry fails here with its own error, before the
    // general refusal below.
    const Path program = TRY(files::archive_entry_path(recipe.launch_path));
    const bool is_the_targets =
        recipe.account_key == target.account_key && recipe.listing_id == target.listing_id &&
        recipe.publication_id == target.publication_id && recipe.architecture == target.architecture &&
        recipe.version == target.version && recipe.archive_bytes == target.archive_bytes &&
        recipe.original_data.is_required == target.original_data_required;
    // Limits what the recipe may claim, even if it agrees with the target. `bin/Game.EXE` is
    // accepted as a program, since case does not matter in the extension, but a path with a
    // backslash is not.
    const bool is_sound =
        is_canonical_id(recipe.build_id) && is_sha256_text(recipe.archive_sha256) &&
        is_sha256_text(recipe.launch_sha256) && recipe.file_count >= 1 && recipe.file_count <= most_files &&
        recipe.expanded_bytes >= 1 && recipe.expanded_bytes <= most_bytes && !recipe.launch_path.contains('\\') &&
        same_ignoring_ascii_case(program.extension().native(), ".exe");
    if (!is_the_targets || !is_sound)
        return fail("The preview or its install requirements changed. Reopen it before installing.");
    return {};
}

bool has_program(std::span<const files::OwnedFile> files, const Recipe& recipe) {
    // One and the same file must have both the path and the hash. The right contents under another
    // name do not count.
    return std::ranges::any_of(files, [&](const files::OwnedFile& file) {
        return file.sha256 == recipe.launch_sha256 && files::is_same_path(file.path, recipe.launch_path);
    });
}

std::string program_path(std::span<const files::OwnedFile> files, const Recipe& recipe) {
    return files::KnownPaths(files).spelled(recipe.launch_path);
}

Result<bool> is_unchanged(const Path& path, const files::OwnedFile& reviewed, const files::GoOn& go_on) {
    files::Failure failure;
    // The size is compared first, which spares hashing a file that cannot match. A size that
    // cannot be read counts as changed, while an error during hashing is passed on.
    if (std::filesystem::file_size(path, failure) != reviewed.bytes || failure) return false;
    return TRY(files::sha256_file(path, go_on)) == reviewed.sha256;
}

bool is_players_file(const Path& path) { return is_save(path) || downloads::is_settings_file(path); }

Result<files::KnownPaths> names_in(const Path& folder, const files::GoOn& go_on) {
    const auto listing = TRY(files::scan_installed_files(folder, go_on, files::Names::any));
    files::KnownPaths names;
    // Folders are added along with files, so the names cover everything the scan found.
    for (auto& inside : listing.folders) names.add(inside);
    for (auto& file : listing.files) names.add(file.path);
    return names;
}

Result<Path> place_of(const files::OwnedFile& reviewed, const Path& folder, const files::KnownPaths& names) {
    // The player or the game may have written the file anew under another spelling, so the name
    // found in the folder is used for such files. Program files keep the reviewed path.
    const std::string* other = is_players_file(reviewed.path) ? names.find(reviewed.path) : nullptr;
    return files::join_archive_entry(folder, other ? *other : reviewed.path);
}

Result<> verify_installed_preview(const Path& preview, const Recipe& recipe, PlayersFiles players,
                                  const files::GoOn& go_on) {
    auto changed = fail("The installed private preview has changed. Repair can restore the reviewed files.",
                        repair_needed);
    changed.error().details = "{}";                           // pages get it as they get the service's refusals
    const auto installed = load_installation(preview);
    // A record that cannot be loaded is treated like one that does not fit: the preview needs
    // repair. This comes before the folder is scanned.
    if (!installed || !fits(*installed, recipe)) return changed;
    const auto& all = installed->files;
    const Path folder = preview / files_folder;
    // Scanned once, then only read by the parallel checks.
    const auto names = TRY(names_in(folder, go_on));
    return in_parallel(all.size(), [&](std::size_t i) -> Result<> {
        // Lets the caller stop the work before each file, including those that are not hashed.
        TRY(go_on(0));
        const auto path = place_of(all[i], folder, names);
        if (!path) return changed;
        const auto kind = files::kind_of(*path);
        const bool is_players = is_players_file(all[i].path);
        // A missing save or settings file passes only if the caller allows it. A missing program
        // file is a change in either case.
        if (kind == files::Kind::missing && is_players && players == PlayersFiles::may_be_gone) return {};
        if (kind != files::Kind::file) return changed;
        // For the player's files it is enough that a file is there, whatever it holds. All others
        // must match in size and hash.
        return is_players || TRY(is_unchanged(*path, all[i], go_on)) ? Result<>() : changed;
    });
}

}
