/*
 * Saves a capture, or a clip cut from a film, outside the library. export_capture() checks the
 * request, lets the player choose a place, and looks the capture up again. write_clip() or
 * write_copy() then fills a draft beside the target, guided by one go_on that reports progress and
 * carries the stop. The draft gets the chosen name only once it is flushed and the owner has been
 * checked again.
 */
#include "capture/export.h"
#include "base/text.h"
#include "capture/clip.h"
#include "files/guards.h"
#include "storage/progress.h"
#include "storage/unfinished.h"
#include <fmt/format.h>

namespace capture {
namespace {

shell::FileDialog dialog_for(const Asset& asset, bool is_clip) {
    const bool is_picture = asset.kind == "screenshot";
    // The extension in this filter is also what check_destination() later demands of the chosen
    // name.
    return {.kind = shell::FileDialog::Kind::save_file,
            .title = "Export game capture",
            .filters = {is_picture ? shell::Filter{"PNG image", {"png"}} : shell::Filter{"MP4 video", {"mp4"}}},
            .file_name = is_clip ? fmt::format("tolvu-clip-{}.mp4", asset.id) : asset.file};
}

// The file as it is to be named, in its real folder.
Result<Path> check_destination(const Path& root, const Path& chosen, std::string_view extension) {
    files::Failure failure;
    // Both folders are resolved through their links, so that one leading into the library is
    // recognised by its real place. canonical() also fails for a folder that does not exist.
    const Path folder = std::filesystem::canonical(chosen.parent_path(), failure);
    if (failure) return fail("Choose an existing folder.");
    const Path library = std::filesystem::canonical(root, failure);
    if (failure) return fail("Capture storage is unavailable.");
    if (files::path_inside(library, folder) || files::is_link(chosen))
        return fail("Choose a file outside the capture library.");
    // For mp4, film.MP4 passes and a name without an extension does not.
    if (!same_ignoring_ascii_case(chosen.extension().native(), fmt::format(".{}", extension)))
        return fail(fmt::format("Choose a .{} file.", extension));
    return folder / chosen.filename();
}

Result<> write_clip(State& state, const Capture& film, const ClipRange& range, const Path& path,
                    const files::GoOn& go_on) {
    auto file = files::create(path, true);
    if (!file) return fail("Could not create the export file.");
    // The whole clip is in memory before any of it is written to the file.
    const std::string clip = TRY(prepare_clip(state, film.asset, film.file, range, go_on));
    if (file->write(std::as_bytes(std::span(clip)))) return fail("Could not write the exported clip.");
    return {};
}

Result<> write_copy(const Capture& capture, const Path& path, const files::GoOn& go_on) {
    const auto copied = files::copy(capture.file, path, go_on);
    if (copied) return {};
    return std::unexpected(copied.error().worded({.source = "The original capture is unavailable.",
                                                  .target = "Could not create the export file.",
                                                  .reading = "Could not copy the capture.",
                                                  .writing = "Could not copy the capture."}));
}

// Pages hear how far it is, and by which name the player stops it.
Result<> write_export(State& state, const Capture& capture, const std::optional<ClipRange>& clip, const Path& path,
                      std::stop_token stop) {
    files::Failure unknown;
    const std::uint64_t bytes = clip ? 0 : std::filesystem::file_size(capture.file, unknown);
    // The store is locked only while the work is entered, not during the writing, which may take
    // long.
    auto core = TRY(state.store.lock());
    const storage::BusyGame work(state.store, *core, Uuid::random().text(), std::move(stop));
    core.release();
    const auto go_on = storage::reported(state.shell, work, unknown ? 0 : bytes, "Capture export interrupted.",
                                         "tolvu-export-progress");
    return clip ? write_clip(state, capture, *clip, path, go_on) : write_copy(capture, path, go_on);
}

}

Result<std::optional<Path>> export_capture(State& state, std::string_view id, const Filter& filter,
                                           const std::optional<ClipRange>& clip, const std::stop_token& stop) {
    const auto [asset, file] = TRY(find_capture(state, id, filter));
    // Refused before the dialog opens, so that nobody picks a place in vain.
    if (clip && !filter.videos) return fail("Choose a recording or replay to trim.");
    if (clip) TRY(check_clip_range(*clip, asset.seconds));
    const auto dialog = dialog_for(asset, clip.has_value());
    const auto chosen = TRY(state.shell.pick(dialog));
    if (!chosen) return std::nullopt;

    const auto capture = TRY(find_capture(state, id, filter));                  // it may have changed since
    // find_capture() goes by the current owner, who may be another one by now, so the two have to
    // be compared.
    if (capture.asset.owner != asset.owner) return fail("That capture is unavailable for this game.");
    const Path target = TRY(check_destination(state.root, *chosen, dialog.filters[0].extensions[0]));
    // In the target's own folder, so that the rename need not cross volumes; the random name keeps
    // two exports apart.
    const Path draft = target.parent_path() / fmt::format(".tolvu-export-{}.tmp", Uuid::random().text());
    const auto unfinished = storage::Unfinished::list_file(state.store, draft);
    if (!unfinished) return fail("Could not create the export file.");
    TRY(write_export(state, capture, clip, draft, stop));
    const auto unsaved = fail("Could not save the exported capture.");
    // Flushed before the rename, so that the final name does not come to stand for data that is
    // not yet on the disk.
    if (auto written = files::open(draft); !written || written->flush()) return unsaved;
    // The writing may have taken long, so the owner is asked again. On failure the target has not
    // been touched.
    TRY(capture_owner(state));
    TRY(check_capture_owner(state, asset.owner));
    if (files::rename(draft, target)) return unsaved;
    // The path as the player chose it, not the resolved one.
    return *chosen;
}

}
