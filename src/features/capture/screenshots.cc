/*
 * Takes a still picture of a game window by running the recorder for a single frame, on request or
 * when F12 is pressed. start_screenshot claims state.screenshot_saving and hands the job to a
 * worker, where run_screenshot waits until the game is in front, has the recorder write into a
 * draft, and keeps the draft only if the file passes its check. The caller hears at once only
 * whether the job began; its outcome goes to the capture notice.
 */
#include "capture/screenshots.h"
#include "capture/draft.h"
#include "capture/encoder.h"
#include "capture/library.h"
#include "capture/recorder.h"
#include "launch/state.h"
#include <thread>

namespace capture {
namespace {

using namespace std::chrono_literals;

constexpr int longest_side = 8'192;
// Both bounds are inclusive; the upper one is a byte short of 64 MiB.
constexpr std::uint64_t smallest_file = 33, largest_file = 67'108'863;

// The player has pressed a button of the overlay, which goes away after that. Answers the right to film.
Result<std::shared_ptr<void>> wait_for_game(State& state, const CaptureTarget& target) {
    for (const auto patience = steady_now() + 6s; steady_now() < patience; std::this_thread::sleep_for(40ms)) {
        // The right to film is asked for anew in each pass and dropped again when the game is not
        // in front, so it is not held while sleeping.
        if (auto film = state.overlay.barrier.film(); film && target_in_foreground(state, target)) return film;
        if (!capture_session_valid(state, target)) break;
    }
    return fail("Screenshot cancelled before returning to the game.");
}

Result<> check_size(State& state, const CaptureTarget& target) {
    const auto window = state.shell.desktop().find(target.window, target.process_id);
    if (!window) return fail("Game window unavailable.");
    if (window->place.width > longest_side || window->place.height > longest_side)
        return fail("This game window exceeds the screenshot resolution limit.");
    return {};
}

Result<> wait_for_picture(State& state, const CaptureTarget& target, Encoder& encoder) {
    for (const auto patience = steady_now() + 8s; steady_now() < patience; std::this_thread::sleep_for(25ms)) {
        // The exit code comes first: a picture that was finished just as the player left the game
        // still counts.
        if (const auto code = encoder.exit_code())
            return *code == 0 ? Result<>() : fail("The recorder failed to encode the screenshot.");
        if (!capture_session_valid(state, target)) return fail("The game closed before the screenshot finished.");
        if (!target_in_foreground(state, target)) return fail("Game focus changed before the screenshot finished.");
    }
    return fail("The screenshot recorder timed out.");
}

Result<> check_screenshot_file(const Path& file) {
    files::Failure failure;
    const auto size = std::filesystem::file_size(file, failure);
    if (failure || size < smallest_file || size > largest_file)
        return fail("The recorder did not produce a complete screenshot.");
    return {};
}

Result<> take_picture(State& state, const CaptureTarget& target, const Path& program, const Path& file) {
    auto arguments = capture_input_arguments(TRY(probe_window_capture(state, program, target)));
    // With one frame asked for, the recorder ends by itself, and that exit is what
    // wait_for_picture waits for.
    arguments.insert(arguments.end(), {"-frames:v", "1", "-threads", "1", file});
    auto encoder = TRY(Encoder::spawn(state, program, state.root, target, std::move(arguments)));
    auto taken = wait_for_picture(state, target, encoder);
    // Stopped whatever the outcome, and before the file is measured or removed, so that the
    // recorder is not still writing to it.
    encoder.stop();
    if (taken) taken = check_screenshot_file(file);
    if (!taken) (void)files::remove(file);
    return taken;
}

Result<> run_screenshot(State& state, const CaptureTarget& target) {
    const Path program = TRY(recorder_ready(state.root));
    TRY(check_capture_storage(state.root));
    // Not read again, but held until the function returns, so the right to film lasts through the
    // recording and the keeping.
    const auto film = TRY(wait_for_game(state, target));
    TRY(check_size(state, target));
    Draft picture(state, target, Kind::screenshot);
    TRY(take_picture(state, target, program, picture.file()));
    return picture.keep();
}

void key_pressed(State& state) {
    if (!is_recorder_installed(state.root)) return;
    auto target = resolve_capture_target(state, Seen::in_front);
    // These conditions end in silence; only a refusal by start_screenshot is told from here.
    if (!target || target->game_session.kind != overlay::GameTarget::Kind::launched) return;
    if (!capture_session_valid(state, *target) || !target_in_foreground(state, *target)) return;
    if (const auto started = start_screenshot(state, std::move(*target)); !started)
        set_capture_notice(state, started.error().text);
}

}

Result<> start_screenshot(State& state, CaptureTarget target) {
    // exchange answers the old value: the first caller gets false and goes on, a second one gets
    // true and is refused. Claiming it before the job is queued keeps two quick presses from both
    // queueing one.
    if (state.screenshot_saving.exchange(true)) return fail("A screenshot is already being saved.");
    state.workers.run([&state, target = std::move(target)] {
        const Turn turn{state.screenshot_saving};
        const auto taken = run_screenshot(state, target);
        set_capture_notice(state, taken ? "Screenshot saved to your local captures." : taken.error().text);
    });
    return {};
}

void watch_screenshot_key(State& state) {
    bool is_wanted = state.overlay.is_enabled();
    if (is_wanted) {
        const auto core = state.store.try_lock();
        // When the store is busy the key stays as it was until the next call.
        if (!core) return;
        is_wanted = !(*core)->launch->games.empty();
    }
    follow_key(state, "f12", platform::Desktop::Use::shared, is_wanted, key_pressed);
}

}
