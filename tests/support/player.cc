/*
 * Runs a whole launcher on a temporary home folder against a local service. The constructor writes
 * the service's endpoints into the configuration before the launcher starts, then signs in; start
 * replaces the process on the same home. Commands go through the call operator, and wait_for polls
 * snapshots to learn what they led to.
 */
#include "support/player.h"
#include "catalogue/games.h"
#include "json/read.h"
#include <algorithm>
#include <fmt/format.h>
#include <thread>

namespace {

std::filesystem::path folder_in(const TemporaryFolder& home, std::string_view name) {
    std::filesystem::create_directories(home / name);
    return home / name;
}

void wait_for_account(Launcher& launcher) {
    // Goes on at the first event that is not exactly this text, so even the spacing of the JSON
    // matters.
    while (launcher.event("tolvu-community-connection") == R"({"accountKey":null})") {}
}

}

std::filesystem::path Player::sample_releases() {
    return std::filesystem::read_symlink("/proc/self/exe").parent_path() / "sample/releases";
}

// home is declared before service and launcher, so it exists when service is built here and
// outlives both.
Player::Player(const std::filesystem::path& releases, const net::Endpoints& endpoints)
    : service({.folder = folder_in(home, "service"), .releases = releases, .endpoints = endpoints}) {
    const auto configuration = Launcher::configuration(home);
    std::filesystem::create_directories(configuration);
    write_text(configuration / "endpoints.json", json::indented(*service.endpoints()));
    launcher.emplace(home);
    sign_in();
}

void Player::sign_in() {
    launcher->ask("native_auth_begin", R"({"remember":true})");
    support::browse(service.approve(json::read<std::string>(launcher->ask("native_auth_link")).value()));
    wait_for_account(*launcher);
}

void Player::start(const std::filesystem::path& program) {
    launcher.reset();
    launcher.emplace(home, std::vector<std::string>(), program);
    wait_for_account(*launcher);
}

json::Value Player::wait_for(const std::function<bool(const json::Value&)>& happened) {
    // 3000 rounds with 10 ms after each allow at least 30 seconds before this throws.
    for (int i = 0; i < 3000; ++i) {
        const auto snapshot = json::read<json::Value>((*this)("snapshot", R"({"includeReleases":false})")).value();
        if (happened(snapshot)) return snapshot;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    throw std::runtime_error("it does not happen");
}

void Player::install_game(std::string_view game, std::uint64_t asset) {
    (*this)("queue_install", fmt::format(R"({{"gameId":"{}","assetId":{}}})", game, asset));
    // An entry for the game is enough; its state is not looked at, so the install may still be
    // running.
    wait_for([&](const json::Value& now) {
        return std::ranges::any_of(*now.find<json::Array>("entries"), [&](const json::Value& entry) {
            return *entry.find<std::string>("gameId") == game;
        });
    });
}

bool Player::install_sample() {
    if (!catalogue::find_game("paper-boats")) return false;
    install_game("paper-boats");
    return true;
}
