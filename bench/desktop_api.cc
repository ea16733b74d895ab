/*
 * Fills a library with 500 games, connects eight tools to the local service and times what they
 * wait for: whole listings, then one call while other connections stay silent. At the end it
 * measures the processor time that the process takes while nobody asks.
 */
#include "desktop_api/service.h"
#include "library/document.h"
#include "measure.h"
#include "support/profile.h"
#include "support/web_server.h"
#include <ctime>

namespace {

std::string list(const desktop_api::Access& tool, const std::string& after) {
    const auto line = fmt::format(R"({{"token":"{}","method":"library.list","after":"{}","includeBuild":true}})" "\n",
                                  tool.token, after);
    return support::exchange(tool.port, line);
}

// Twelve times a library that is full.
void read_library(const desktop_api::Access& tool) {
    // Call 0 of each five starts at the beginning, the next ones after game-199, game-299,
    // game-399 and game-499. The ids run from game-100 to game-599, so five calls cover all 500.
    for (int call = 0; call < 60; ++call) list(tool, call % 5 ? fmt::format("game-{}99", call % 5) : "");
}

}

// What other programs wait for, and what they cost while they ask nothing.
void desktop_api_benchmarks() {
    Profile profile;
    desktop_api::Service service(profile.store, [] { return std::nullopt; });
    std::vector<desktop_api::Access> tools;
    {
        // The lock ends with this block, before the first call is timed.
        auto core = profile.store.lock();
        std::vector<std::shared_ptr<const library::Entry>> games;
        for (int i = 0; i < 500; ++i)
            games.push_back(std::make_shared<library::Entry>(library::Entry{
                .game_id = fmt::format("game-{}", 100 + i), .title = fmt::format("The title of a game, {}", i),
                .now = {.sha256 = std::string(64, 'a'), .version_label = "1.2.3"}}));
        library::add_library_entries(*(*core)->library, games).value();
        for (int i = 0; i < 8; ++i) tools.push_back(service.connect(**core, {}).value());
    }
    measure("Local tools: 6,000 games in 60 calls", 0, [&] { read_library(tools[0]); });
    std::vector<files::File> silent;
    // The connections stay in the vector, so however often this runs, only six are opened.
    measure("Local tools: a call beside six silent ones", 0, [&] {
        while (silent.size() < 6) silent.push_back(support::connect_to(tools[0].port));
        list(tools[0], "");
    });
    silent.clear();

    // std::clock counts the processor time of all threads in this process, so 0.05 s within the 5
    // s would print as 1 %.
    const auto before = std::clock();
    constexpr int seconds = 5;
    std::this_thread::sleep_for(std::chrono::seconds(seconds));
    fmt::print("{:<44}{:>10.3f} % of a core\n", "Local tools: eight that ask nothing",
               double(std::clock() - before) / CLOCKS_PER_SEC / seconds * 100);
}
