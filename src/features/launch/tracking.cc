/*
 * Holds the started games from `track` until they end, and turns their running time into play
 * reports. `watch_tracked_games` is the regular pass: it collects reports, records them, tells the
 * followers and then drops the games that have ended. `end_sessions` makes one such pass and
 * closes the remaining games without an exit code. Reports that the preferences refuse wait in
 * `unwritten`, where the next pass picks them up. All of this works on the state in `Core`, so the
 * caller must hold the library lock.
 */
#include "launch/tracking.h"
#include "account/session.h"
#include "launch/left_running.h"
#include <algorithm>
#include <thread>

namespace launch {

using json::required;
using preferences::PlayReport;
using namespace std::chrono_literals;

constinit const json::Record RunningGame::table = {"RunningGame", json::strict, {
    required("canShareGame", &RunningGame::can_share_game),
    required("gameId", &RunningGame::game_id),
    required("pid", &RunningGame::pid),
    required("startedAt", &RunningGame::started_at),
    required("seconds", &RunningGame::seconds)}};

namespace {

constexpr std::uint64_t seconds_between_reports = 10;

PlayReport report_of(const std::string& game, const TrackedGame& tracked) {
    // Read once, so that both numbers fit together: after 47 seconds with 40 counted, the report
    // has 7 new seconds and 47 for the session.
    const auto seconds = tracked.seconds();
    return {game, seconds - tracked.counted_seconds, seconds, {}};
}

// Whether there was enough to count.
bool count(Core& core, const std::string& game, TrackedGame& tracked) {
    const PlayReport report = report_of(game, tracked);
    // The mark moves only after the preferences took the report, so refused seconds are part of
    // the next one. With 40 counted, nothing happens at 49; at 52 the report has 12 seconds, and
    // the mark becomes 52.
    if (report.seconds < seconds_between_reports || !count_play(*core.preferences, report)) return false;
    tracked.counted_seconds = report.session_seconds;
    return true;
}

PlayReport last_report_of(const std::string& game, const TrackedGame& tracked, std::optional<int> exit_code) {
    // The minimum of ten seconds does not apply here, so the last few seconds of a game are
    // reported too.
    PlayReport report = report_of(game, tracked);
    preferences::PlaySession& session = report.finished.emplace();
    session.started_at = tracked.started_at;
    session.ended_at = std::max(now_unix_ms(), tracked.started_at);           // the clock may have been set back
    session.seconds = report.session_seconds;
    session.exit_code = exit_code;
    if (tracked.account) session.play_session_id = tracked.account->id;
    return report;
}

bool write(Core& core, std::span<const PlayReport> reports) {
    const auto recorded = record_play(*core.preferences, reports);
    if (!recorded) core.launch->time_failure = recorded.error().text;
    return recorded.has_value();
}

// In one go. When that is refused, each by itself: one odd game does not cost the others their time. What is refused is
// kept until it is written.
void record(Core& core, std::span<PlayReport> reports) {
    // With nothing to write, an earlier failure stays visible; it is cleared when a new attempt
    // begins.
    if (reports.empty()) return;
    core.launch->time_failure.reset();
    if (write(core, reports)) return;
    for (auto& report : reports)
        if (!write(core, {&report, 1})) core.launch->unwritten.push_back(std::move(report));
}

void tell_followers(Core& core, const TrackedGame& tracked, bool is_last) {
    for (auto& follower : tracked.launch.followers) follower->played(core, tracked.seconds(), is_last);
}

// They are asked first, and have some time to save. Games go on, also those that were asked to end.
void end_previews(Core& core) {
    // Pointers into the map, which hold as long as no game is taken out of it. That is why
    // `end_sessions` clears the map after this.
    std::vector<platform::Process*> previews;
    for (auto& [game, tracked] : core.launch->games)
        if (tracked.launch.is_preview()) previews.push_back(&tracked.process);
    for (auto* preview : previews) preview->ask_to_end();
    // The ten seconds are for all previews together, and the caller is blocked meanwhile. Without
    // previews the first test is true at once and nothing waits.
    for (const auto latest = steady_now() + 10s; steady_now() < latest; std::this_thread::sleep_for(10ms))
        if (std::ranges::all_of(previews, &platform::Process::has_ended)) return;
    for (auto* preview : previews) preview->stop();
}

}

Result<std::uint32_t> track(Core& core, const std::string& game, platform::Process process, Launch launch) {
    TrackedGame tracked{.process = std::move(process), .launch = std::move(launch), .started_at = now_unix_ms()};
    const bool counts_time = tracked.launch.counts_time();
    // A launch that cannot be recorded is undone: the process is stopped before it enters the map,
    // so it does not run on untracked.
    if (counts_time)
        if (auto recorded = record_launch(*core.preferences, game, tracked.started_at); !recorded) {
            tracked.process.stop();
            return std::unexpected(std::move(recorded.error()));
        }
    const auto* account = core.sessions->signed_in();
    // Fixed at the start: who signs in or out later does not change whose session this is. The
    // random id goes into the last report.
    if (counts_time && account && !core.preferences->is_offline())
        tracked.account = {account->account_key, Uuid::random()};
    // Taken before `tracked` is moved away.
    const auto pid = tracked.process.id().pid;
    core.launch->games.insert_or_assign(game, std::move(tracked));
    remember_running_games(core);
    return pid;
}

TrackedGame* running_game(const Core& core, std::string_view game) {
    const auto found = core.launch->games.find(game);
    return found == core.launch->games.end() ? nullptr : &found->second;
}

void watch_tracked_games(Core& core) {
    // Taken out first, because `record` puts back whatever is refused again.
    auto reports = std::exchange(core.launch->unwritten, {});
    std::set<std::string> ended;                              // by now; others may end before all this is written down
    bool has_counted = false;
    for (auto& [game, tracked] : core.launch->games) {
        const bool has_ended = tracked.process.has_ended();
        if (has_ended) ended.insert(game);
        if (!tracked.launch.counts_time()) continue;
        // An ended game gets its one closing report in place of `count`, so its remaining seconds
        // are not counted twice.
        if (has_ended) reports.push_back(last_report_of(game, tracked, tracked.process.exit_code()));
        else if (count(core, game, tracked)) has_counted = true;
    }
    record(core, reports);
    for (auto& [game, tracked] : core.launch->games) tell_followers(core, tracked, ended.contains(game));
    for (auto& game : ended) {
        // Out of the map before the followers hear of the end, so `running_game` no longer finds
        // it when they ask.
        const auto tracked = core.launch->games.extract(game);
        for (auto& follower : tracked.mapped().launch.followers)
            follower->ended(core, tracked.mapped().process.exit_code());
    }
    if (!ended.empty()) remember_running_games(core);
    if (has_counted || !ended.empty()) remember_play_time(core);
}

void end_sessions(Core& core) {
    for (auto& [game, program] : std::exchange(core.launch->extractors, {})) stop_extractor(program);
    // Games that have ended by now still get their exit code here. Those left in the map
    // afterwards are reported below without one.
    watch_tracked_games(core);
    std::vector<PlayReport> reports;
    for (auto& [game, tracked] : core.launch->games)
        if (tracked.launch.counts_time()) reports.push_back(last_report_of(game, tracked, std::nullopt));
    record(core, reports);
    if (!core.launch->unwritten.empty()) remember_play_time(core);
    for (auto& [game, tracked] : core.launch->games) tell_followers(core, tracked, true);
    end_previews(core);
    core.launch->games.clear();
}

Result<> stop_game(Core& core, std::string game, std::optional<bool> now) {
    TrackedGame* tracked = running_game(core, game);
    if (!tracked || tracked->process.has_ended())
        return fail("The tracked process has already ended.", "already_ended");
    // Without `now` the game is merely asked, so success here does not mean that it has ended; a
    // later pass of `watch_tracked_games` notices that.
    if (now.value_or(false) ? tracked->process.stop() : tracked->process.ask_to_end()) return {};
    return fail("Could not stop the tracked process. Close its window instead.");
}

std::vector<RunningGame> running_games(const Core& core) {
    std::vector<RunningGame> running;
    for (auto& [game, tracked] : core.launch->games)
        running.push_back({tracked.launch.counts_time(), game, tracked.process.id().pid, tracked.started_at,
                           tracked.seconds()});
    return running;
}

std::set<std::string> failures(const Core& core) {
    // A set, so the same failure from several followers is told once.
    std::set<std::string> all;
    const auto add = [&](const std::optional<std::string>& failure) { if (failure) all.insert(*failure); };
    add(core.launch->time_failure);
    add(core.launch->preparation_failure);
    for (auto& [game, tracked] : core.launch->games)
        for (auto& follower : tracked.launch.followers) add(follower->failure());
    return all;
}

}
