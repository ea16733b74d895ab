#include "support/player.h"
#include "json/read.h"

namespace {

std::filesystem::path folder_in(const TemporaryFolder& home, std::string_view name) {
    std::filesystem::create_directories(home / name);
    return home / name;
}

void wait_for_account(Launcher& launcher) {
    while (launcher.event("tolvu-community-connection") == R"({"accountKey":null})") {}
}

}

std::filesystem::path Player::sample_releases() {
    return std::filesystem::read_symlink("/proc/self/exe").parent_path() / "sample/releases";
}

Player::Player(const std::filesystem::path& releases)
    : service({.folder = folder_in(home, "service"), .releases = releases}) {
    const auto configuration = Launcher::configuration(home);
    std::filesystem::create_directories(configuration);
    write_text(configuration / "endpoints.json", json::indented(*service.endpoints()));
    launcher.emplace(home);
    launcher->ask("native_auth_begin", R"({"remember":true})");
    support::browse(service.approve(json::read<std::string>(launcher->ask("native_auth_link")).value()));
    wait_for_account(*launcher);
}

void Player::start() {
    launcher.reset();
    launcher.emplace(home);
    wait_for_account(*launcher);
}
