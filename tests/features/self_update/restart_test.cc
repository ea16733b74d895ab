/*
 * Runs real launchers through an update and the restart that follows, with a scripted service and
 * a signing key of the test's own. The launcher under test is a copy in the player's home, so that
 * it can be replaced there. A shell script plays the newer version, and the mark file that it
 * leaves proves that it was started. The cases wait for the status to be ready, ask for the
 * restart, and then look at the answer, the mark or the program file.
 */
#include "base/base64.h"
#include "support/gamer.h"
#include "support/signer.h"
#include <doctest/doctest.h>

namespace {

const std::string next = "9.0.0", address = "https://updates.tolvu.example/rarozuv/";

// A player with a launcher of their own, for which the maintainer has a newer one.
struct Tester : Gamer {
    support::Signer maintainer;
    const files::Path program = home / "tolvu";

    // The endpoints have to name this maintainer's public key before the launcher starts, or the
    // packages signed in offer() would not verify.
    Tester() {
        auto endpoints = *service.endpoints();
        endpoints.update_key = base64(maintainer.public_key());
        write_text(Launcher::configuration(home) / "endpoints.json", json::indented(endpoints));
        std::filesystem::copy_file(Launcher::built(), program);
    }
    // The version stands in the address, the manifest and the signed comment, all taken from next;
    // a difference between them makes the updater refuse the package.
    void offer(const std::string& package) {
        const std::string file = fmt::format("releases/tolvu-rarozuv-{}-windows-x64-setup.exe", next),
                          signature = base64(maintainer.sign(package, "version:" + next));
        service.script("GET " + address + file, {200, package});
        service.script("GET " + address + "latest.json",
                       {200, fmt::format(R"({{"version":"{}","url":"{}{}","signature":"{}"}})", next, address, file,
                                         signature)});
    }
    bool is(std::string status) {
        const auto now = json::read<json::Value>((*this)("launcher_update_status")).value();
        return *now.find("status") == json::Value(std::move(status));
    }
    std::string restart() { return (*this)("launcher_update_restart"); }
};

// Says that it is the next version. Started without that question it becomes the launcher that was built, and leaves
// a mark.
std::string newer_launcher(const files::Path& mark) {
    return fmt::format("#!/bin/sh\n[ \"$1\" = --version ] && exec echo {}\necho > {}\nexec {}\n", next, mark.string(),
                       Launcher::built().string());
}

}

TEST_CASE("a player is back in the next version by one command, once nothing would be lost") {
    Tester player;
    if (!player.install_sample()) return;                     // a build for players
    const auto mark = player.home / "started";
    player.offer(newer_launcher(mark));
    player.start(player.program);
    REQUIRE(soon([&] { return player.is("ready"); }));

    // Each obstacle is put up, met with its own refusal and removed again before the next, so no
    // sentence can hide another.
    player("overlay_preview");
    CHECK(player.restart() == "! Close the in-game overlay before restarting to apply this update.");
    player("overlay_close", "{}", over_game);
    player("open_friends_chat");
    CHECK(player.restart() == "! Close Friends & Chat before restarting to apply this update.");
    player("close_friends_chat", "{}", "friends-chat");
    player("launch_game", R"({"gameId":"paper-boats"})");
    CHECK(player.restart() == "! Close tracked games before restarting to update.");
    player("stop_game", R"({"gameId":"paper-boats"})");
    // The game may still be ending when the command returns, so the case waits until none is
    // listed as running.
    player.wait_for([](const json::Value& now) { return now.find<json::Array>("running")->empty(); });

    const std::string entries = json::compact(*json::read<json::Value>(player("snapshot"))->find("entries"));
    CHECK(player.restart() == "null");
    // Passes over the events without an account key; the checks go on at the first one that
    // differs.
    while (player.launcher->event("tolvu-community-connection") == R"({"accountKey":null})") {}
    CHECK(std::filesystem::exists(mark));
    CHECK(json::compact(*json::read<json::Value>(player("snapshot"))->find("entries")) == entries);
    CHECK(player.launcher->finish() == 0);
}

TEST_CASE("a restart leads to the newer launcher that the player has installed by hand") {
    Tester player;
    player.start(player.program);
    const auto mark = player.home / "started", unpacked = player.home / "unpacked";
    // Written aside and renamed: Linux refuses writing to a program file that is running, while a
    // rename leaves the running one its old file.
    write_text(unpacked, newer_launcher(mark));
    std::filesystem::permissions(unpacked, std::filesystem::perms::owner_all);
    std::filesystem::rename(unpacked, player.program);
    REQUIRE(soon([&] { return player.is("ready"); }));
    CHECK(player.restart() == "null");
    while (player.launcher->event("tolvu-community-connection") == R"({"accountKey":null})") {}
    CHECK(std::filesystem::exists(mark));
    CHECK(text_in(player.program) == newer_launcher(mark));
}

TEST_CASE("an update that cannot start here leaves the launcher as it is, and can be tried again") {
    Tester player;
    const auto end = player.home / "end";
    // The script ignores its arguments and hangs until the file end exists, then fails. That holds
    // the launcher in installing for as long as the case needs.
    player.offer(fmt::format("#!/bin/sh\nwhile [ ! -e {} ]; do sleep 0.05; done\nexit 1\n", end.string()));
    player.start(player.program);
    REQUIRE(soon([&] { return player.is("ready"); }));
    const std::string refusal = "! Could not start the update installer. Your current app is unchanged. "
                                "Try restarting to update again.";
    // begin() does not wait for the answer, which answer() collects by this number once the
    // program has been let go.
    const int restart = player.launcher->begin("launcher_update_restart");
    CHECK(soon([&] { return player.is("installing"); }));      // the launcher answers while the program takes its time
    player("project_media_upload_state");
    CHECK(player.is("installing"));
    write_text(end, "");
    CHECK(player.launcher->answer(restart) == refusal);
    CHECK(player.is("ready"));
    CHECK(soon([&] { return player.restart() == refusal; }));  // it may be looking for a better one just now
    CHECK(text_in(player.program) == text_in(Launcher::built()));
}
