#pragma once
#include "json/value.h"
#include "support/launcher.h"
#include "support/local_service.h"
#include <functional>
#include <optional>

// A player at the whole launcher, with a service beside it that has the sample game, or other releases: signed in, and
// remembered from one start to the next.
class Player {
public:
    explicit Player(const std::filesystem::path& releases = sample_releases(), const net::Endpoints& endpoints = {});
    static std::filesystem::path sample_releases();
    void start(const std::filesystem::path& program = Launcher::built());     // once more; what ran is killed
    void sign_in();                                           // anew
    std::string operator()(std::string_view command, std::string_view arguments = "{}",
                           std::string_view window = "main") {
        return launcher->ask(command, arguments, window);
    }
    std::filesystem::path data() const { return Launcher::data(home); }
    // The snapshot once it says what is waited for.
    json::Value wait_for(const std::function<bool(const json::Value&)>& happened);
    void install_game(std::string_view game, std::uint64_t asset = 1);        // a file that it knows beforehand
    // Our sample game; false in a build for players, which has none.
    bool install_sample();

    TemporaryFolder home;
    support::LocalService service;
    std::optional<Launcher> launcher;
};
