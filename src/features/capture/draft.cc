/*
 * Carries a capture from its start to its place in the index, even when its maker is gone. A Draft
 * writes a note and holds its lock while the capture is made; keep() settles length and time and
 * hands the asset to add_capture(). The destructor removes the note, unless a file is there that
 * was not listed. Such leftovers set state.has_unlisted, and keep_abandoned_captures() goes
 * through the unlocked notes to list or clear them.
 */
#include "capture/draft.h"
#include "base/text.h"
#include "capture/film_length.h"
#include "capture/library.h"
#include "capture/preview.h"
#include "files/look.h"
#include "store/state_files.h"
#include <algorithm>
#include <fmt/chrono.h>

namespace capture {
namespace {

using std::chrono::milliseconds;

constexpr const char* notes = "unfinished";
constexpr std::uint64_t longest_note = store::capture_note.limit;
constexpr std::uint64_t longest_head = 1'024;                 // of a film

Asset new_asset(const CaptureTarget& target, Kind kind, bool audio, std::uint64_t least_seconds) {
    const std::string id = Uuid::random().text();
    return {.id = id,
            .file = capture_file_name(kind, id),
            .kind = std::string(json::names<Kind>[std::size_t(kind)].text),
            .game_id = target.game_session.game_id,
            .title = std::string(first_characters(target.game_session.title, 180)),
            .seconds = least_seconds,
            .audio = audio,
            .owner = target.owner};
}

// 1,500 gives 1970-01-01T00:00:01.500+00:00, while 2,000 gives no fraction at all.
std::string as_text(std::uint64_t unix_ms) {
    const auto fraction = unix_ms % 1000 ? fmt::format(".{:03}", unix_ms % 1000) : "";
    return fmt::format("{:%FT%T}{}+00:00", fmt::gmtime(std::time_t(unix_ms / 1000)), fraction);
}

std::optional<milliseconds> length_of(const Path& film) {
    const auto file = files::open(film);
    return file ? film_length(*file) : std::nullopt;
}

// Cuts rather than rounds: 2,999 ms counts as 2, which is too short for a film noted with 3.
std::uint64_t whole_seconds(milliseconds length) { return std::uint64_t(length / std::chrono::seconds(1)); }

// The seconds in a note are the least that its film has to play.
bool remove_if_scrap(const Asset& noted, const Path& film) {
    // Zero sets no minimum. Otherwise true means that the film is gone: an unknown length or a
    // failed removal gives false.
    if (noted.seconds == 0) return false;
    const auto length = length_of(film);
    return length && whole_seconds(*length) < noted.seconds && !files::remove(film);
}

// What only the file can tell when nobody else is left. False when there is nothing to see in it.
bool complete(Asset& asset, const Path& file) {
    const auto written = files::written_at(file);
    if (!written) return false;
    asset.created_at = as_text(*written);
    if (asset.kind == "screenshot") return preview_screenshot(file, PreviewSize::thumbnail).has_value();
    const auto length = length_of(file).value_or(milliseconds(0));
    asset.seconds = whole_seconds(length);
    return length > milliseconds(0);
}

}

Draft::Draft(State& state, const CaptureTarget& target, Kind kind, bool audio, std::uint64_t least_seconds)
    : state(state), asset(new_asset(target, kind, audio, least_seconds)), path(state.root / "captures" / asset.file),
      note(state.root / notes / (asset.id + ".json")) {
    (void)store::write_state_file(note, asset, longest_note); // a capture without one can still be made
    if (auto locked = files::lock(note)) lock = std::move(*locked);
}

Draft::~Draft() {
    const bool is_unlisted = !is_kept && files::kind_of(path) != files::Kind::missing;
    // A film scrapped by keep() is missing here, so its note goes too although is_kept is false.
    if (!is_unlisted) (void)files::remove(note);
    lock = {};                                                // before somebody hears of it, and takes it up
    if (is_unlisted) state.has_unlisted = true;
}

// A recorder films less than it runs: it takes a moment to begin and to end, each time that it is started.
Result<> Draft::keep(std::uint64_t seconds) {
    // Has to come before asset.seconds is overwritten, as until then it holds the minimum. A
    // scrapped film counts as success, with nothing listed.
    if (remove_if_scrap(asset, path)) return {};
    const auto length = length_of(path);
    asset.seconds = length ? std::min(whole_seconds(*length), seconds) : seconds;
    asset.created_at = as_text(now_unix_ms());
    // On failure is_kept stays false, so the destructor leaves the note of an existing file for a
    // later try.
    TRY(add_capture(state, asset));
    is_kept = true;
    return {};
}

bool remove_if_empty(const Path& film) {
    files::Failure failure;
    // 1,024 bytes are removed, 1,025 are kept. When the size cannot be read, nothing is removed
    // but the answer is still true.
    const auto size = std::filesystem::file_size(film, failure);
    if (!failure && size > longest_head) return false;
    if (!failure) (void)files::remove(film);
    return true;
}

void keep_abandoned_captures(State& state) {
    // Cleared before the pass, so that what sets it meanwhile is not wiped out at the end.
    state.has_unlisted = false;
    files::Failure failure;
    std::filesystem::directory_iterator note(state.root / notes, failure), end;
    for (; !failure && note != end; note.increment(failure)) {
        const auto lock = files::lock(*note);
        if (!lock) continue;                                  // it is being made
        auto asset = store::read_state_file<Asset>(*note, longest_note);
        const auto file = asset ? resolve_capture_file(state.root, *asset) : std::unexpected(asset.error());
        // The order matters: remove_if_scrap() reads the noted minimum, which complete() then
        // replaces by the film's own length.
        const bool can_be_seen = file && !remove_if_scrap(*asset, *file) && complete(*asset, *file);
        if (file && !can_be_seen) remove_if_empty(*file);
        // An unreadable note goes here as well, since it yields no file. If add_capture() fails,
        // the note stays for another pass.
        if (!can_be_seen || add_capture(state, *asset)) (void)files::remove(*note);
        else state.has_unlisted = true;
    }
}

}
