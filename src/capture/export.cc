/*
 * Saves a capture, or a clip cut from it, where the player chooses. `export_capture` finds the
 * capture, asks for a place, finds the capture again and has `check_destination` resolve the
 * place. The content goes into a draft beside the target, which gets its name only once it is
 * complete and flushed and the owner has been checked again. A failure before that leaves the
 * target as it was, and `Draft` removes what was written.
 */
#include "capture/export.h"
#include "base/text.h"
#include "capture/clip.h"
#include "files/guards.h"
#include <fmt/format.h>

namespace capture {
namespace {

// Gone with the value, unless it got its name before.
struct Draft {
    const Path path;
    // After the rename nothing is left at this path, so a failure to remove it does not count.
    ~Draft() { (void)files::remove(path); }
};

shell::FileDialog dialog_for(const Asset& asset, bool is_clip) {
    const bool is_picture = asset.kind == "screenshot";
    return {.kind = shell::FileDialog::Kind::save_file,
            .title = "Export game capture",
            .filters = {is_picture ? shell::Filter{"PNG image", {"png"}} : shell::Filter{"MP4 video", {"mp4"}}},
            .file_name = is_clip ? fmt::format("tolvu-clip-{}.mp4", asset.id) : asset.file};
}

// The file as it is to be named, in its real folder.
Result<Path> check_destination(const Path& root, const Path& chosen, std::string_view extension) {
    files::Failure failure;
    // Only the folder is resolved, since the file need not exist yet. A link that leads into the
    // library is thereby seen for what it is.
    const Path folder = std::filesystem::canonical(chosen.parent_path(), failure);
    if (failure) return fail("Choose an existing folder.");
    const Path library = std::filesystem::canonical(root, failure);
    if (failure) return fail("Capture storage is unavailable.");
    if (files::path_inside(library, folder) || files::is_link(chosen))
        return fail("Choose a file outside the capture library.");
    if (!same_ignoring_ascii_case(chosen.extension().native(), fmt::format(".{}", extension)))
        return fail(fmt::format("Choose a .{} file.", extension));
    return folder / chosen.filename();
}

Result<> write_clip(State& state, const Capture& film, const ClipRange& range, const Path& path,
                    const std::stop_token& stop) {
    // Comes before the clip is prepared, so that a folder that cannot be written to is noticed
    // before that work.
    auto file = files::create(path, true);
    if (!file) return fail("Could not create the export file.");
    const std::string clip = TRY(prepare_clip(state, film.asset, film.file, range, stop));
    if (file->write(std::as_bytes(std::span(clip)))) return fail("Could not write the exported clip.");
    return {};
}

Result<> write_copy(const Capture& capture, const Path& path, const std::stop_token& stop) {
    const auto copied = files::copy(capture.file, path, files::until(stop));
    if (copied) return {};
    return std::unexpected(copied.error().worded({.source = "The original capture is unavailable.",
                                                  .target = "Could not create the export file.",
                                                  .reading = "Could not copy the capture.",
                                                  .writing = "Could not copy the capture."}));
}

}

Result<std::optional<Path>> export_capture(State& state, std::string_view id, const Filter& filter,
                                           const std::optional<ClipRange>& clip, const std::stop_token& stop) {
    const auto [asset, file] = TRY(find_capture(state, id, filter));
    if (clip && !filter.videos) return fail("Choose a recording or replay to trim.");
    // Checked before the dialog, so that nobody picks a place for a clip that cannot be made.
    if (clip) TRY(check_clip_range(*clip, asset.seconds));
    const auto dialog = dialog_for(asset, clip.has_value());
    const auto chosen = state.shell.pick(dialog);
    // Choosing nothing is no error: the caller gets an empty value.
    if (!chosen) return std::nullopt;
    if (!chosen->is_absolute()) return fail("Choose a local file.");

    const auto capture = TRY(find_capture(state, id, filter));                  // it may have changed since
    if (capture.asset.owner != asset.owner) return fail("That capture is unavailable for this game.");
    const Path target = TRY(check_destination(state.root, *chosen, dialog.filters[0].extensions[0]));
    // It lies in the target's folder because a rename cannot cross file systems. The random UUID
    // keeps exports that run at the same time apart.
    const Draft draft{target.parent_path() / fmt::format(".tolvu-export-{}.tmp", Uuid::random().text())};
    TRY(clip ? write_clip(state, capture, *clip, draft.path, stop) : write_copy(capture, draft.path, stop));
    const auto unsaved = fail("Could not save the exported capture.");
    // Flushed before the rename, so that the final name does not stand for content that is not yet
    // written out.
    if (auto written = files::open(draft.path); !written || written->flush()) return unsaved;
    // The dialog and the copying take time, so the owner is checked once more before the file gets
    // its name.
    TRY(capture_owner(state));
    TRY(check_capture_owner(state, asset.owner));
    if (files::rename(draft.path, target)) return unsaved;
    return *chosen;
}

}
