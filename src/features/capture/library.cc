/*
 * Keeps the list of captures and the rules by which an entry leads to a file. The index is one
 * state file, newest first, shared by all owners; add_capture() and delete_capture() read, alter
 * and write it whole under its lock. Paths come from resolve_capture_file(), which accepts an
 * entry only if its file name follows from its id and kind. Finding, listing and deleting go by
 * the current owner, and list_captures() first takes in what drafts left behind.
 */
#include "capture/library.h"
#include "base/text.h"
#include "capture/draft.h"
#include "store/state_files.h"
#include <algorithm>
#include <fmt/format.h>

namespace capture {
namespace {

constexpr std::size_t most_captures = 200;
// 5,368,709,120 bytes are 5 times 1,024 cubed, the 5 GiB of the message below.
constexpr std::uint64_t most_files = 1'000, most_bytes = 5'368'709'120;
constexpr const char* not_of_game = "That capture is unavailable for this game.";

struct Form { Kind kind; std::string_view prefix, extension; };
// Has to stay in the order of Kind, since capture_file_name() uses the kind as an index here.
constexpr Form forms[] = {{Kind::screenshot, "tolvu-shot-", ".png"},
                          {Kind::recording, "tolvu-", ".mp4"},
                          {Kind::replay, "tolvu-replay-", ".mp4"}};

constexpr std::string_view name_of(Kind kind) { return json::names<Kind>[std::size_t(kind)].text; }

const Form* form_of(std::string_view kind) {
    const auto found = std::ranges::find(forms, kind, [](const Form& form) { return name_of(form.kind); });
    return found == std::end(forms) ? nullptr : found;
}

std::string file_name_of(const Form& form, std::string_view id) {
    return fmt::format("{}{}{}", form.prefix, id, form.extension);
}

bool capture_matches_filter(const Asset& asset, const Filter& filter) {
    // Without a game everything passes, and filter.videos is not looked at.
    if (!filter.game_id) return true;
    const bool is_video = asset.kind == "recording" || asset.kind == "replay";
    return asset.game_id == *filter.game_id && (filter.videos ? is_video : asset.kind == "screenshot");
}

}

Result<> ensure_capture_folder(const Path& folder) {
    if (files::is_link(folder)) return fail("Capture folder is not a normal folder.");
    if (files::make_folders(folder)) return fail("Could not create your capture folder.");
    return {};
}

bool leads_elsewhere(const Path& root) { return files::is_link(root) || files::is_link(root / "captures"); }

Result<Path> check_capture_storage(const Path& root) {
    const Path folder = root / "captures";
    TRY(ensure_capture_folder(folder));
    files::Failure failure;
    std::uint64_t count = 0, bytes = 0;
    std::filesystem::directory_iterator file(folder, failure), end;
    for (; !failure && file != end; file.increment(failure)) {
        // Subfolders count too, but are not entered and add no bytes. The thousandth entry passes,
        // the next is refused.
        if (++count > most_files) return fail("Move older captures to another folder before saving more.");
        if (files::is_link(file->path()))
            return fail("Capture folder contains a linked file. Use a normal local capture folder.");
        files::Failure gone;
        // A file that vanishes between listing and measuring is left out of the sum and fails
        // nothing.
        if (const auto size = file->is_regular_file(gone) ? file->file_size(gone) : 0; !gone) bytes += size;
        if (bytes > most_bytes) return fail("Your captures use over 5 GiB. Move older captures before saving more.");
    }
    // A folder that cannot be read ends the loop as well, and an incomplete sum must not pass as a
    // good one.
    if (failure) return fail("Capture folder unavailable.");
    return folder;
}

std::string capture_file_name(Kind kind, const std::string& id) { return file_name_of(forms[std::size_t(kind)], id); }

Result<std::vector<Asset>> read_capture_index(const Path& root) {
    const auto [name, limit] = store::capture_index;
    auto index = TRY(store::load_state_file<std::vector<Asset>>(root / name, limit));
    if (index.size() > most_captures) return fail("Capture index exceeds its limit.");
    return index;
}

Result<> write_capture_index(const Path& root, const std::vector<Asset>& index) {
    return store::write_state_file(root / store::capture_index.name, index, store::capture_index.limit);
}

Result<Path> resolve_capture_file(const Path& root, const Asset& asset) {
    if (!is_canonical_uuid(asset.id)) return fail("Capture identity is invalid.");
    const Form* form = form_of(asset.kind);
    if (!form) return fail("Unknown capture type.");
    // The name is worked out anew and compared, so an entry cannot name a path of its own. A
    // screenshot with id X has to be tolvu-shot-X.png.
    if (asset.file != file_name_of(*form, asset.id)) return fail("Capture filename is invalid.");
    Path file = root / "captures" / asset.file;
    if (files::kind_of(file) != files::Kind::file) return fail("That capture is unavailable or was moved.");
    return file;
}

Result<> add_capture(State& state, Asset asset) {
    TRY(resolve_capture_file(state.root, asset));
    // Held from the reading to the writing; otherwise two captures that end together could each
    // write a list without the other.
    const auto lock = TRY(state.index.lock());
    auto index = TRY(read_capture_index(state.root));
    const auto is_same = [&](const Asset& one) { return one.id == asset.id && one.owner == asset.owner; };
    // Already there counts as success: a note can outlive the listing of its capture and be taken
    // up again.
    if (std::ranges::any_of(index, is_same)) return {};
    index.insert(index.begin(), std::move(asset));
    // With 200 entries, a new one drops the last of the list, whoever owns it. Only the entry
    // goes; its file stays in the folder.
    index.resize(std::min(index.size(), most_captures));
    return write_capture_index(state.root, index);
}

Result<Capture> find_capture(State& state, std::string_view id) {
    const std::string owner = TRY(capture_owner(state));
    auto index = TRY(read_capture_index(state.root));
    const auto found = std::ranges::find_if(index, [&](auto& one) { return one.id == id && one.owner == owner; });
    if (found == index.end()) return fail("That capture is not in your local library.");
    Path file = TRY(resolve_capture_file(state.root, *found));
    return Capture{std::move(*found), std::move(file)};
}

Result<Capture> find_capture(State& state, std::string_view id, const Filter& filter) {
    auto capture = TRY(find_capture(state, id));
    if (!capture_matches_filter(capture.asset, filter)) return fail(not_of_game);
    return capture;
}

// The pointer leads into the caller's index and holds only as long as that vector is not changed.
Result<Asset*> find_asset(std::vector<Asset>& index, std::string_view id, std::string_view owner,
                          const Filter& filter) {
    for (Asset& one : index)
        if (one.id == id && one.owner == owner && capture_matches_filter(one, filter)) return &one;
    return fail(not_of_game);
}

Result<Listing> list_captures(State& state, const Filter& filter) {
    const std::string owner = TRY(capture_owner(state));
    // Comes before the lock below, as add_capture() takes that lock itself.
    if (state.has_unlisted) keep_abandoned_captures(state);
    const auto lock = TRY(state.index.lock());
    Listing listing{.limit = most_captures};
    const auto index = TRY(read_capture_index(state.root));
    // A full list may have dropped older captures, so the answer names the folder where their
    // files are.
    if (index.size() == most_captures) listing.older_in = (state.root / "captures").native();
    for (auto& one : index) {
        if (one.owner != owner || !capture_matches_filter(one, filter)) continue;
        files::Failure failure;
        const auto file = resolve_capture_file(state.root, one);
        const auto bytes = file ? std::filesystem::file_size(*file, failure) : 0;
        // An entry without its file is left out of the answer but stays in the index.
        if (!file || failure) continue;
        // form_of() is not null here, as resolve_capture_file() has already refused unknown kinds.
        listing.items.push_back({one.id, form_of(one.kind)->kind, one.game_id, one.title, one.created_at, one.seconds,
                                 one.audio, bytes, one.markers});
    }
    return listing;
}

Result<> delete_capture(State& state, std::string_view id, const Filter& filter) {
    const auto lock = TRY(state.index.lock());
    const std::string owner = TRY(capture_owner(state));
    auto before = TRY(read_capture_index(state.root));
    const Asset* found = TRY(find_asset(before, id, owner, filter));
    const Path file = TRY(resolve_capture_file(state.root, *found));

    // The list from before stays whole: found points into it, and it is what gets restored if the
    // file cannot be removed.
    auto after = before;
    after.erase(after.begin() + (found - before.data()));
    const auto listed = write_capture_index(state.root, after);
    // A list that could not be written does not stop the deletion; other errors do, with the film
    // untouched.
    if (!listed && listed.error().code != store::not_written) return listed;
    const auto failure = files::remove(file);
    if (!failure) {
        // That alone may make room for a list on a full disk. One that still names the film does no harm.
        if (!listed) (void)write_capture_index(state.root, after);
        return {};
    }
    // The film is still there, so its entry comes back. If the shorter list was not written, there
    // is nothing to restore.
    if (listed) TRY(write_capture_index(state.root, before));
    return fail(failure == std::errc::text_file_busy || failure == std::errc::device_or_resource_busy
                    ? "Close the app using this capture, then try deleting it again."
                    : "Could not delete the selected capture.");
}

}
