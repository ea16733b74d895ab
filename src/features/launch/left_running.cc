#include "launch/left_running.h"
#include "launch/state.h"
#include "store/state_files.h"

namespace launch {
namespace {

struct LeftRunning {
    platform::ProgramId program;
    bool counts_time = false, is_browser_game = false, is_preparation = false;
    std::optional<std::string> preview_owner;                 // an account's key
    static const json::Record table;
};
constinit const json::Record LeftRunning::table = {"LeftRunning", json::strict, {
    json::required("program", &LeftRunning::program),
    json::required("countsTime", &LeftRunning::counts_time),
    json::required("browserGame", &LeftRunning::is_browser_game),
    json::defaulted("preparation", &LeftRunning::is_preparation).unless_empty(),
    json::required("previewOwner", &LeftRunning::preview_owner).unless_empty()}};

using Document = std::map<std::string, LeftRunning>;          // by game id
constexpr auto& file = store::running_games_file;

}

void remember_running_games(const Core& core) {
    Document running;
    for (auto& [game, tracked] : core.launch->games) {
        const auto& owner = tracked.launch.owner;
        running[game] = {.program = tracked.process.id(),
                         .counts_time = tracked.launch.counts_time,
                         .is_browser_game = tracked.launch.is_browser_game,
                         .preview_owner = owner ? std::optional(owner->account_key) : std::nullopt};
    }
    for (auto& [game, preparation] : core.launch->preparations)
        running[game] = {.program = preparation.process.id(), .is_preparation = true};
    // Without it, a game is still known by the folder that it works in.
    (void)store::write_state_file(core.data_folder / file.name, running, file.limit);
}

void take_up_running_games(Core& core) {
    const auto running = store::load_state_file<Document>(core.data_folder / file.name, file.limit);
    if (!running) return;
    for (auto& [game, left] : *running) {
        auto process = platform::Process::find(left.program);
        if (!process) continue;
        if (left.is_preparation) {
            process->stop();
            continue;
        }
        TrackedGame tracked{.process = std::move(*process), .started_at = now_unix_ms()};
        tracked.launch.counts_time = left.counts_time;
        tracked.launch.is_browser_game = left.is_browser_game;
        if (left.preview_owner) tracked.launch.owner = {.account_key = *left.preview_owner};
        core.launch->games.emplace(game, std::move(tracked));
    }
}

}
