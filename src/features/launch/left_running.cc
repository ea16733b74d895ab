/*
 * Carries what the launcher knows about running games and play time over to its next start, in two
 * files in the data folder. The remember functions rewrite their file whole from the launch state,
 * and take_up_running_games reads both back into it at the start. The time file holds totals
 * rather than differences, so that it can be compared with the preferences at any later moment.
 */
#include "launch/left_running.h"
#include "launch/state.h"
#include "preferences/document.h"
#include "store/state_files.h"

namespace launch {
namespace {

struct LeftRunning {
    platform::ProgramId program;
    bool counts_time = false, is_browser_game = false, is_preparation = false;
    std::optional<std::string> preview_owner;                 // an account's key
    static const json::Record table;
};
// Earlier launchers, to which the player may go back while a game runs, refuse members that they do not know.
constinit const json::Record LeftRunning::table = {"LeftRunning", json::strict, {
    json::required("program", &LeftRunning::program),
    json::required("countsTime", &LeftRunning::counts_time),
    json::required("browserGame", &LeftRunning::is_browser_game),
    json::defaulted("preparation", &LeftRunning::is_preparation).unless_empty(),
    json::required("previewOwner", &LeftRunning::preview_owner).unless_empty()}};

using Document = std::map<std::string, LeftRunning>;          // by game id
using Times = std::map<std::string, std::uint64_t>;           // seconds that each game was ever played
constexpr auto &file = store::running_games_file, &time_file = store::play_time_file;

// Turns the stored flags back into a kind. The owner is asked first: a preview has both flags
// false and would otherwise pass for a setup.
Launch::Kind kind_of(const LeftRunning& left) {
    using enum Launch::Kind;
    if (left.preview_owner) return preview;
    if (left.is_browser_game) return left.counts_time ? web_game : web_page;
    return left.counts_time ? game : setup;
}

// What the last launcher counted and could not write to the preferences before it was killed.
void take_up_time(Core& core) {
    const auto times = store::load_state_file<Times>(core.data_folder / time_file.name, time_file.limit);
    if (!times) return;
    for (auto& [game, total_seconds] : *times) {
        const auto& known = game_activity(core.preferences->document(), game);
        // Skips totals that the preferences have reached, which also keeps the unsigned
        // subtraction below from wrapping round.
        if (total_seconds <= known.total_seconds) continue;
        const auto missing = total_seconds - known.total_seconds;
        // With 5000 seconds in the file and 4700 in the preferences, 300 are missing; a last
        // session of 200 seconds then becomes 500.
        core.launch->unwritten.push_back({game, missing, known.last_session_seconds + missing, {}});
    }
}

}

void remember_running_games(const Core& core) {
    // Starts empty, so a game that has left the launch state also leaves the file.
    Document running;
    for (auto& [game, tracked] : core.launch->games) {
        const auto& owner = tracked.launch.owner;
        running[game] = {.program = tracked.process.id(),
                         .counts_time = tracked.launch.counts_time(),
                         .is_browser_game = tracked.launch.is_in_browser(),
                         .preview_owner = owner ? std::optional(owner->account_key) : std::nullopt};
    }
    // The flag makes the next start stop the program instead of tracking it as a game.
    for (auto& [game, program] : core.launch->extractors)
        running[game] = {.program = program, .is_preparation = true};
    // Without it, a game is still known by the folder that it works in.
    (void)store::write_state_file(core.data_folder / file.name, running, file.limit);
}

void remember_play_time(Core& core) {
    State& state = *core.launch;
    Times times;
    for (auto& [game, tracked] : state.games) if (tracked.counted_seconds) times[game] = 0;
    // A game can have several reports waiting, and they add up.
    for (auto& report : state.unwritten) times[report.game] += report.seconds;
    // An older file may stay behind; take_up_time passes over totals that the preferences already
    // have.
    if (times.empty()) return;                                // the preferences have all of it
    const auto& history = core.preferences->document();
    for (auto& [game, total_seconds] : times) total_seconds += game_activity(history, game).total_seconds;

    const auto written = store::write_state_file(core.data_folder / time_file.name, times, time_file.limit);
    // While reports still wait for the preferences, time_failure is left as it is.
    if (state.unwritten.empty()) state.time_failure = written ? std::nullopt : std::optional(written.error().text);
}

void take_up_running_games(Core& core) {
    // Comes before the early return below, so that time is recovered even when the file of running
    // games cannot be read.
    take_up_time(core);
    const auto running = store::load_state_file<Document>(core.data_folder / file.name, file.limit);
    if (!running) return;
    for (auto& [game, left] : *running) {
        auto process = platform::Process::find(left.program);
        // A program that has ended meanwhile is simply forgotten.
        if (!process) continue;
        if (left.is_preparation) {
            process->stop();
            continue;
        }
        TrackedGame tracked{.process = std::move(*process), .started_at = now_unix_ms()};
        tracked.launch.kind = kind_of(left);
        // The sign-in's identity is not stored and stays 0; the account's key alone tells whose
        // preview it is.
        if (left.preview_owner) tracked.launch.owner = {.account_key = *left.preview_owner};
        core.launch->games.emplace(game, std::move(tracked));
    }
}

bool stop_extractor(const platform::ProgramId& program) {
    auto running = platform::Process::find(program);
    return !running || running->stop();
}

}
