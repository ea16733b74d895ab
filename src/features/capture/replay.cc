/*
 * Keeps a replay buffer as a folder of short numbered film pieces and makes a clip of the newest
 * ones on request. make_replay_folder marks the folder as the launcher's own, rotate_replay_pieces
 * drops old pieces while filming goes on, and save_replay lists the wanted pieces and has the
 * encoder join them into a draft. The state lies in the folder: names give the order, and write
 * times, with the recorded beginnings, give the lengths. Removal deletes only a folder that
 * carries the mark and holds nothing unknown.
 */
#include "capture/replay.h"
#include "base/text.h"
#include "capture/draft.h"
#include "capture/encoder.h"
#include "capture/library.h"
#include "store/state_files.h"
#include <algorithm>
#include <cmath>
#include <fmt/format.h>
#include <thread>

namespace capture {
namespace {

using namespace std::chrono_literals;

// most_entries bounds how much of a folder is read, most_pieces how many pieces it may hold. The
// spare pieces are kept beyond those that the wanted length needs.
constexpr std::size_t most_entries = 301, most_pieces = 150, spare_pieces = 3;
constexpr std::uint64_t most_bytes = 134'217'728;
constexpr std::string_view piece_start = "part-", piece_end = ".ts", folder_start = "session-";
constexpr auto& owner_file = store::replay_owner;
constexpr const char* purpose = "tolvu-replay-buffer";
constexpr const char* unavailable = "Replay cache unavailable.";

// The digits in a piece's name, or nothing when it is no such name.
std::optional<std::string_view> digits_of(std::string_view name) {
    if (!name.starts_with(piece_start) || !name.ends_with(piece_end)) return std::nullopt;
    name.remove_prefix(piece_start.size()), name.remove_suffix(piece_end.size());
    return std::ranges::all_of(name, is_digit) ? std::optional(name) : std::nullopt;
}

// "part-00000012.ts" gives 12.
std::optional<std::uint64_t> number_of(const Path& piece) {
    return whole_number(digits_of(piece.filename().native()).value_or(""));
}

// The first entries of a folder, in the system's order. Nothing when they cannot be read.
std::optional<std::vector<Path>> entries_of(const Path& folder, std::size_t most) {
    files::Failure failure;
    std::vector<Path> entries;
    std::filesystem::directory_iterator entry(folder, failure), end;
    // An error on the way discards the entries already read, so a caller does not take part of a
    // folder for the whole.
    for (; !failure && entry != end && entries.size() < most; entry.increment(failure)) entries.push_back(*entry);
    return failure ? std::nullopt : std::optional(std::move(entries));
}

// Of the pieces only the last stay; the answer is the others.
std::vector<Path> keep_last(std::vector<Path>& pieces, std::size_t count) {
    // With 10 pieces and a count of 4, the first 6 are moved to the answer. A count above the size
    // takes none away. Only the lists change, not the files.
    const auto first = pieces.end() - std::ptrdiff_t(std::min(pieces.size(), count));
    std::vector<Path> others(pieces.begin(), first);
    pieces.erase(pieces.begin(), first);
    return others;
}

// The last one before a pause is short. When it and the one before were finished tells how short.
double length_of(const std::vector<Path>& pieces, std::size_t at, const Beginnings& begun) {
    // A piece runs from its recorded beginning, or else from the last write of the piece before
    // it, to its own last write. The first piece has none before it, so without a recorded
    // beginning it counts as full.
    const auto start = begun.find(number_of(pieces[at]).value_or(0));
    if (at == 0 && start == begun.end()) return piece_seconds;
    files::Failure failure;
    const auto end = std::filesystem::last_write_time(pieces[at], failure);
    const std::chrono::duration<double> length =
        end - (start != begun.end() ? start->second : std::filesystem::last_write_time(pieces[at - 1], failure));
    // The bounds keep a clock that was set back from giving a negative length, and a gap from
    // counting as more than one piece.
    return failure ? 0 : std::clamp<double>(length.count(), 0, piece_seconds);
}

// How many of the newest last so long together, to a second.
std::size_t count_lasting(const std::vector<Path>& pieces, double seconds, const Beginnings& begun) {
    // Goes back from the newest piece until a second or less is missing. If 30 seconds are asked
    // for and the pieces last 2 each, it answers 15; if the newest lasts only 1, those 15 make 29
    // and that is enough.
    std::size_t count = 0;
    while (count < pieces.size() && seconds > 1) seconds -= length_of(pieces, pieces.size() - ++count, begun);
    return count;
}

Result<std::uint64_t> size_of(const std::vector<Path>& pieces) {
    std::uint64_t bytes = 0;
    for (auto& piece : pieces) {
        files::Failure failure;
        bytes += std::filesystem::file_size(piece, failure);
        // Leaves before the sum is used, since file_size answers with the largest number when it
        // fails.
        if (failure) return fail("Replay segment unavailable.");
    }
    return bytes;
}

Result<> write_list(const Path& list, const std::vector<Path>& pieces) {
    std::string lines;
    // Bare names, which the encoder looks up beside the list. They are made of "part-", digits and
    // ".ts", so nothing in them needs escaping between the quotes.
    for (auto& piece : pieces) lines += fmt::format("file '{}'\n", piece.filename().native());
    auto file = files::create(list, true);
    if (!file || file->write(std::as_bytes(std::span(lines)))) return fail("Could not prepare the replay clip.");
    return {};
}

// The player, too, is to stay where he was when he asked.
Result<> wait_for_clip(State& state, const ReplaySource& replay, Encoder& encoder) {
    for (const auto patience = steady_now() + 10s;; std::this_thread::sleep_for(25ms)) {
        // Session and focus are looked at before the exit code, so a clip that is finished just as
        // the player switches away is still refused.
        if (!capture_session_valid(state, replay.target))
            return fail("Replay save was cancelled because the game or account session ended.");
        // While filming goes on, the game itself must be in front. Otherwise its overlay will do
        // as well.
        const bool is_played = target_in_foreground(state, replay.target);
        if (replay.is_filmed && !is_played)
            return fail("Replay save was interrupted by a focus change. Save again from the overlay.");
        if (!is_played && !is_in_overlay(state, replay.target))
            return fail("Replay save was cancelled after switching apps.");
        if (const auto code = encoder.exit_code())
            return *code == 0 ? Result<>()
                              : fail("Replay could not be assembled. Your temporary buffer remains available. " +
                                     encoder.complaint());
        // Comes after the exit code, so an encoder that has ended is judged by its result even
        // when the time is up.
        if (steady_now() > patience) return fail("Replay save timed out. Try a shorter replay.");
    }
}

// Nothing is encoded anew, so it takes a second at most.
Result<> join(State& state, const ReplaySource& replay, const Path& list, const Path& clip) {
    // "-c copy" takes the streams over as they are, and "-safe 1" accepts only plain relative
    // names in the list, as write_list writes them. "+faststart" moves the film's index to the
    // front of the file.
    auto encoder = TRY(Encoder::spawn(state, replay.program, replay.folder, replay.target,
                                      {"-hide_banner", "-loglevel", "error", "-threads", "1", "-f", "concat", "-safe",
                                       "1", "-i", list.filename(), "-c", "copy", "-movflags", "+faststart", clip}));
    auto joined = wait_for_clip(state, replay, encoder);
    // Stopped after a failure too, before save_replay removes the list and the clip that the
    // encoder works on.
    encoder.stop();
    return joined;
}

// The owner file must repeat the folder's own name, so a copy under another name does not count as
// the launcher's.
bool is_own_folder(const Path& folder) {
    const std::string name = folder.filename();
    if (!is_temporary_name(name, folder_start) || files::kind_of(folder) != files::Kind::folder) return false;
    const auto owner = store::read_state_file<json::Value>(folder / owner_file.name, owner_file.limit);
    return owner && owner->has("purpose", purpose) && owner->has("directory", name);
}

// One entry that fails this makes remove_replay_folder leave the whole folder as it is.
bool is_own_file(const Path& file) {
    const std::string name = file.filename();
    const bool is_known = name == owner_file.name || digits_of(name) ||
                          (name.starts_with("list-") && name.ends_with(".txt"));
    return is_known && files::kind_of(file) == files::Kind::file;
}

}

Result<Path> make_replay_folder(const Path& root, const std::string& id) {
    const std::string name = std::string(folder_start) + id;
    const Path folder = root / "replay" / name;
    TRY(ensure_capture_folder(folder.parent_path()));
    TRY(ensure_capture_folder(folder));
    const json::Value owner = json::Object{{"purpose", purpose}, {"directory", name}};
    // Without its owner file the folder would not be recognised by remove_replay_folder later, so
    // it is removed at once.
    if (auto written = store::write_state_file(folder / owner_file.name, owner, owner_file.limit); !written)
        return (void)files::remove(folder), std::unexpected(std::move(written.error()));
    return folder;
}

// In the folder's own name it would take a "%" for the place of a number.
std::string replay_pieces(const Path& folder) {
    std::string pattern;
    // "/a%b" becomes "/a%%b", which the encoder reads as a single "%" again.
    for (char c : folder.native()) pattern.append(c == '%' ? 2 : 1, c);
    return pattern + "/part-%08d.ts";
}

Result<std::vector<Path>> list_replay_pieces(const Path& folder) {
    auto pieces = entries_of(folder, most_entries);
    if (!pieces) return fail(unavailable);
    std::erase_if(*pieces, [](const Path& entry) { return !digits_of(entry.filename().native()); });
    if (std::ranges::any_of(*pieces, files::is_link)) return fail("Replay cache is unsafe.");
    // Order by text is order by number here because replay_pieces pads to eight digits: 00000009
    // comes before 00000010. Callers rely on the newest being last.
    std::ranges::sort(*pieces);
    if (pieces->size() > most_pieces) return fail("Replay cache exceeded its segment limit.");
    return std::move(*pieces);
}

// Needs the pieces in order. After "part-00000041.ts" comes 42; an empty buffer starts at 1.
std::uint64_t number_after(const std::vector<Path>& pieces) {
    const auto last = pieces.empty() ? std::nullopt : number_of(pieces.back());
    return last.value_or(0) + 1;
}

std::uint64_t seconds_of(const std::vector<Path>& pieces, const Beginnings& begun) {
    double seconds = 0;
    for (std::size_t at = 0; at < pieces.size(); ++at) seconds += length_of(pieces, at, begun);
    // Rounded once, at the end: lengths of 2, 2 and 0.6 make 5 seconds.
    return std::uint64_t(std::lround(seconds));
}

Result<> clear_replay_pieces(const Path& folder, std::uint64_t from) {
    // From 5 on, pieces 5 and 6 go and 4 stays. A piece whose number cannot be read goes too.
    for (auto& piece : TRY(list_replay_pieces(folder)))
        if (number_of(piece).value_or(from) >= from) (void)files::remove(piece);
    return {};
}

Result<std::vector<Path>> rotate_replay_pieces(const Path& folder, std::uint32_t seconds,
                                               const Beginnings& begun) {
    auto pieces = TRY(list_replay_pieces(folder));
    const auto wanted = count_lasting(pieces, seconds, begun) + spare_pieces;
    // If 15 pieces last long enough, 18 stay. At most 147 do, which leaves room for three new ones
    // before list_replay_pieces refuses the folder for having more than 150.
    const auto old = keep_last(pieces, std::min(wanted, most_pieces - spare_pieces));
    if (std::ranges::any_of(old, [](const Path& piece) { return bool(files::remove(piece)); }))
        return fail("Could not rotate the temporary replay buffer.");
    // Measured after the old pieces are gone, so only what stays counts against the limit.
    if (TRY(size_of(pieces)) > most_bytes) return fail("Replay buffer reached its 128 MiB limit and was stopped.");
    return pieces;
}

Result<> save_replay(State& state, const ReplaySource& replay) {
    auto pieces = TRY(list_replay_pieces(replay.folder));
    // While filming goes on the newest piece is still being written, so the clip ends with the one
    // before it.
    if (replay.is_filmed && !pieces.empty()) pieces.pop_back();
    // The answer is dropped on purpose: the older pieces leave this list, but their files stay in
    // the buffer.
    keep_last(pieces, count_lasting(pieces, replay.options.replay_seconds, replay.begun));
    if (pieces.empty()) return fail("Let the replay buffer run for at least two seconds before saving.");
    const Path captures = TRY(check_capture_storage(state.root));
    // A disk that is full to the last byte would end the buffer as well.
    TRY(files::ensure_free_space(captures, TRY(size_of(pieces)) + room_for_buffer, "this replay"));

    Draft clip(state, replay.target, Kind::replay, replay.options.audio);
    const Path list = replay.folder / fmt::format("list-{}.txt", Uuid::random().text());
    auto saved = write_list(list, pieces);
    if (saved) saved = join(state, replay, list, clip.file());
    (void)files::remove(list);
    // The list is gone by now in either case. The half-made clip goes as well, while the pieces
    // stay for another try.
    if (!saved) return (void)files::remove(clip.file()), saved;
    return clip.keep(pieces.size() * piece_seconds);
}

void remove_replay_folder(const Path& folder) {
    if (!is_own_folder(folder)) return;
    // Asks for one entry more than allowed, to tell a folder with exactly 301 entries from a
    // fuller one.
    const auto entries = entries_of(folder, most_entries + 1);
    if (!entries || entries->size() > most_entries || !std::ranges::all_of(*entries, is_own_file)) return;
    const Path owner = folder / owner_file.name;
    // Deletion starts only after the check of the entries above, and the owner file goes last: if
    // a removal fails, the folder is still recognised and remove_replay_leftovers can try again.
    for (auto& file : *entries) if (file != owner && files::remove(file)) return;
    (void)files::remove(owner);
    (void)files::remove(folder);
}

void remove_replay_leftovers(const Path& root) {
    files::Failure failure;
    std::filesystem::directory_iterator folder(root / "replay", failure), end;
    // If the "replay" folder cannot be opened, as when there is none, failure is set and the loop
    // does not run.
    for (; !failure && folder != end; folder.increment(failure)) remove_replay_folder(*folder);
}

}
