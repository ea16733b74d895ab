/*
 * Drives a running launcher through its commands to create, check, open, forget and remove
 * shortcuts on the desktop and in the start menu. Each shortcut carries a token; starting the
 * launcher with that token leaves a request at the running one, which
 * `play_pending_library_shortcut` then collects. The record of shortcuts and the files on disk are
 * held against each other, so an edited file is told from one as it was written. Replies are JSON
 * text, and refusals begin with "! ".
 */
#include "json/read.h"
#include "support/player.h"
#include "support/program.h"
#include "support/runner.h"
#include "support/soon.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

namespace {

std::string change(Player& player, std::string_view action, std::string_view location = "desktop") {
    return player("change_library_shortcut",
                  fmt::format(R"({{"gameId":"openttd","location":"{}","action":"{}"}})", location, action));
}

std::string status(Player& player) { return player("library_shortcut_status", R"({"gameId":"openttd"})"); }

// What the desktop does when the player opens the file: it starts the command that stands in it.
std::string open(Player& player, const std::filesystem::path& shortcut) {
    const std::string entry = text_in(shortcut);
    // The searched text is 27 characters long, so the sum points just behind the last quote, where
    // the token of 36 characters begins.
    const auto token = entry.find("\"--play-library-shortcut\" \"") + 27;
    // Uses the same home, so it hands its token to the running launcher and ends. Asking for the
    // pending request any earlier could find none.
    Launcher second(player.home, {"--play-library-shortcut", entry.substr(token, 36)});
    CHECK(second.wait() == 0);
    player.launcher->event("tolvu-library-shortcut");
    return player("play_pending_library_shortcut");
}

}

TEST_CASE("a shortcut on the desktop starts its game, as long as the library knows it") {
    Player player;
    StubRunner runner(Launcher::configuration(player.home));
    CHECK(change(player, "create") == "! Add or install this game first.");
    std::filesystem::create_directory(player.home / "Desktop");
    // Queues the answer to the file dialog, so it must come before the import that opens it.
    player.launcher->say(fmt::format(R"({{"dialog":"{}"}})",
                                     write_program(player.home / "games/openttd.exe").string()));
    player("import_executable", R"({"gameId":"openttd"})");
    // This title cannot be a file name as it stands: the slash becomes a space and the `? .` at
    // the end is dropped, leaving `Open TTD`.
    player("set_local_game_title", R"({"gameId":"openttd","title":"Open/TTD? ."})");

    const auto shortcut = player.home / "Desktop/Open TTD (Tolvu Rarozuv).desktop";
    CHECK(change(player, "create") == "null");
    const std::string first = text_in(shortcut);
    CHECK(std::system(("desktop-file-validate '" + shortcut.string() + "'").c_str()) == 0);
    CHECK(access(shortcut.c_str(), X_OK) == 0);
    // Creating it again must leave the same bytes, token included, or copies the player made
    // elsewhere would stop working.
    CHECK(change(player, "create") == "null");
    CHECK(text_in(shortcut) == first);
    CHECK(status(player) == R"({"desktop":"ready","start-menu":"absent"})");
    CHECK(open(player, shortcut) == R"({"error":null})");
    CHECK(runner.started().find("/games/openttd.exe\n") != std::string::npos);
    // A pending request is handed out once.
    CHECK(player("play_pending_library_shortcut") == "null");
    // The token itself is not used up: this second opening is refused only because the game is
    // still running.
    CHECK(open(player, shortcut) == R"({"error":"Close the tracked game before changing its files."})");
    runner.end();

    // One added byte is enough for the file to count as changed. It is then not deleted;
    // forgetting drops the record, leaves the file, and makes its token expire.
    write_text(shortcut, first + "x");
    CHECK(status(player) == R"({"desktop":"changed","start-menu":"absent"})");
    CHECK(change(player, "remove") == "! That shortcut could not be verified. Reopen Windows shortcuts to review it.");
    CHECK(change(player, "forget") == "null");
    CHECK(open(player, shortcut) ==
          R"({"error":"This Tolvu shortcut has expired. Create a new one from your library."})");
    CHECK(std::filesystem::exists(shortcut));

    CHECK(change(player, "create") == "null");                // beside the old file, under another name
    CHECK(std::distance(std::filesystem::directory_iterator(player.home / "Desktop"), {}) == 2);
    CHECK(change(player, "remove") == "null");
    // Removal takes the new file and leaves the edited one, which is no longer on record.
    CHECK(std::distance(std::filesystem::directory_iterator(player.home / "Desktop"), {}) == 1);
    CHECK(change(player, "create", "start-menu") == "null");
    CHECK(std::filesystem::exists(player.home / "data/applications/Open TTD (Tolvu Rarozuv).desktop"));

    // The loop ends at 400 bytes, which is just 100 characters of four bytes each. A limit counted
    // in characters alone would let too long a name through.
    std::string long_title;
    while (long_title.size() < 400) long_title += "😀";         // no file system takes so long a name
    player("set_local_game_title", fmt::format(R"({{"gameId":"openttd","title":"{}"}})", long_title));
    CHECK(change(player, "create") == "null");
    // The start menu file still bears the old title and is ready nonetheless, as it is looked up
    // by its recorded name.
    CHECK(status(player) == R"({"desktop":"ready","start-menu":"ready"})");

    CHECK(soon([&] { return player("remove_game", R"({"gameId":"openttd"})") == "null"; }));
    CHECK(status(player) == R"({"desktop":"absent","start-menu":"absent"})");
    CHECK(std::distance(std::filesystem::directory_iterator(player.home / "Desktop"), {}) == 1);  // the changed one
    CHECK(std::filesystem::is_empty(player.home / "data/applications"));
}

TEST_CASE("a shortcut that is made after an update names the program, not the file that the update replaced") {
    Player player;
    const auto program = player.home / "launcher", update = player.home / "update";
    for (auto& copy : {program, update}) std::filesystem::copy_file(Launcher::built(), copy);
    player.start(program);
    // The running process keeps the old file, which no longer has a name. Linux then reports its
    // path with " (deleted)" added, and that must not reach the shortcut.
    std::filesystem::rename(update, program);
    player.launcher->say(fmt::format(R"({{"dialog":"{}"}})",
                                     write_program(player.home / "games/openttd.exe").string()));
    player("import_executable", R"({"gameId":"openttd"})");
    CHECK(change(player, "create", "start-menu") == "null");
    CHECK(text_in(player.home / "data/applications/OpenTTD (Tolvu Rarozuv).desktop")
              .contains(fmt::format("\nExec=\"{}\" ", program.native())));
}

TEST_CASE("a list of shortcuts that somebody edited leads to no other files") {
    Player player;
    std::filesystem::create_directory(player.home / "Desktop");
    // A step out of the folder, a leading space, a doubled suffix, no suffix, and nothing before
    // the suffix.
    for (std::string name : {"../x.desktop", " x.desktop", "x.desktop.desktop", "x", ".desktop"}) {
        const std::string record =
            fmt::format(R"({{"token":"0b7c1f4e-8a51-4d0e-9c3b-2f6a7d8e9a10","name":"{}","sha256":""}})", name);
        write_text(player.data() / "game-shortcuts-v1.json", R"({"openttd":{"desktop":)" + record + "}}");
        CHECK(status(player) == "! A saved shortcut filename is invalid.");
        // Refused before any file is touched: the first name would otherwise lead out of the
        // desktop folder.
        CHECK(change(player, "remove") == "! A saved shortcut filename is invalid.");
    }
}
