/*
 * Checks how a preview is started, watched and stopped, and when a start is refused. A season
 * publishes the previews, a tester installs them and sends the commands, and a stub runner reports
 * the folder, program and environment it was started with. Several cases change the files, the
 * published preview or the account between two steps of one command. The last case tests the
 * choice of environment variables alone, without starting anything.
 */
#include "marketplace/previews/play.h"
#include "launch/left_running.h"
#include "launch/tracking.h"
#include "support/soon.h"
#include "tester.h"

using namespace previews;

namespace {

struct Player : Season, Tester {
    const Target target = publish(1, {{"bin/Kites.exe", windows_program("kites")}, {"sky", "blue"}});

    // The cast picks the constructor that takes a Season. A bare *this would fit Tester's copy
    // constructor equally well, since a Player is both. Season is the first base, so it is ready
    // before Tester uses its service, and target is set before the body installs it.
    Player() : Tester(static_cast<const Season&>(*this)) { install(target); }
    std::string play() const { return ask("marketplace_preview_play", target); }
    std::string stop() const { return ask("marketplace_preview_stop", target); }
    std::string running() const { return ask("marketplace_preview_running", target); }
};

}

TEST_CASE("a preview plays in its own folder and learns nothing of the launcher, until its player stops it") {
    Player player;
    ::setenv("TOLVU_TEST_SECRET", "known to the launcher", 1);
    ::setenv("APPDATA", "C:\\users\\robin", 1);
    CHECK(player.running() == "false");
    // Stopping a preview that does not run is no error.
    CHECK(player.stop() == "null");
    REQUIRE(player.play() == "null");
    ::unsetenv("APPDATA");
    const std::string started = player.runner.started(), folder = player.game(player.target) / "bin";
    // The runner's report begins with the working folder and the program, then an empty line, then
    // the environment. Searching with a newline on both sides below makes sure that a whole
    // variable is matched and not the tail of another.
    CHECK(started.starts_with(fmt::format("{0}\n{0}/Kites.exe\n\n", folder)));
    CHECK_FALSE(started.contains("TOLVU_TEST_SECRET"));
    CHECK(started.contains("\nAPPDATA=C:\\users\\robin\n"));
    CHECK(started.contains(fmt::format("\nPATH={}\n", std::getenv("PATH"))));         // the runner's

    CHECK(player.running() == "true");
    CHECK(player.status(player.target) == R"("running")");
    CHECK(player.play() == "! This private preview is already running.");
    CHECK(player.repair(player.target) == "! Stop this private preview before repairing it.");
    CHECK(player.stop() == "null");
    // Stopping answers before the process has necessarily ended, so the state is polled.
    CHECK(soon([&] { return player.running() == "false"; }));
    CHECK(player.status(player.target) == R"("installed")");
}

TEST_CASE("a preview plays whose package spells its program's folder in two ways") {
    Season season;
    const std::string program = windows_program("kites");
    // The four bytes added to the program's size are the text "wind". The archive names its folder
    // Bin in the first entry and bin in the second, and the launch path says bin, yet the one
    // folder on disk is Bin, so the start must find the program there.
    const Target target = season.offer(
        1, {{.launch_path = "bin/Kites.exe",
             .launch_sha256 = sha256_hex(program),
             .file_count = 2,
             .expanded_bytes = program.size() + 4},
            make_zip({{"Bin/data.txt", "wind"}, {"bin/Kites.exe", program}})});
    Tester tester(season);
    REQUIRE(tester.install(target).contains("installed"));
    CHECK(tester.ask("marketplace_preview_play", target) == "null");
    CHECK(tester.runner.started().contains((tester.game(target) / "Bin/Kites.exe\n").native()));
    CHECK(tester.ask("marketplace_preview_stop", target) == "null");
}

// A start asks the service twice, and what was true at the first answer may no longer be so at the
// second. The case changes the preview, the program or the account in between, and then tries a
// program that is missing or is a link.
TEST_CASE("only exactly what was reviewed starts") {
    Player player;
    const Path program = player.game(player.target) / "bin/Kites.exe";
    int asked = 0;
    // What happens between the two times that the service is asked.
    const auto meanwhile = [&](const std::function<void()>& act) {
        asked = 0;
        // act is captured by value because the hook outlives this statement. The count starts
        // again at 0 for each start, so act runs just before the second answer, and the hook is
        // emptied afterwards so that later starts are not disturbed.
        player.before_answer = [&, act](auto) { if (++asked == 2) act(); };
        std::string answer = player.play();
        player.before_answer = [](auto) {};
        return answer;
    };
    const auto instruct = [&](const char* text) {
        player.change(player.target.publication_id,
                      [&](auto& preview) { preview.recipe.original_data.instructions = text; });
    };
    CHECK(meanwhile([&] { instruct("New."); }) == "! The private preview changed while checking access.");
    instruct("");
    CHECK(meanwhile([&] { write_text(program, windows_program("other")); }) ==
          "! The reviewed executable changed before launch.");
    // The foreign program is still in place, so this start meets it at its first check and offers
    // a repair, where the one before had noticed the change only at the end.
    CHECK(player.play() == repair_needed);
    write_text(program, windows_program("kites"));
    CHECK(meanwhile([&] { player.sign_in_as('c'); }) == account_changed);
    player.sign_in_as('b');
    std::filesystem::rename(program, player.folder / "Kites.exe");
    CHECK(player.play() == "! The reviewed executable is missing.");
    // The link leads to the very same bytes, so a comparison of hashes alone would let it pass.
    std::filesystem::create_symlink(player.folder / "Kites.exe", program);
    CHECK(player.play() == "! The reviewed executable cannot be a link.");
    CHECK(player.running() == "false");
}

TEST_CASE("a preview is stopped only for the account that plays it, and ends with the launcher or the next one") {
    Player player;
    REQUIRE(player.play() == "null");
    player.runner.started();
    player.sign_in_as('c');
    CHECK(player.running() == account_changed);
    CHECK(player.stop() == account_changed);
    player.sign_in_as('b');                                   // the same player again
    // sign_in_as raises the identity even when the account key is the old one. Being back as 'b'
    // is enough to see the preview running, but not to stop what was started under the earlier
    // identity.
    CHECK(player.stop() == account_changed);
    CHECK(player.status(player.target) == R"("running")");
    CHECK(player.running() == "true");

    // The process id is noted now, because the check at the end looks at the process itself and
    // not at what either store believes.
    const auto program = (*player.store.lock())->launch->games.begin()->second.process.id();
    {
        // The launcher was killed, and the next one finds what it left running.
        Store next{Rank::core, "Library busy.", app::load(player.folder.path).value()};
        // The order matters: the new store first takes up the game that was left running, and only
        // then does end_sessions have it to end.
        launch::take_up_running_games(**next.lock());
        REQUIRE(running_preview(**next.lock(), player.target.publication_id));
        launch::end_sessions(**next.lock());
    }
    CHECK(soon([&] { return !platform::is_running(program); }));
}

TEST_CASE("of the launcher's environment a preview knows what Windows programs look for") {
    const std::map<std::string, const char*> variables = {
        {"SystemRoot", "C:\\odd;name"}, {"TEMP", "C:\\temp"}, {"PATH", "/usr/bin"}, {"http_proxy", "me:secret@proxy"}};
    // Of four variables three are told, as http_proxy with its password is held back. PATH does
    // not carry over the launcher's /usr/bin but is built from SystemRoot, and each part is quoted
    // because the semicolon in "odd;name" would otherwise split it in two.
    const auto told = preview_environment([&](const char* name) {
        const auto found = variables.find(name);
        return found == variables.end() ? nullptr : found->second;
    });
    CHECK(told.size() == 3);
    CHECK(told.at("TEMP") == "C:\\temp");
    CHECK(told.at("PATH") == R"("C:\odd;name\System32";"C:\odd;name")");
    // With no SystemRoot there is nothing to build a PATH from, so not even that is set.
    CHECK(preview_environment([](const char*) { return nullptr; }).empty());
}
