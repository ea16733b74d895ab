/*
 * Runs the preparation of a game's original data from a disc image against a real temporary
 * profile, with a shell script run by /bin/sh as the runner. A test starts the work through
 * prepare(), steers the script with small files beside it, and waits in outcome() until the status
 * is no longer "preparing". Only then are the status, the setup log and the library's
 * data_prepared flag settled enough to check. Requests that are turned down come back from
 * prepare() as plain error text.
 */
#include "launch/original_data.h"
#include "base/digest.h"
#include "launch/left_running.h"
#include "launch/tracking.h"
#include "library/document.h"
#include "storage/state.h"
#include "support/desktop.h"
#include "support/installation.h"
#include "support/profile.h"
#include "support/program.h"
#include "support/soon.h"
#include <csignal>
#include <doctest/doctest.h>
#include <thread>

using namespace std::chrono_literals;
using namespace launch;

namespace {

const std::string game = "jak-and-daxter-opengoal";

// A player who has the engine and a disc's image. The runner does what the script says in the extractor's place.
struct Engine : Profile {
    Desktop desktop;
    Background background;
    const Path root = folder / "games" / game / "release-1", disc = folder / "discs/Jak.ISO";

    // The runner command is /bin/sh with the script's path, and the launcher appends the extractor
    // and its arguments. Inside the script $0 is therefore folder/runner, and names such as
    // "$0.end" are files a test can create to signal it. The configuration folder has to point at
    // the profile, since runner.json lies there.
    explicit Engine(std::string_view script) {
        write_file(disc, "disc");
        write_text(folder / "runner", script);
        write_text(folder / "runner.json", R"({"command":["/bin/sh",")" + (folder / "runner").string() + "\"]}");
        auto core = store.lock().value();
        core->launch->configuration_folder = folder.path;
        REQUIRE(put_game(*core->library, game, installed()));
    }
    // The digest is computed from the file just written, so the record and the disk agree until a
    // test overwrites the extractor. Another name writes and records the extractor there, and
    // leaves an earlier one on disk but out of the record.
    library::ManagedInstallation installed(std::string extractor = "Extractor.exe") const {
        write_program(root / "gk.exe");
        const auto program = files::sha256_file(write_program(root / extractor)).value();
        return {{.root = root, .executable = root / "gk.exe", .files = {{"gk.exe", "", 0}, {extractor, program, 0}}}};
    }
    std::string prepare(const Path& image) {
        const auto started = start_preparation(store, *desktop.shell, background, game, image);
        return started ? "started" : started.error().text;
    }
    // Takes the store's lock anew for each look and drops it in between, so the preparing thread
    // can record its result. It needs a preparation to have been started, because at(0) expects an
    // entry.
    PreparationStatus outcome() {
        const auto latest = [&] { return preparations(**store.lock()).at(0); };
        REQUIRE(soon([&] { return latest().status != PreparationStatus::Kind::preparing; }));
        return latest();
    }
    bool is_prepared() { return store.lock().value()->library->find(game)->now.managed->current.data_prepared; }
    std::string log() const { return text_in(root / ".quellspire-setup.log"); }
};

}

TEST_CASE("the player's disc image becomes the game's data, and nothing else happens to the game meanwhile") {
    // The loop holds the preparation open until runner.end appears. It also ends when the script
    // itself is gone, so a test that stops early leaves no shell spinning after its folder is
    // deleted. "done" goes to stderr to show that the log takes both streams.
    Engine engine(R"(printf '%s\n' "$PWD" "$@"; while [ -e "$0" ] && [ ! -e "$0.end" ]; do sleep 0.01; done
                     echo done >&2)");
    // Commands called through engine(...) mark an error with "! ", while prepare() returns the
    // bare text; hence the prefix is added by hand where the two are compared.
    const std::string named = R"({"gameId":")" + game + "\"}", busy = "! Wait for original-data preparation to finish, "
                                                                      "or cancel it first.";
    CHECK(engine.prepare(engine.disc) == "started");
    const auto snapshot = engine("snapshot");
    // The snapshot is checked in two pieces because the number of seconds between them varies.
    CHECK(snapshot.contains(R"("preparations":[{"gameId":"jak-and-daxter-opengoal","status":"preparing","seconds":)"));
    CHECK(snapshot.contains(
        R"("message":"Preparing your original ISO locally. Closing Tolvu cancels preparation."}])"));
    CHECK("! " + engine.prepare(engine.disc) == busy);
    CHECK(engine("uninstall_game", named) == busy);
    CHECK_FALSE(engine.is_prepared());

    write_text(engine.folder / "runner.end", "");
    const auto outcome = engine.outcome();
    CHECK(outcome.status == PreparationStatus::Kind::complete);
    CHECK(outcome.message == "Original data prepared by OpenGOAL. Your ISO was processed locally.");
    CHECK(engine.is_prepared());
    // The first root is the script's working folder; the lines after it are its arguments in
    // order: extractor, --game, jak1, image.
    const std::string root = engine.root, log = root + "\n" + root + "/Extractor.exe\n--game\njak1\n" +
                                                engine.disc.string() + "\ndone\n";
    CHECK(engine.log() == log);
    CHECK(show_setup_log(engine.store, "/setup-logs/" + game).body == log);
    CHECK(engine("cancel_preparation", named) == "! Preparation has already ended.");
}

TEST_CASE("a preparation that is stopped or goes wrong leaves the game as it was") {
    // With exec the shell turns into the sleep, so stopping that one process leaves no child
    // behind. Once runner.fails exists the script exits with 3 instead, which covers an extractor
    // that fails by itself.
    Engine engine("echo begun; [ -e \"$0.fails\" ] && exit 3; exec sleep 60");
    CHECK(engine.prepare(engine.disc) == "started");
    CHECK(engine("cancel_preparation", R"({"gameId":")" + game + "\"}") == "null");
    CHECK(engine.outcome().status == PreparationStatus::Kind::failed);

    CHECK(engine.prepare(engine.disc) == "started");          // and as any other long work
    CHECK(engine("game_work").contains(R"("kind":"preparation","state":"running")"));
    CHECK(engine("end_operation", R"({"name":")" + game + "\"}") == "null");
    CHECK(engine.outcome().status == PreparationStatus::Kind::failed);
    // One stop is told in two ways: the preparation counts as failed, while the list of work calls
    // it cancelled.
    CHECK(engine("game_work").contains(R"("kind":"preparation","state":"cancelled")"));

    write_text(engine.folder / "runner.fails", "");
    CHECK(engine.prepare(engine.disc) == "started");
    CHECK(engine.outcome().status == PreparationStatus::Kind::failed);
    // Earlier runs used the same log, yet it holds a single "begun", so a new run starts the log
    // afresh.
    CHECK(engine.log() == "begun\n");
    CHECK_FALSE(engine.is_prepared());

    std::filesystem::remove(engine.folder / "runner.fails");
    CHECK(engine.prepare(engine.disc) == "started");
    // Copied before the sessions end, so that the process can still be looked up afterwards.
    const auto extractor = engine.store.lock().value()->launch->extractors.at(game);
    end_sessions(**engine.store.lock());                      // the launcher ends
    REQUIRE(soon([&] { return !platform::Process::find(extractor); }));
    CHECK(engine.outcome().status == PreparationStatus::Kind::failed);

    CHECK(engine.prepare(engine.disc) == "started");
    take_up_running_games(**engine.store.lock());             // as the next one does, when this one was killed
    CHECK(engine.outcome().status == PreparationStatus::Kind::failed);
}

TEST_CASE("a talkative extractor never waits, and what it leaves running does not keep it") {
    // The background sleep inherits the script's output and holds it open for 60 seconds after the
    // script has ended. Waiting for the output to close would break the 30 second limit below;
    // waiting for the extractor's own process does not.
    Engine engine(R"(head -c 3000000 /dev/zero; sleep 60 & echo $! > "$0.left")");
    CHECK(engine.prepare(engine.disc) == "started");
    const auto start = std::chrono::steady_clock::now();
    CHECK(engine.outcome().status == PreparationStatus::Kind::complete);
    CHECK(std::chrono::steady_clock::now() - start < 30s);
    // The log stops at 2 MiB (2 × 1,048,576 bytes). The remaining 902,848 of the 3,000,000 bytes
    // are still taken from the extractor, so it can run to its end.
    CHECK(engine.log().size() == 2'097'152);
    ::kill(std::stoi(text_in(engine.folder / "runner.left")), SIGKILL);
}

TEST_CASE("only a local disc image and the engine's own extractor are used") {
    Engine engine("exit 0");
    const std::string no_image = "Choose a local PS2 .iso file smaller than 16 GB.";
    CHECK(engine.prepare(engine.folder / "none.iso") == "The selected ISO is unavailable.");
    write_file(engine.folder / "discs/Jak.img", "disc");
    CHECK(engine.prepare(engine.folder / "discs/Jak.img") == no_image);
    std::filesystem::create_directory(engine.folder / "folder.iso");
    CHECK(engine.prepare(engine.folder / "folder.iso") == no_image);
    // The limit is 16 × 1024³ = 17,179,869,184 bytes: one byte more is refused, the exact size is
    // accepted. Resizing sets the length without writing that much data.
    std::filesystem::resize_file(engine.disc, 17'179'869'185);
    CHECK(engine.prepare(engine.disc) == no_image);
    std::filesystem::resize_file(engine.disc, 17'179'869'184);
    CHECK(engine.prepare(engine.disc) == "started");
    // Waits for the end, as the next request would otherwise be refused as busy.
    engine.outcome();

    std::filesystem::remove(engine.root / ".quellspire-setup.log");
    // A log opened through this link would overwrite the player's image; the unchanged size below
    // shows that it was not.
    std::filesystem::create_symlink(engine.disc, engine.root / ".quellspire-setup.log");
    CHECK(engine.prepare(engine.disc) == "Could not create a local preparation log.");
    CHECK(std::filesystem::file_size(engine.disc) == 17'179'869'184);
    // The link is still in place, yet the answer is about the extractor: its digest is checked
    // before the log is created.
    write_program(engine.root / "Extractor.exe", "another");
    CHECK(engine.prepare(engine.disc) ==
          "The extractor changed. Repair the engine before preparing original data.");
    const auto put = [&](auto installation) {
        CHECK(put_game(*engine.store.lock().value()->library, game, std::move(installation), engine.root / "gk.exe"));
    };
    put(std::optional(engine.installed("bin/extractor.exe")));
    CHECK(engine.prepare(engine.disc) == "The installed extractor is not in the verified manifest.");
    put(std::optional<library::ManagedInstallation>());
    CHECK(engine.prepare(engine.disc) == "Use a managed OpenGOAL installation.");

    // A game may be refused by check_preparable or, having passed it, by start_preparation. Both
    // must end in an error here, since error() is read without a further check.
    const auto refusal = [&](std::string_view other) {
        const auto checked = check_preparable(**engine.store.lock(), other);
        return checked ? start_preparation(engine.store, *engine.desktop.shell, engine.background, std::string(other),
                                                    engine.disc).error().text
                       : checked.error().text;
    };
    CHECK(refusal("openttd") == "This project selects its original files through its own setup interface.");
    CHECK(refusal("retroarch") ==
          "This project handles original-data selection in its own interface. See its setup instructions.");
    CHECK(refusal("jak-ii-opengoal") == "Install the OpenGOAL engine first.");
}
