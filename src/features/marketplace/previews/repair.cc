/*
 * Finds the reviewed files of a preview that are missing or altered, and moves staged copies into
 * their places. The list from find_changed_files goes to put_back, which relies on its `existed`
 * marks to tell a file that was known from one that has appeared since. Altered files move to a
 * backup folder first, and the installation's record is replaced after all the others, so a run
 * that stops early leaves the old record in place.
 */
#include "marketplace/previews/repair.h"
#include "base/parallel.h"
#include "marketplace/previews/checks.h"
#include "marketplace/previews/installed.h"
#include "store/state_files.h"

namespace previews {
namespace {

std::unexpected<Error> conflict() {
    return fail("A folder, link or unreadable path conflicts with the reviewed files. Move it out of the preview "
                "folder before retrying Repair.");
}
std::unexpected<Error> unfinished() {
    return fail("Repair could not finish writing the reviewed files. Close any app using them and retry. Originals "
                "already moved are in the repair backups.");
}

// Tells only file from missing; whatever else is there ends the repair as a conflict, so callers
// need not think of other kinds.
Result<bool> has_file(const Path& path) {
    const auto kind = files::kind_of(path);
    if (kind != files::Kind::missing && kind != files::Kind::file) return conflict();
    return kind == files::Kind::file;
}

// A file's place below `base`, in folders that are there and are no links.
Result<Path> make_place(const Path& base, const std::string& name) {
    const Path path = TRY(files::join_archive_entry(base, name));
    if (files::make_folders(path.parent_path())) return conflict();
    // Joined again now that the folders exist, so the path is checked against what is on disk by
    // now.
    return files::join_archive_entry(base, name);
}

Result<Path> move_aside(const Path& original, const std::string& name, const Path& backup) {
    TRY(make_ordinary_folder(backup.parent_path()));
    TRY(make_ordinary_folder(backup));
    Path kept = TRY(make_place(backup, name));
    // Appends to the name and makes no new folder: `data/a.txt` is kept as
    // `data/a.txt.tolvu-backup`.
    kept += ".tolvu-backup";
    if (files::rename_without_replace(original, kept)) return unfinished();
    return kept;
}

Result<> put_back(const Path& staged, const Path& preview, const ChangedFile& file, const Path& backup) {
    const Path reviewed = TRY(files::join_archive_entry(staged / files_folder, file.path));
    // Comes before anything is moved, so a missing staged copy costs the player nothing.
    if (!TRY(has_file(reviewed))) return unfinished();
    const Path place = TRY(make_place(preview / files_folder, file.path));
    Path original;
    if (TRY(has_file(place))) {
        if (!file.existed)
            return fail("A new file appeared during Repair. It was kept. Try Repair again to preserve it in a backup.");
        original = TRY(move_aside(place, file.path, backup));
    }
    if (!files::rename_without_replace(reviewed, place)) return {};
    // The original goes back if the new file could not take its place. Should that fail too, it
    // stays in the backup, and the error is returned either way.
    if (!original.empty()) (void)files::rename_without_replace(original, place);
    return unfinished();
}

}

Result<std::vector<ChangedFile>> find_changed_files(const Path& preview, std::span<const files::OwnedFile> reviewed,
                                                    const files::GoOn& go_on) {
    TRY(has_file(preview / store::preview_installation.name));
    const Path folder = preview / files_folder;
    const auto names = TRY(names_in(folder, go_on));
    // One slot for each reviewed file: the parallel tasks write only their own, so they need no
    // lock, and the result keeps the order of `reviewed`.
    std::vector<std::optional<ChangedFile>> found(reviewed.size());
    TRY(in_parallel(reviewed.size(), [&](std::size_t i) -> Result<> {
        TRY(go_on(0));
        const Path path = TRY(place_of(reviewed[i], folder, names));
        const bool exists = TRY(has_file(path));
        // A player's file stays whatever it holds and is not compared; it is listed only when
        // missing, with `existed` false.
        const bool stays = exists && (is_players_file(reviewed[i].path) || TRY(is_unchanged(path, reviewed[i], go_on)));
        if (!stays) found[i] = {reviewed[i].path, exists};
        return {};
    }));
    std::vector<ChangedFile> changed;
    for (auto& file : found) if (file) changed.push_back(std::move(*file));
    return changed;
}

Result<> put_back(const Path& staged, const Path& preview, std::span<const ChangedFile> changed) {
    if (files::kind_of(preview) != files::Kind::folder) return conflict();
    TRY(make_ordinary_folder(preview / files_folder));
    const Path record = preview / store::preview_installation.name;
    TRY(has_file(record));
    // A fresh name for each run, so files of the same path from two repairs do not meet.
    const Path backup = preview / backups_folder / Uuid::random().text();
    for (const ChangedFile& file : changed) TRY(put_back(staged, preview, file, backup));
    // Asked again because the loop took time, and the rename below may replace what it finds.
    TRY(has_file(record));
    // It comes last: until then, the preview says that it needs repair.
    return files::rename(staged / record.filename(), record) ? unfinished() : Result<>();
}

std::optional<Path> find_backups(const Path& preview) {
    const Path backups = preview / backups_folder;
    files::Failure failure;
    // The order matters: a link is not followed, and `failure` is read after is_empty has set it.
    // A missing folder sets it and so counts as empty.
    const bool is_empty = files::is_link(backups) || std::filesystem::is_empty(backups, failure) || failure;
    return is_empty ? std::nullopt : std::optional(backups);
}

}
