// What it costs to film a game with its sound, how far the sound is from the picture, and how soon the last two minutes
// are saved. Takes six minutes, and needs a screen:
//
//   ninja -C build recorder-benchmarks && xvfb-run -s '-screen 0 1280x800x24' build/recorder-benchmarks
#include "base/text.h"
#include "flashes.h"
#include "support/gamer.h"
#include "support/sound_server.h"
#include <algorithm>
#include <fcntl.h>
#include <unistd.h>

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Ends the whole benchmark with status 1, so code after a call can rely on the condition.
void expect(bool holds, std::string_view otherwise) {
    if (!holds) fmt::print(stderr, "{}\n", otherwise), std::exit(1);
}

// A number that the system keeps about a program; they are counted from 1.
double status(std::uint32_t pid, std::size_t number) {
    // The program's name stands in parentheses and may itself hold spaces or parentheses, so the
    // last one is sought. What follows it is number 3, hence number 4 is at index 1.
    const std::string text = text_in(fmt::format("/proc/{}/stat", pid));
    return std::stod(std::string(split(std::string_view(text).substr(text.rfind(')') + 2), ' ').at(number - 3)));
}
std::uint32_t parent_of(std::uint32_t pid) { return std::uint32_t(status(pid, 4)); }
// Numbers 14 and 15 are the user and system time in clock ticks. With 100 ticks a second, 250 and
// 50 make 3 seconds.
double processor_time(std::uint32_t pid) {
    return (status(pid, 14) + status(pid, 15)) / double(::sysconf(_SC_CLK_TCK));
}

// Somebody who plays the flashes, with the replay buffer on.
struct Filmer : Gamer {
    Filmer() {
        // The launcher of the tests has no screen, but its recorder films this one.
        const auto program = home / "launcher";
        // With exec the launcher takes the place of the shell and keeps its process id.
        write_text(program, fmt::format("#!/bin/sh\nDISPLAY={} exec {}\n", std::getenv("DISPLAY"),
                                        Launcher::built().native()));
        std::filesystem::permissions(program, std::filesystem::perms::owner_all);
        start(program);
        expect(install_sample(), "This build has no sample game.");
        expect(in_overlay("overlay_recorder_install") == "null", "There is no recorder.");
        configure(R"({"enabled":true})");

        const auto window = home / "window";
        // The game is this same program with one argument, which makes main play the flashes. They
        // write their window's number to that file after a second, and the next wait is for that.
        write_text(Launcher::configuration(home) / "runner.json",
                   fmt::format(R"({{"command":["{}","{}"]}})", platform::own_program().native(), window.native()));
        const std::string game = (*this)("launch_game", R"({"gameId":"paper-boats"})");
        expect(soon([&] { return !text_in(window).empty(); }), "The game does not start.");
        show(game, std::stoi(text_in(window)), "[0,0,1280,720]");
    }
    std::string in_overlay(std::string_view command, std::string_view arguments = "{}") {
        return (*this)(command, arguments, over_game);
    }
    json::Value capture() { return json::read<json::Value>(in_overlay("overlay_record_status")).value(); }
    bool is_filming() { return *capture().find<std::string>("phase") == "capturing"; }
    void open_overlay() { expect(press_until([&] { return overlay().ends_with("focused"); }), "No overlay."); }
    // Returns only once the phase is "capturing", so callers can count their time from here.
    void return_to_game() {
        in_overlay("overlay_close");
        expect(soon([&] { return is_filming(); }), "The recorder does not start.");
    }
    void pause() {
        open_overlay();
        std::this_thread::sleep_for(3s);
        return_to_game();
    }

    // Answers how long it took.
    std::chrono::duration<double> save_replay() {
        const auto saved = [&] {
            const auto listing = json::read<json::Value>(in_overlay("overlay_capture_list")).value();
            return listing.find<json::Array>("items")->size();
        };
        const auto start = Clock::now();
        // Counted before the keys are pressed, so that only a new entry in the list ends the wait.
        const auto before = saved();
        press("ctrl-shift-f10");
        expect(soon([&] { return saved() > before; }), "Nothing is saved.");
        return Clock::now() - start;
    }
    // Needs at least one entry in the folder, so main asks for it only after a save.
    std::filesystem::path newest() {
        const std::vector<std::filesystem::directory_entry> all(std::filesystem::directory_iterator(captures), {});
        return std::ranges::max_element(all, {}, [](auto& it) { return it.last_write_time(); })->path();
    }

    // The second path is built from the first, so their order matters.
    const std::filesystem::path root = data() / "game-capture-v1", captures = root / "captures";
};

// Answers the processor seconds that the programs use together within 30 seconds. All of them have
// to live that long, as their times are read again at the end.
double cost_of(std::initializer_list<std::uint32_t> programs) {
    const auto all = [&] {
        double time = 0;
        for (const auto pid : programs) time += processor_time(pid);
        return time;
    };
    const double before = all();
    std::this_thread::sleep_for(30s);
    return all() - before;
}

// The recorder alone, at the same work: its words, but for the folder that it writes to.
double cost_alone(std::vector<std::string> words, const TemporaryFolder& home) {
    // The last word is where the recorder writes, so this run leaves the launcher's own files
    // alone.
    words.back() = home / "part-%08d.ts";
    // Endless zeros serve as the sound. The file has to stay open while the recorder reads from
    // it.
    const files::File silence(::open("/dev/zero", O_RDONLY | O_CLOEXEC));
    auto recorder = platform::Process::start(
        {.program = words.front(), .arguments = {words.begin() + 1, words.end()}, .input = silence.fd()}).value();
    // Leaves the start out of the figure, like the same five seconds in main.
    std::this_thread::sleep_for(5s);
    const double cost = cost_of({recorder.id().pid});
    // Checked after measuring, since a recorder that ended early would make the cost look too
    // small.
    expect(!recorder.exit_code(), "The recorder does not film alone.");
    recorder.stop();
    return cost;
}

// Sorting puts the smallest delay first and the largest last. A negative one means that the sound
// came before the picture. A full replay of two minutes holds about 120 flashes, so 20 is a low
// bar.
void judge(std::string_view film, const std::filesystem::path& file) {
    auto [delays, stillness] = look_at(file);
    expect(delays.size() > 20, "The film shows nothing.");
    std::ranges::sort(delays);
    fmt::print("{}: the sound is {:.0f} to {:.0f} ms late, and no picture stands for more than {:.0f} ms\n", film,
               delays.front(), delays.back(), stillness);
}

}

int main(int count, char** arguments) {
    if (count > 1) return play_flashes(arguments[1]), 0;
    SoundServer server;
    expect(server.is_there, "There is no PulseAudio.");
    Filmer player;
    player.open_overlay();
    const auto begun = player.in_overlay("overlay_replay_start", R"({"options":{"audio":true,"replaySeconds":120}})");
    expect(begun == "null", begun);
    player.return_to_game();
    const auto start = Clock::now();

    std::this_thread::sleep_for(5s);
    const auto recorder = platform::find_program_in({player.root});
    expect(recorder.has_value(), "No recorder runs.");
    // Read while the recorder runs, because its entry in /proc goes away with it.
    const std::string command = text_in(fmt::format("/proc/{}/cmdline", recorder->pid));
    // The parent counts here but not in cost_alone, so the ratio printed at the end includes what
    // the parent adds.
    const double cost = cost_of({recorder->pid, parent_of(recorder->pid)});

    // Five seconds more than the replay holds, so the buffer is full.
    std::this_thread::sleep_until(start + 125s);
    fmt::print("Two minutes are saved in {:.2f} s\n", player.save_replay().count());
    // The replay now reaches back to about 122 s, so the save at 125 s lies within it.
    std::this_thread::sleep_until(start + 242s);
    player.save_replay();
    judge("After four minutes, with a save in the middle", player.newest());
    player.pause();
    // Shorter than the 120 s of the replay, so that the pause falls inside the time it covers.
    std::this_thread::sleep_for(30s);
    player.save_replay();
    judge("With a pause", player.newest());

    player.in_overlay("overlay_record_stop");
    expect(soon([&] { return !platform::find_program_in({player.root}); }), "The recorder does not stop.");
    // The command line ends with a null. Left in, it could yield an empty last word, and
    // cost_alone would replace that instead of the output path.
    const auto words = split(std::string_view(command).substr(0, command.size() - 1), '\0');
    const double alone = cost_alone({words.begin(), words.end()}, player.home);
    // The cost is in seconds out of 30, so dividing by 0.3 gives per cent: 6 s are 20 %.
    fmt::print("Filming takes {:.1f} % of a core, {:.2f} times what the recorder takes alone\n", cost / 0.3,
               cost / alone);
}
