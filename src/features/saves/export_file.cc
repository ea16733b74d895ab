/*
 * Asks the player for a new file and writes an export to it. The path is checked again before
 * writing; then files::place gets the target, the content and a reserved scratch path, and the
 * step at which it failed picks the message.
 */
#include "saves/export_file.h"
#include "base/text.h"
#include "files/guards.h"
#include "storage/unfinished.h"
#include <fmt/format.h>

namespace saves {

Result<std::optional<files::Path>> choose_export_file(shell::Shell& shell, ExportDialog dialog) {
    return shell.pick({.kind = shell::FileDialog::Kind::save_file,
                       .title = dialog.title,
                       .filters = {{dialog.kind, {dialog.extension}}},
                       .file_name = std::move(dialog.file_name),
                       .not_local = dialog.not_local,
                       .may_replace = false});
}

Result<> write_export_file(Store& store, const files::Path& path, std::string_view content,
                           std::string_view extension) {
    // The given extension has no dot and is in lower case: for "zip", a file Saves.ZIP passes, and
    // a name without an extension is refused.
    if (ascii_lower(path.extension().native()) != fmt::format(".{}", extension))
        return fail(fmt::format("Choose a filename ending in .{}.", extension));
    const files::Path folder = TRY(files::validate_local_folder(path.parent_path()));
    // Reserved in the target's own folder, so both names are on one volume.
    const auto temporary = TRY(storage::Scratch::reserve(store, folder, ".tmp"));
    const auto failed = files::place(folder / path.filename(), content, temporary.path);
    if (!failed) return {};
    switch (*failed) {
        case files::Step::create: return fail("Could not stage the save export.");
        case files::Step::write: case files::Step::flush: return fail("Could not flush the save export.");
        default: return fail("Could not save this export. Choose a new filename and try again.");
    }
}

}
