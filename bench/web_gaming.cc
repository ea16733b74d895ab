/*
 * Times how long a browser takes from its start to its first request for a game page, once through
 * the launcher's player and once directly. A local service plays the web site and notes when the
 * page is asked for. Both commands share one temporary home and take turns for eleven rounds, of
 * which the first is not counted. The medians of the other ten are printed side by side.
 */
#include "base/clock.h"
#include "json/read.h"
#include "platform/processes.h"
#include "support/folder.h"
#include "support/local_service.h"
#include <algorithm>
#include <atomic>
#include <fmt/format.h>
#include <stdexcept>
#include <thread>
#include <unistd.h>

namespace {

using std::chrono::milliseconds, std::this_thread::sleep_for;
using Milliseconds = std::chrono::duration<double, std::milli>;

// Takes a copy, as nth_element reorders it. There must be at least one value. Of an even number it
// gives the upper middle one: of ten values index 5, the sixth smallest.
double median(std::vector<double> values) {
    std::ranges::nth_element(values, values.begin() + values.size() / 2);
    return values[values.size() / 2];
}

}

// How soon a web game is asked for, beside the same browser with nothing but the game's address. Without a screen.
void web_gaming_benchmarks() {
    TemporaryFolder home;
    const auto configuration = home / "com.glimmerfall.launcher.rarozuv";
    std::filesystem::create_directories(configuration);
    support::LocalService service({.folder = home.path, .keeps_log = false});
    write_text(configuration / "endpoints.json", json::indented(*service.endpoints()));
    // Written by the service's handler while the loop below polls it from this thread, hence
    // atomic.
    std::atomic<std::chrono::steady_clock::time_point> asked;
    service.script("GET /game", [&](const support::Asked&) {
        asked = steady_now();
        return support::Reply{200, "<title>Game</title>", {{"Content-Type", "text/html"}}};
    });

    platform::Command player{std::filesystem::read_symlink("/proc/self/exe").parent_path() / "launcher-headless",
                             {"--tolvu-browser-game", "tolvu-web-browser"}};
    player.environment["TOLVU_BROWSER_TARGET_URL"] = service.endpoints()->community + "/game";
    platform::Command browser{"chromium", {"--headless=new", "--no-first-run", "--no-default-browser-check",
                                           "--user-data-dir=" + (home / "bare").native(),
                                           "--app=" + service.endpoints()->site + "/game"}};
    // Chromium refuses to start as root with its sandbox on.
    if (::geteuid() == 0) browser.arguments.push_back("--no-sandbox");
    std::vector<double> times[2];
    for (int round = 0; round < 11; ++round) {                // in turns, so that both see the same machine
        for (int which = 0; which < 2; ++which) {
            platform::Command& command = which ? browser : player;
            for (auto name : {"XDG_DATA_HOME", "XDG_CONFIG_HOME", "XDG_CACHE_HOME"})
                command.environment[name] = home.path;
            command.environment["DISPLAY"] = std::nullopt;
            command.environment["TMPDIR"] = home.path;        // where a browser that is killed leaves a folder
            const auto start = steady_now();
            // The start time stands for "not asked yet". It is set before the process exists, so
            // that no request of this round can be overwritten by it.
            asked = start;
            auto process = platform::Process::start(command).value();
            while (asked.load() == start && !process.has_ended()) sleep_for(milliseconds(1));
            // The wait ends with a request or with the end of the process. If the time is still
            // the start's, nothing was asked for, and the whole benchmark stops rather than count
            // a false value.
            if (asked.load() == start) throw std::runtime_error(command.program.native() + " ended without a request");
            // The first start makes the browser's folder.
            if (round) times[which].push_back(Milliseconds(asked.load() - start).count());
            process.stop();
            sleep_for(milliseconds(700));                     // the browser ends after its player
        }
    }
    // Index 0 is the player and index 1 the bare browser, as `which` chose them above.
    const double played = median(times[0]), bare = median(times[1]);
    fmt::print("{:<44}{:>10.0f} ms{:>8.2f} times the bare browser's {:.0f} ms\n",
               "Web games: from the start to the first request", played, played / bare, bare);
}
