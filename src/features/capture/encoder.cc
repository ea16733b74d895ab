/*
 * Runs the recorder as a child process and reads its errors. spawn() gives it two pipes: its
 * input, through which it is told to finish or, with sound, gets the game's audio, and its errors,
 * which hear() gathers. Whoever holds an Encoder has to keep calling exit_code(), since that is
 * what empties the error pipe. probe_window_capture() uses a short run of the same kind to choose
 * how a window is filmed.
 */
#include "capture/encoder.h"
#include "base/text.h"
#include "capture/recorder.h"
#include "files/pipe.h"
#include <fcntl.h>
#include <fmt/format.h>
#include <thread>
#include <unistd.h>

namespace capture {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t most_errors = 8'192;

}

std::vector<std::string> capture_input_arguments(const CaptureTarget& target) {
    // Only errors may be printed, as what arrives on that pipe becomes the complaint. The probing
    // options stand before -i and so apply to the input.
    std::vector<std::string> words = {"-hide_banner", "-loglevel", "error", "-probesize", "32", "-fpsprobesize", "0"};
    const auto add = [&](std::initializer_list<std::string> more) { words.insert(words.end(), more); };
    const auto window = std::int64_t(target.window);
    if (target.graphics_capture)
        add({"-f", "lavfi", "-i", fmt::format("gfxcapture=hwnd={}:capture_cursor=0:display_border=0:max_framerate=30,"
                                              "hwdownload,format=bgra", window)});
    else add({"-f", "gdigrab", "-framerate", "30", "-draw_mouse", "0", "-i", fmt::format("hwnd={}", window)});
    return words;
}

Result<Encoder> Encoder::spawn(State& state, const files::Path& program, const files::Path& folder,
                               const CaptureTarget& target, std::vector<std::string> arguments, bool with_sound) {
    Encoder encoder;
    // Sound comes first, and the focus is asked after it, as the player may have left while it
    // started.
    if (with_sound) {
        encoder.sound.emplace(TRY(platform::GameSound::start(target.game_session.program)));
        if (!target_in_foreground(state, target))
            return fail("Game focus changed before audio was ready. Return to the game and try again.");
    }
    auto input = files::make_pipe(), errors = files::make_pipe();
    if (!input || !errors) return fail("The recorder could not start.");
    encoder.whole_window = state.shell.desktop().keep_whole(target.window);
    platform::Command command{.program = program, .arguments = std::move(arguments), .folder = folder};
    command.input = input->from.fd();
    command.errors = errors->to.fd();
    encoder.process = TRY(start_recorder(std::move(command), "The recorder could not start."));
    encoder.input = std::move(input->to);
    encoder.output = std::move(errors->from);
    ::fcntl(encoder.output.fd(), F_SETFL, O_NONBLOCK);
    // From feed() on the pipe belongs to the sound, which is why stop() then ends the input by
    // dropping the sound. On failure, kill() comes first so that the destructor need not wait for
    // an orderly end.
    if (!with_sound || encoder.sound->feed(std::move(encoder.input))) return encoder;
    encoder.kill();
    return fail("Game audio could not connect. Choose video only and try again.");
}

// What nobody took from it, it would wait for. As much as a pipe holds at once: one that never stops must not keep us.
void Encoder::hear() {
    std::array<char, 65'536> piece;
    // Does not block, as spawn() set O_NONBLOCK: with nothing to read yet, count is -1 and is
    // passed over.
    const auto count = ::read(output.fd(), piece.data(), piece.size());
    // What exceeds most_errors is read but dropped: with 8,000 bytes in said and 500 read, 192 are
    // added.
    if (count > 0) said.append(piece.data(), std::min(std::size_t(count), most_errors - said.size()));
}

std::optional<int> Encoder::exit_code() {
    hear();
    return process.exit_code();
}

void Encoder::stop() {
    if (!process.id().pid || exit_code()) return;
    if (sound) sound.reset();                                 // and with it the encoder's input
    else (void)input.write(std::as_bytes(std::span("q\n", 2)));
    input = {};
    if (!has_ended_within(2s)) kill();
}

void Encoder::kill() {
    process.stop();
    has_ended_within(1s);                                     // it may still have been writing
}

// valid_utf8() goes first, as the cut at most_errors may fall inside a character.
std::string Encoder::complaint() const { return std::string(first_characters(valid_utf8(said), 700)); }

bool Encoder::has_ended_within(std::chrono::seconds patience) {
    const auto end = steady_now() + patience;
    while (!exit_code() && steady_now() < end) std::this_thread::sleep_for(25ms);
    return exit_code().has_value();
}

Result<CaptureTarget> probe_window_capture(State& state, const files::Path& program, CaptureTarget target) {
    if (target.game_session.kind != overlay::GameTarget::Kind::attached || !target.graphics_capture) return target;
    const auto is_played = [&] { return capture_session_valid(state, target) && target_in_foreground(state, target); };
    const auto changed = fail("The attached window changed before recording began.");
    if (!is_played()) return fail("Return to the attached game before capturing.");

    auto arguments = capture_input_arguments(target);
    // One picture, without sound, written nowhere: only the exit code is wanted.
    arguments.insert(arguments.end(), {"-an", "-frames:v", "1", "-f", "null", "-"});
    auto trial = TRY(Encoder::spawn(state, program, state.root, target, std::move(arguments)));
    std::optional<int> code;
    for (const auto patience = steady_now() + 3s; !code && steady_now() < patience; std::this_thread::sleep_for(25ms)) {
        if (!is_played()) return changed;
        code = trial.exit_code();
    }
    trial.stop();
    // stop() can take seconds, in which the player may have left the window.
    if (!is_played()) return changed;
    // No code after three seconds counts like a failed run: the window is then filmed by gdigrab.
    target.graphics_capture = code == 0;
    return target;
}

}
