/*
 * Draws one game's window anew until it is told to stop or the window is gone for good.
 * `Run::work` loops between looking after the window, drawing when there is something new, and
 * sleeping until the bell, a new picture or the next look. The tuning comes in through `Controls`,
 * and figures about the session go back through its `active` record. `find_window` decides which
 * window belongs to the game, both at the start and when it changes.
 */
#include "upscaler/session.h"
#include "base/clock.h"
#include "base/text.h"
#include "files/guards.h"
#include "library/game_folder.h"
#include <algorithm>
#include <cmath>
#include <poll.h>

namespace upscaler {
namespace {

using namespace std::chrono_literals;
using platform::ForeignWindow, platform::Redrawing;
using Time = std::chrono::steady_clock::time_point;

// While the overlay covers the game, looks come every 100 ms instead of 900, so that the picture
// is back soon after the overlay goes.
constexpr std::chrono::milliseconds between_looks = 900ms, while_covered = 100ms, after_failure = 200ms,
                                    until_given_up = 15s;

// Per cent become shares: 75 gives 0.75. With the preset off only the grading is dropped; local
// tone and structure are passed on all the same.
images::Look look_of(const LiveTuning& tuning) {
    const auto share = [](std::uint8_t percent) { return float(percent) / 100; };
    const bool is_graded = tuning.neural_preset != NeuralPreset::off;
    return {.sharpness = share(tuning.sharpness),
            .grading = is_graded ? share(tuning.neural_intensity) : 0,
            .local_tone = share(tuning.neural_local_tone),
            .structure = share(tuning.neural_structure),
            .protection = share(tuning.neural_skin_hud_protect),
            .split = tuning.split_compare};
}

// `steps` is how many parts one is divided into: 16.667 with 100 gives 16.67, and 59.94 with 10
// gives 59.9.
double rounded(double value, double steps) { return std::round(value * steps) / steps; }

// Works for a single session. It keeps references to all but the window, so these must outlive it.
// `redrawing` is null until `move_to` has succeeded, which must therefore come before any hiding,
// drawing or looking.
class Run {
public:
    Run(platform::Desktop& desktop, overlay::Overlay& overlay, Controls& controls, const Target& target,
        ForeignWindow window, bool in_step)
        : desktop(desktop), overlay(overlay), controls(controls), target(target), window(std::move(window)),
          in_step(in_step) {}

    Result<> work(std::stop_token stop);

private:
    Result<> move_to(ForeignWindow next);
    std::optional<ForeignWindow> find_again(const std::stop_token& stop);
    Result<bool> look_around(const std::stop_token& stop);
    void hide();
    bool draw();
    void tell_frame(const Redrawing::Sizes& sizes, double milliseconds);
    void sleep(Time until);
    // Changes the session's record under its lock, and does nothing if there is no record.
    template <class F> void tell(F&& change) {
        if (const auto now = controls.active.lock(); now && **now) change(***now);
    }

    platform::Desktop& desktop;
    overlay::Overlay& overlay;
    Controls& controls;
    const Target& target;
    ForeignWindow window;
    const bool in_step;

    std::unique_ptr<Redrawing> redrawing;
    std::optional<LiveTuning> drawn;                          // with which the player sees it; none: he does not
    bool is_visible = false;
    Time next_look, next_try;
    Time counting_since;                                      // frames
    int frames = 0;
    double usual_time = 0;                                    // of a frame, in ms
};

Result<> Run::move_to(ForeignWindow next) {
    // The old drawing is given up before the new one is made. `drawn` is cleared too, or an
    // unchanged tuning could leave the new window without a first picture.
    redrawing.reset();
    drawn.reset();
    window = std::move(next);
    redrawing = TRY(desktop.redraw(window.id, in_step));
    tell([&](ActiveSession& now) {
        now.target_pid = window.pid;
        now.target_hwnd = std::int64_t(window.id);
    });
    return {};
}

// Games close their window to open another one, and starters end when the game itself comes.
std::optional<ForeignWindow> Run::find_again(const std::stop_token& stop) {
    hide();
    is_visible = false;                                       // nothing that happens to the old window matters
    for (const Time end = steady_now() + until_given_up; !stop.stop_requested() && steady_now() < end;) {
        if (auto found = find_window(desktop, target)) return found;
        // The bell is answered here as well, since a ring left waiting would end every sleep at
        // once.
        controls.bell->answer();
        sleep(steady_now() + 100ms);
    }
    return std::nullopt;
}

// False when there is nothing to draw any more.
Result<bool> Run::look_around(const std::stop_token& stop) {
    auto now = desktop.find(window.id, window.pid);
    if (!now) now = find_again(stop);
    if (!now) return false;
    // A game may open its real window while the old one still exists. If the window in front is
    // the one that `find_window` picks, the session moves there; a window of another program
    // leaves it where it is.
    const auto front = desktop.front();
    if (front && front->id != now->id)
        if (auto main = find_window(desktop, target); main && main->id == front->id) now = std::move(main);
    // Moving builds the drawing anew, so it is done only for another window. The assignment below
    // is needed even for the same one, as its place and state may have changed.
    if (now->id != window.id) TRY(move_to(*now));
    window = std::move(*now);

    const bool is_game = front && front->id == window.id;     // some window managers put its dialogs below the picture
    const bool is_covered = is_game && overlay.covers(window.id);
    // Windows smaller than 32 by 32 are not drawn.
    is_visible = is_game && !is_covered && !window.minimised && window.place.width > 31 && window.place.height > 31;
    if (!is_visible) hide();
    next_look = steady_now() + (is_covered ? while_covered : between_looks);
    return true;
}

void Run::hide() {
    redrawing->hide();
    // `drawn` tells whether the player had a picture, so the record is changed once and not at
    // every look while hidden.
    if (!std::exchange(drawn, std::nullopt)) return;
    tell([](ActiveSession& now) { now.foreground_active = false, now.fps = 0; });
}

void Run::tell_frame(const Redrawing::Sizes& sizes, double milliseconds) {
    // Smooths the time: after 10 ms a frame of 20 ms gives 0.85 * 10 + 0.15 * 20 = 11.5. The first
    // frame counts as it is.
    usual_time = usual_time ? 0.85 * usual_time + 0.15 * milliseconds : milliseconds;
    ++frames;
    const double seconds = std::chrono::duration<double>(steady_now() - counting_since).count();
    // The rate is told at most every half second: 30 frames in 0.5 s give 60. The counters are
    // reset only after `tell`, which still reads them.
    const bool is_counted = seconds >= 0.5;
    tell([&](ActiveSession& now) {
        now.foreground_active = true;
        now.capture_size = {sizes.window.width, sizes.window.height};
        now.output_size = {sizes.picture.width, sizes.picture.height};
        ++now.frames_upscaled;
        now.gpu_pass_ms = rounded(usual_time, 100);
        if (is_counted) now.fps = rounded(frames / seconds, 10);
    });
    if (is_counted) frames = 0, counting_since = steady_now();
}

// Whether there was something new to draw. A game that pauses shows a changed tuning too.
bool Run::draw() {
    // Read once, so that what is drawn and what is remembered as drawn are the same even if the
    // player changes it meanwhile.
    const LiveTuning tuning = controls.tuning;
    const bool has_news = redrawing->has_news();
    if (steady_now() < next_try || (!has_news && drawn == tuning)) return false;
    const Time start = std::chrono::steady_clock::now();
    const auto sizes = redrawing->draw(look_of(tuning));
    // `drawn` stays as it was, and nothing is tried for 200 ms, so a lasting failure does not keep
    // the loop busy.
    if (!sizes) return next_try = steady_now() + after_failure, false;
    drawn = tuning;
    const std::chrono::duration<double, std::milli> taken = std::chrono::steady_clock::now() - start;
    tell_frame(*sizes, taken.count());
    return true;
}

void Run::sleep(Time until) {
    // Rounded up, because 0.4 ms cut to 0 would have the loop spin until the time comes. A time
    // gone by gives no wait, and none is longer than a second.
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(until - steady_now()).count();
    // `poll` passes over a descriptor of -1, so a hidden window does not wake the loop.
    pollfd heard[] = {{controls.bell->descriptor(), POLLIN, 0}, {is_visible ? redrawing->descriptor() : -1, POLLIN, 0}};
    ::poll(heard, std::size(heard), int(std::clamp<long>(left, 0, 1'000)));
}

Result<> Run::work(std::stop_token stop) {
    // Without the ring a stop would be noticed only when the sleep ends.
    const std::stop_callback wake(stop, [this] { controls.bell->ring(); });
    // The window may have closed since it was chosen; the game may have another by now.
    if (!desktop.find(window.id, window.pid)) {
        auto found = find_window(desktop, target);
        if (!found) return fail("Target browser or game window is no longer valid.");
        window = std::move(*found);
    }
    TRY(move_to(window));
    counting_since = steady_now();
    while (!stop.stop_requested()) {
        // `next_look` starts at the clock's zero, so the first round looks at once and settles
        // `is_visible`. The bell is asked first and is thus answered even when a look is due.
        if (controls.bell->answer() || steady_now() >= next_look)
            if (!TRY(look_around(stop))) break;
        // After a frame there is no sleep, as the next may be ready. Otherwise the loop waits for
        // the next look, or for the end of the pause after a failure if that is sooner.
        if (is_visible && draw()) continue;
        sleep(is_visible && next_try > steady_now() ? std::min(next_look, next_try) : next_look);
    }
    return {};
}

}

// Windows of the started program or its session come first. Only if there are none is any program
// in the game's folder accepted, helpers left out; both paths are put in lower case, so
// "/Games/Foo" also holds "/games/foo/run.exe".
std::optional<ForeignWindow> find_window(platform::Desktop& desktop, const Target& target) {
    const auto started = overlay::find_main_window(desktop, [&](const ForeignWindow& window) {
        return window.pid == target.program.pid || platform::is_in_session(window.pid, target.program);
    });
    if (started || !target.folder) return started;
    const files::Path folder = ascii_lower(target.folder->native());
    return overlay::find_main_window(desktop, [&](const ForeignWindow& window) {
        const files::Path program = platform::file_of(window.pid);
        return !library::is_helper_program(program) && files::path_inside(folder, ascii_lower(program.native()));
    });
}

// Returns only when the session is over, so `target` and the other references need to last just
// for this call.
Result<> run_upscaler_session(platform::Desktop& desktop, overlay::Overlay& overlay, Controls& controls,
                              const Target& target, ForeignWindow window, bool in_step, std::stop_token stop) {
    return Run(desktop, overlay, controls, target, std::move(window), in_step).work(std::move(stop));
}

}
