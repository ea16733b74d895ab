/*
 * Connects the pages of the program with its captures: looking through them, previewing and
 * exporting them, and running recordings, replays and screenshots. The table at the end ties each
 * command's name to a handler, its argument names and the windows that may call it. Handlers that
 * show or change existing captures first turn the calling window into a filter, which binds the
 * main window to one game. Those that run captures work on the session in the shared state, which
 * they read or stop under its lock.
 */
#include "base/text.h"
#include "capture/clip.h"
#include "capture/export.h"
#include "capture/library.h"
#include "capture/markers.h"
#include "capture/preview.h"
#include "capture/recorder.h"
#include "capture/screenshots.h"
#include "capture/session.h"
#include "capture/sharing.h"
#include "platform/game_sound.h"
#include "shell/configuration.h"
#include "storage/busy.h"
#include "storage/state.h"

using namespace commands;

namespace {

using capture::Filter, capture::Kind, capture::Options, capture::State;
using std::optional, std::string;

// The library shows one game's captures, the overlay all.
Result<Filter> check_capture_caller(const Window& window, optional<string> game_id, optional<bool> videos = {}) {
    // Any window but the main one gets an empty filter, and a game it may have sent is ignored.
    // The main window has to name a game: a blank id, or one longer than 256 bytes, is refused.
    // Trimming serves the test only; the id goes on as it came.
    if (window.label != shell::main_window.label) return Filter{};
    if (!game_id || trim(*game_id).empty() || game_id->size() > 256) return fail("Choose a game in your library.");
    return Filter{std::move(game_id), videos.value_or(false)};
}

Result<capture::Listing> overlay_capture_list(State& state, const Window& window, optional<string> game_id,
                                              optional<bool> videos) {
    return list_captures(state, TRY(check_capture_caller(window, std::move(game_id), videos)));
}

Result<> overlay_capture_open(State& state, const Window& window, string id, optional<string> game_id,
                              optional<bool> videos) {
    const auto filter = TRY(check_capture_caller(window, std::move(game_id), videos));
    // The lookup gets the filter too, so a capture's id alone is not enough for the main window:
    // it has to come with the game.
    const auto [asset, file] = TRY(find_capture(state, id, filter));
    if (!state.shell.open(file)) return fail("Could not open that capture.");
    return {};
}

Result<> overlay_capture_delete(State& state, const Window& window, string id, optional<string> game_id,
                                optional<bool> videos) {
    return delete_capture(state, id, TRY(check_capture_caller(window, std::move(game_id), videos)));
}

Result<string> overlay_capture_preview(State& state, const Window& window, string id, optional<string> game_id,
                                       optional<bool> enlarged, optional<bool> thumbnail) {
    using Size = capture::PreviewSize;
    const auto filter = TRY(check_capture_caller(window, std::move(game_id)));
    // Looked up without the filter, so that a capture of another game and a capture that is no
    // screenshot can each be refused in words of their own below.
    const auto [asset, file] = TRY(find_capture(state, id));
    if (filter.game_id && asset.game_id != *filter.game_id)
        return fail("That screenshot is unavailable for this game.");
    if (asset.kind != "screenshot")
        return fail("Only screenshot previews are available here. Open videos in your local player.");
    // The overlay gets the usual size whatever it asks for. In the library a thumbnail wins when
    // both flags are set.
    const auto size = !filter.game_id ? Size::usual : thumbnail.value_or(false) ? Size::thumbnail
                                                     : enlarged.value_or(false) ? Size::enlarged : Size::usual;
    return capture::preview_screenshot(file, size);
}

Result<> overlay_record_folder(State& state) {
    const auto folder = state.root / "captures";
    // The folder is made ready first, so the button also works for a player who has not captured
    // anything yet.
    TRY(capture::ensure_capture_folder(folder));
    if (!state.shell.open(folder)) return fail("Could not open your captures folder.");
    return {};
}

// The unnamed argument is not used, but the table below names it as `shortcutTiming`, so the two
// have to stay or go together.
Result<capture::RecordStatus> overlay_record_status(State& state, optional<bool> /*shortcutTiming*/) {
    capture::RecordStatus status = {.audio_supported = platform::GameSound::is_supported(),
                                    .installed = capture::is_recorder_installed(state.root),
                                    .installing = state.installing,
                                    .message = TRY(state.message.read([](const string& text) { return text; })),
                                    .screenshot_busy = state.screenshot_saving};
    // Everything about the session is read under one lock, so the mode, the phase and the seconds
    // belong to the same session. Without a session those fields keep their defaults, and the
    // answer tells only about the recorder, the sound, the message and screenshots.
    const auto session = TRY(state.session.lock());
    if (!*session) return status;
    status.recording = true;
    status.mode = (*session)->kind;
    status.phase = (*session)->phase;
    status.armed = status.phase == capture::Phase::armed;
    status.audio = (*session)->options.audio;
    status.replay_seconds = (*session)->options.replay_seconds;
    status.seconds = (*session)->seconds;
    return status;
}

// Recordings and replays differ only in their kind. The target is looked for below the overlay,
// because the overlay from which the player starts lies above the game.
Result<> start(State& state, Kind kind, const Options& options) {
    return start_capture_session(state, TRY(resolve_capture_target(state, capture::Seen::below_overlay)), kind, options);
}

Result<> overlay_record_start(State& state, optional<Options> options) {
    return start(state, Kind::recording, options.value_or(Options()));
}

Result<> overlay_record_stop(State& state) {
    // This only asks the session to end and does not wait for it, which lets the command run at
    // once. With no session running it still succeeds, so pressing stop twice does no harm. The
    // lock keeps the session from being taken away between the test and the request.
    const auto session = TRY(state.session.lock());
    if (*session) (*session)->end.request_stop();
    return {};
}

Result<> overlay_replay_start(State& state, Options options) { return start(state, Kind::replay, options); }

Result<> overlay_replay_save(State& state) {
    auto saved = TRY(capture::queue_replay_save(state));
    // After 15 seconds the page is told that the replay is unfinished, but nothing here withdraws
    // the queued save. In time, the answer is the save's own result, with its own error if it
    // failed.
    if (saved.wait_for(std::chrono::seconds(15)) != std::future_status::ready) return fail(capture::replay_unfinished);
    return saved.get();
}

Result<> overlay_recorder_install(State& state, std::stop_token stop) {
    if (captures_busy(state)) return fail("Stop captures before repairing the recorder.");
    // Setting the flag and testing it are one step, so of two requests at the same moment only one
    // goes on. `overlay_record_status` shows the same flag as `installing` while the download
    // runs.
    if (state.installing.exchange(true)) return fail("Recorder installation is already running.");
    const Turn turn{state.installing};
    TRY(capture::install_recorder(state.root, state.client, stop));
    capture::set_capture_notice(state, "");                   // it may have said that the recorder is missing
    return {};
}

// Like `start`, this takes what lies below the overlay at the moment of the request.
Result<> overlay_screenshot(State& state) {
    return start_screenshot(state, TRY(resolve_capture_target(state, capture::Seen::below_overlay)));
}

Result<capture::Markers> set_game_capture_marker(State& state, const Window& window, string game_id, string id,
                                                 std::uint32_t second, bool marked) {
    const auto filter = TRY(check_capture_caller(window, std::move(game_id)));
    // The game's id is read without a test because the table admits only the main window, for
    // which the filter always holds one. Another window in that row would come here with an empty
    // filter.
    return capture::set_marker(state, *filter.game_id, id, second, marked);
}

Result<Bytes> preview_game_capture_clip(State& state, const Window& window, string game_id, string id,
                                        capture::ClipRange clip, std::stop_token stop) {
    // Clips are cut from videos only, so the filter asks for videos whatever the page shows.
    const auto filter = TRY(check_capture_caller(window, std::move(game_id), true));
    const auto [asset, file] = TRY(find_capture(state, id, filter));
    // The player stops it by the capture's id: he may want to see another part before this one is there.
    auto core = TRY(state.store.lock());
    // The test and the entry that follows happen under the same lock; otherwise two requests for
    // one capture could both find the id free.
    if (core->storage->operations.contains(id)) return fail("A clip is already being prepared.");
    // The id is moved into the entry, so the lookups that need it have to come before. The entry
    // lives until the function returns, and so the clip can be stopped during the whole encoding.
    const storage::BusyGame preview(state.store, *core, std::move(id), std::move(stop));
    // Encoding may take minutes, and whoever else needs the store would wait that long if the lock
    // were kept.
    core.release();
    return Bytes{TRY(capture::prepare_clip(state, asset, file, clip, files::until(preview.stop)))};
}

// Whether the player saved it, or where, if the page wants to know.
Result<json::Value> export_game_capture(State& state, const Window& window, string id, string game_id, bool videos,
                                        optional<bool> include_destination, optional<capture::ClipRange> clip,
                                        std::stop_token stop) {
    const auto filter = TRY(check_capture_caller(window, std::move(game_id), videos));
    const auto saved = TRY(capture::export_capture(state, id, filter, clip, stop));
    // Without a wish for the destination the answer is true or false. If nothing was saved it is
    // false even when the destination was asked for, so a page that asks has to expect either a
    // boolean or an object.
    if (!saved || !include_destination.value_or(false)) return saved.has_value();
    // A path on Linux may hold bytes that are not UTF-8, which JSON text cannot carry.
    return json::Object{{"destination", valid_utf8(saved->native())}};
}

// What a window is told when it calls a command that its row does not admit.
constexpr const char *from_library = "Open captures from the game library.",
                     *from_recordings = "Open Recordings in your game library.",
                     *from_overlay = "Use the capture controls in your overlay.";

// The argument names stand in the order of the handler's parameters; the state, the window and the
// stop token are not among them. For `set_game_capture_marker` the four names begin after the
// window, with `gameId`. A parameter that is added or moved needs the same change in its row, and
// the page sends its arguments under these names. The last text given to `only` is the refusal,
// those before it are window labels.
constexpr Command rows[] = {
    command<export_game_capture>("export_game_capture", Run::task, "id", "gameId", "videos", "includeDestination",
                                 "clip")
        .only("main", "Open the game in your library to export a capture.")
        .when_interrupted("Capture export interrupted."),
    command<overlay_capture_delete>("overlay_capture_delete", Run::task, "id", "gameId", "videos")
        .only("main", "game-overlay", from_library).when_interrupted("Capture deletion interrupted."),
    command<overlay_capture_list>("overlay_capture_list", Run::task, "gameId", "videos")
        .only("main", "game-overlay", from_library).when_interrupted("Capture index interrupted."),
    command<overlay_capture_open>("overlay_capture_open", Run::task, "id", "gameId", "videos")
        .only("main", "game-overlay", from_library),
    command<overlay_capture_preview>("overlay_capture_preview", Run::task, "id", "gameId", "enlarged", "thumbnail")
        .only("main", "game-overlay", from_library).when_interrupted("Preview interrupted."),
    command<overlay_record_folder>("overlay_record_folder", Run::task).only("game-overlay", from_overlay),
    command<overlay_record_start>("overlay_record_start", Run::task, "options")
        .only("game-overlay", from_overlay).when_interrupted("Recording start interrupted."),
    command<overlay_record_status>("overlay_record_status", Run::task, "shortcutTiming")      // asks the sound server
        .only("game-overlay", from_overlay),
    command<overlay_record_stop>("overlay_record_stop", Run::at_once).only("game-overlay", from_overlay),
    command<overlay_recorder_install>("overlay_recorder_install", Run::task)
        .only("game-overlay", from_overlay).when_interrupted("Recorder installation was interrupted."),
    command<overlay_replay_save>("overlay_replay_save", Run::task)
        .only("game-overlay", from_overlay).when_interrupted("Replay save was interrupted."),
    command<overlay_replay_start>("overlay_replay_start", Run::task, "options")
        .only("game-overlay", from_overlay).when_interrupted("Replay start interrupted."),
    command<overlay_screenshot>("overlay_screenshot", Run::at_once).only("game-overlay", from_overlay),
    command<capture::prepare_profile_screenshot>("prepare_profile_capture", Run::task, "id", "accountKey")
        .only("game-overlay", from_overlay).when_interrupted("Screenshot preparation was interrupted."),
    command<preview_game_capture_clip>("preview_game_capture_clip", Run::task, "gameId", "id", "clip")
        .only("main", from_recordings).when_interrupted("Clip preview was interrupted."),
    command<set_game_capture_marker>("set_game_capture_marker", Run::task, "gameId", "id", "second", "marked")
        .only("main", from_recordings).when_interrupted("Marker update was interrupted."),
    command<capture::upload_profile_video>("upload_profile_capture", Run::task, "captureId", "accountKey", "details")
        .only("game-overlay", from_overlay).when_interrupted("Preparing the profile video was interrupted."),
};

}

// A constant at namespace scope is visible only in its own file by default; this declaration makes
// the table reachable from others.
extern const std::span<const Command> capture_commands;
constinit const std::span<const Command> capture_commands = rows;
