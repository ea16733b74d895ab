#include "capture/session.h"
#include "account/session.h"
#include "capture/draft.h"
#include "capture/encoder.h"
#include "capture/library.h"
#include "capture/recorder.h"
#include "capture/replay.h"
#include "launch/state.h"
#include <algorithm>

namespace capture {
namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

constexpr std::uint32_t replay_lengths[] = {30, 60, 120};
constexpr std::size_t most_waiting_saves = 2;
constexpr const char* buffer = "the replay buffer";
constexpr const char* has_stopped = "The recorder stopped unexpectedly. ";
constexpr int most_idle_passes = 125;                         // some ten seconds
constexpr auto rest_after_change = 1s;                        // of the window's size: who drags it pauses on the way
constexpr auto shortest_film = 2s;                            // between two of its sizes, and after the last

// One recording or replay buffer, on a thread of its own.
class Film {
public:
    Film(State& state, CaptureTarget target, Path program, const Session& session)
        : state(state), target(std::move(target)), program(std::move(program)), kind(session.kind),
          options(session.options), end(session.end.get_token()) {}
    Result<> run();

private:
    // The player controls stay closed as long as the recorder runs.
    struct Recorder {
        std::shared_ptr<void> hold;
        Encoder encoder;
        steady_clock::time_point since = steady_now();
        std::uint64_t written = 0;                            // bytes of the recording, or pieces of the buffer
        int idle_passes = 0;                                  // since that grew
    };
    struct Size {
        int width = 0, height = 0;
        bool operator==(const Size&) const = default;
    };

    bool is_replay() const { return kind == Kind::replay; }
    std::uint64_t seconds_since_start() const;
    std::optional<Size> size_of_window();
    std::vector<std::string> arguments() const;
    Result<> finish(std::string text) { return ending = std::move(text), Result<>(); }

    Result<> pass();
    Result<> notice_gap();
    void answer_save();
    Result<> follow_window();
    Result<> end_film();
    Result<> start();
    Result<> leave_game();
    Result<> pause();
    Result<> check_recorder();
    bool hangs();
    Result<> wait_for_room(const Error& lack);
    Result<> count();
    void stop_recorder();
    Result<> keep_recording();

    State& state;
    const CaptureTarget target;
    const Path program;
    const Kind kind;
    const Options options;
    const std::stop_token end;

    std::optional<Draft> recording;
    bool has_kept = false;                                    // one of its films
    Path folder;                                              // of a replay buffer
    std::optional<CaptureTarget> input;                       // how the window can be filmed
    std::optional<Recorder> recorder;
    std::optional<Size> seen, filmed;                         // the window's, in the last pass and in the film
    steady_clock::time_point changed;                         // when that of the window last did
    std::uint64_t last_piece = 0;                             // the one that was being written in the last pass
    Beginnings begun;
    std::optional<steady_clock::time_point> started, lost_at;
    steady_clock::time_point in_sight = steady_now();         // when the player was last in the game or the overlay
    bool is_pause_told = true, waits_for_room = false;
    std::chrono::milliseconds clock_lead = lead_of_clock();
    std::optional<std::string> ending;

    static std::chrono::milliseconds lead_of_clock();
};

std::uint64_t Film::seconds_since_start() const {
    if (!started) return 0;
    return std::uint64_t(std::chrono::duration_cast<std::chrono::seconds>(steady_now() - *started).count());
}

std::optional<Film::Size> Film::size_of_window() {
    const auto window = state.shell.desktop().find(target.window, target.process_id);
    return window ? std::optional(Size{window->place.width, window->place.height}) : std::nullopt;
}

// A key frame every two seconds, so that each piece, and each part of a recording that was cut off, can be played.
std::vector<std::string> Film::arguments() const {
    auto words = capture_input_arguments(*input);
    const auto add = [&](std::initializer_list<std::string> more) { words.insert(words.end(), more); };
    if (options.audio)
        add({"-probesize", "32", "-analyzeduration", "100000", "-f", "s16le", "-ar", "48000", "-ac", "2", "-i",
             "pipe:0", "-c:a", "aac", "-b:a", "160k", "-af", "aresample=async=1:first_pts=0", "-shortest"});
    else add({"-an"});
    add({"-vf", "scale=1280:720:force_original_aspect_ratio=decrease,pad=ceil(iw/2)*2:ceil(ih/2)*2",
         "-c:v", "libx264", "-preset", "ultrafast", "-b:v", "2500k", "-maxrate", "4000k", "-bufsize", "8000k",
         "-threads", "2", "-g", "60", "-keyint_min", "60", "-sc_threshold", "0", "-filter_threads", "1",
         "-pix_fmt", "yuv420p"});
    if (is_replay())
        add({"-f", "segment", "-segment_time", std::to_string(piece_seconds), "-segment_format", "mpegts",
             "-reset_timestamps", "1", "-segment_start_number", std::to_string(last_piece), replay_pieces(folder)});
    else add({"-flush_packets", "1", "-t", "3600", "-fs", "2147483648", "-movflags",
              "+frag_keyframe+empty_moov+default_base_moof", recording->file()});
    return words;
}

Result<> Film::run() {
    TRY(check_capture_storage(state.root));
    if (is_replay()) folder = TRY(make_replay_folder(state.root, Uuid::random().text()));
    else recording.emplace(state, target, kind, options.audio);
    Result<> done;
    for (Bell nobody; (done = pass()) && !ending;) nobody.wait(end, 80ms);
    stop_recorder();
    if (!is_replay()) {
        const auto kept = keep_recording();
        if (done) done = kept;                                // what failed first tells more
        if (done) set_capture_notice(state, *ending + (has_kept ? " Saved to your captures." : ""));
        else TRY(files::ensure_free_space(state.root, 1, "this recording"));
    } else {
        remove_replay_folder(folder);
        if (done) set_capture_notice(state, "Replay buffer stopped. Unsaved temporary segments were removed; saved "
                                            "clips stay in Captures.");
    }
    return done;
}

Result<> Film::keep_recording() {
    if (remove_if_empty(recording->file())) return {};
    TRY(recording->keep(seconds_since_start()));
    has_kept = true;
    return {};
}

Result<> Film::pass() {
    if (end.stop_requested()) return finish("Capture stopped.");
    if (!capture_session_valid(state, target)) return finish("Game or account session ended.");
    TRY(notice_gap());
    if (is_replay()) answer_save();
    TRY(target_in_foreground(state, target) ? follow_window() : leave_game());
    if (recorder) TRY(check_recorder());
    if (started && steady_now() - *started > 3600s) return finish("Capture reached its one-hour session limit.");
    return ending ? Result<>() : count();
}

// The recorder dates its pictures by the clock of the day. When that jumps, because the computer slept or the clock was
// set, it fills the gap with copies of one picture, and these push the played moments out of the buffer.
std::chrono::milliseconds Film::lead_of_clock() {
    const auto running = std::chrono::duration_cast<std::chrono::milliseconds>(steady_now().time_since_epoch());
    return std::chrono::milliseconds(now_unix_ms()) - running;
}

Result<> Film::notice_gap() {
    const auto lead = lead_of_clock(), jump = lead - std::exchange(clock_lead, lead);
    if (!recorder || std::chrono::abs(jump) < 500ms) return {};
    recorder->encoder.kill();
    recorder.reset();
    if (is_replay()) return clear_replay_pieces(folder, last_piece);
    return finish("Recording ended when the computer slept or its clock was changed.");
}

void Film::answer_save() {
    std::promise<Result<>> wanted;
    {
        const auto session = state.session.lock();
        if (!session || (**session)->saves.empty()) return;
        wanted = std::move((**session)->saves.front());
        (**session)->saves.pop_front();
    }
    auto saved = save_replay(state, {target, program, folder, options, begun, recorder.has_value()});
    set_capture_notice(state, saved ? "Replay saved to your local captures." : saved.error().text);
    is_pause_told = true;                                     // he opens the overlay to read this
    wanted.set_value(std::move(saved));
}

// The recorder cannot follow a window to another size, nor could the pieces be joined. So a recording goes on in another
// film, and a replay buffer starts anew.
Result<> Film::follow_window() {
    in_sight = steady_now();
    const auto size = size_of_window(), before = std::exchange(seen, size);
    if (before && size != before) changed = steady_now();
    if (recorder && size && size != filmed) TRY(end_film());
    const bool is_at_rest = size && size == before && steady_now() - changed >= rest_after_change;
    return recorder || !is_at_rest ? Result<>() : start();
}

Result<> Film::end_film() {
    const bool is_worth_keeping = steady_now() - recorder->since >= shortest_film;
    stop_recorder();
    if (is_replay()) return {};
    if (is_worth_keeping) TRY(keep_recording());
    else (void)files::remove(recording->file());
    recording.emplace(state, target, kind, options.audio, has_kept ? shortest_film / 1s : 0);
    return {};
}

Result<> Film::start() {
    auto hold = state.overlay.barrier.film();
    if (!hold) return {};
    if (!input) input = TRY(probe_window_capture(state, program, target));
    if (end.stop_requested() || !capture_session_valid(state, target) || !target_in_foreground(state, target)) return {};

    const char* notice = started ? "The game's window changed its size, so the recording goes on in another film."
                                 : "Recording this game window.";
    if (is_replay()) {
        notice = "Replay buffering while this game is active.";
        if (filmed && filmed != seen) {
            TRY(clear_replay_pieces(folder));
            notice = "The game's window changed its size, so the replay buffer started anew.";
        }
        if (const auto room = files::ensure_free_space(folder, room_for_buffer, buffer); !room)
            return started ? wait_for_room(room.error()) : room;
        last_piece = started ? number_after(TRY(list_replay_pieces(folder))) : 0;
    }
    recorder.emplace(std::move(hold),
                     TRY(Encoder::spawn(state, program, state.root, *input, arguments(), options.audio)));
    begun[last_piece] = std::filesystem::file_time_type::clock::now();
    filmed = seen;
    if (!started) started = steady_now();
    lost_at.reset();
    is_pause_told = waits_for_room = false;
    set_capture_notice(state, notice);
    return {};
}

void Film::stop_recorder() {
    if (recorder) recorder->encoder.stop();
    recorder.reset();
}

Result<> Film::leave_game() {
    const bool was_filmed = recorder.has_value();
    stop_recorder();
    if (is_replay()) return pause();
    const char* left = "Recording ended when you switched away from the game.";
    const bool is_at_overlay = is_in_overlay(state, target);
    if (was_filmed || (started && is_at_overlay)) return finish(left);
    if (is_at_overlay) in_sight = steady_now();
    if (steady_now() - in_sight > 6s)
        return finish(started ? left : "Capture cancelled before returning to the game.");
    return {};
}

Result<> Film::pause() {
    if (state.overlay.barrier.is_opening_over(target.window) || is_in_overlay(state, target)) {
        in_sight = steady_now();
        if (!std::exchange(is_pause_told, true))
            set_capture_notice(state, "Replay paused in your overlay. Save the last moments or return to play.");
    }
    // The focus takes a moment from one window to the next.
    if (steady_now() - in_sight < 500ms || TRY(list_replay_pieces(folder)).empty()) return {};
    set_capture_notice(state, "Replay paused outside the game. Unsaved buffer cleared.");
    return clear_replay_pieces(folder);
}

// When the game's window closes or changes, the recorder fails a moment before that is seen here.
Result<> Film::check_recorder() {
    auto& encoder = recorder->encoder;
    const auto code = encoder.exit_code();
    if (!code && !encoder.has_lost_sound()) return hangs() ? fail(has_stopped + encoder.complaint()) : Result<>();
    if (!lost_at) lost_at = steady_now();
    if (steady_now() - *lost_at < 300ms) return {};
    if (encoder.has_lost_sound() && code.value_or(0) == 0)    // without sound it ends, and well
        return fail("Game audio disconnected. The capture has stopped; choose video only to continue.");
    const auto room = is_replay() ? files::ensure_free_space(folder, room_for_buffer, buffer) : Result<>();
    if (room) return fail(has_stopped + encoder.complaint());
    recorder.reset();
    TRY(wait_for_room(room.error()));
    return clear_replay_pieces(folder, last_piece);
}

// It writes something every two seconds: of a still picture, too, because it is to keep nothing back. Passes are
// counted, not the time: the whole computer may have stood still.
bool Film::hangs() {
    files::Failure failure;
    const auto written = is_replay() ? last_piece : std::filesystem::file_size(recording->file(), failure);
    const bool has_grown = std::exchange(recorder->written, written) != written;
    recorder->idle_passes = has_grown ? 0 : recorder->idle_passes + 1;
    return recorder->idle_passes > most_idle_passes;
}

// What the buffer has can still be saved then.
Result<> Film::wait_for_room(const Error& lack) {
    is_pause_told = true;
    if (!std::exchange(waits_for_room, true)) set_capture_notice(state, lack.text);
    return {};
}

Result<> Film::count() {
    auto seconds = seconds_since_start();
    if (is_replay()) {
        auto pieces = TRY(rotate_replay_pieces(folder, options.replay_seconds, begun));
        if (!pieces.empty()) last_piece = number_after(pieces) - 1;
        if (recorder && !pieces.empty()) pieces.pop_back();
        seconds = std::min<std::uint64_t>(seconds_of(pieces, begun), options.replay_seconds);
    }
    if (const auto session = state.session.lock()) {
        (**session)->phase = recorder ? Phase::capturing : started ? Phase::paused : Phase::armed;
        (**session)->seconds = seconds;
    }
    return {};
}

// However the session ends, another may begin, and nobody waits for this one.
struct Ending {
    State& state;
    ~Ending() {
        const auto session = state.session.lock();
        if (!session) return;
        for (auto& save : (**session)->saves) save.set_value(fail(replay_unfinished));
        (*session)->reset();
    }
};

void save_by_key(State& state) {
    const auto target = resolve_capture_target(state, Seen::in_front);
    if (!target || target->game_session.kind != overlay::GameTarget::Kind::launched) return;
    if (!target_in_foreground(state, *target)) return;
    if (const auto queued = queue_replay_save(state); !queued) set_capture_notice(state, queued.error().text);
}

}

Result<> start_capture_session(State& state, CaptureTarget target, Kind kind, const Options& options) {
    if (!std::ranges::count(replay_lengths, options.replay_seconds))
        return fail("Choose a 30, 60 or 120 second replay buffer.");
    if (options.audio && !platform::GameSound::is_supported())
        return fail("Game audio needs Windows build 20348 or newer. Choose video only.");
    if (state.installing) return fail("Wait for the recorder installation.");
    Path program = TRY(recorder_ready(state.root));
    TRY(check_capture_storage(state.root));
    auto session = TRY(state.session.lock());
    if (*session) return fail("Stop the current recording or replay buffer first.");
    session->emplace(Session{.kind = kind, .options = options});
    const auto film = std::make_shared<Film>(state, std::move(target), std::move(program), **session);
    // Still under the lock, so that no other session can take the thread meanwhile. The one before needs neither.
    const bool has_begun = state.filming.start("tolvu-capture", [&state, film](std::stop_token) {
        const Ending ending{state};
        if (const auto done = film->run(); !done) set_capture_notice(state, done.error().text);
    });
    if (has_begun) return {};
    session->reset();
    return fail("Replay start interrupted.");
}

Result<std::future<Result<>>> queue_replay_save(State& state) {
    const auto session = TRY(state.session.lock());
    if (!*session || (*session)->kind != Kind::replay) return fail("Start the replay buffer first.");
    auto& saves = (*session)->saves;
    if (saves.size() >= most_waiting_saves)
        return fail("A replay is already queued or the buffer ended. Try again after the current save.");
    return saves.emplace_back().get_future();
}

void watch_replay_key(State& state) {
    const auto front = state.shell.desktop().front();
    bool is_wanted = front && state.overlay.is_enabled() && is_recorder_installed(state.root);
    if (is_wanted) {
        const auto core = state.store.try_lock();
        if (!core) return;
        is_wanted = account::live_caller(**core) && std::ranges::any_of((*core)->launch->games, [&](auto& game) {
            return platform::is_in_session(front->pid, game.second.process.id());
        });
    }
    follow_key(state, "ctrl-shift-f10", platform::Desktop::Use::own, is_wanted, save_by_key);
}

}
