/*
 * Asks whether a game's files are free to change while activities are added one after another; an
 * empty text means that they are. From the paused download on nothing is taken away again, so each
 * new sentence proves that the newer activity outranks the earlier ones: preparation comes before
 * a storage operation, that before a running game, and that before a download.
 */
#include "downloads/queue.h"
#include "launch/state.h"
#include "storage/busy.h"
#include "storage/state.h"
#include "support/installation.h"
#include "support/profile.h"
#include "support/soon.h"
#include <doctest/doctest.h>

TEST_CASE("whoever has a game's files is named, and the lasting activities come first") {
    Profile profile;
    auto core = *profile.store.lock();
    const auto answer = [&](std::string_view game) {
        auto free = storage::ensure_game_not_busy(*core, game);
        return free ? "" : free.error().text;
    };
    CHECK(answer("openttd") == "");
    {   // started by hand, in another version than the one that is played
        const auto stable = install(profile.folder / "games/openttd/release-1", "1"),
                   testing = install(profile.folder / "games/openttd/testing-1", "2");
        REQUIRE(put_game(*core->library, "openttd", {{stable, {}}}));
        library::Entry entry = *core->library->find("openttd");
        entry.testing = {testing};
        REQUIRE(library::put_library_entry(*core->library, std::move(entry)));
        // The test adds nothing to launch->games for this process, so its folder, that of the
        // testing version, is what ties it to the game.
        auto program = platform::Process::start({.program = "sleep", .arguments = {"60"}, .folder = testing.root});
        CHECK(answer("openttd") == "Close the tracked game before changing its files.");
        CHECK(program->stop());
        // The next check expects free files, so the process has to be gone by then, not merely
        // told to stop.
        REQUIRE(soon([&] { return program->has_ended(); }));
    }
    CHECK(answer("openttd") == "");
    const auto download = [&](downloads::Status status) {
        // The whole list is replaced, so there is one job at a time.
        REQUIRE(core->downloads->stored.change(
            [&](auto& next) { next.jobs = {{.id = "download-1", .game_id = "openttd", .status = status}}; }));
    };
    for (auto finished : {downloads::Status::failed, downloads::Status::cancelled, downloads::Status::complete}) {
        download(finished);
        CHECK(answer("openttd") == "");
    }
    download(downloads::Status::paused);
    CHECK(answer("openttd") == "Finish or cancel this game's download first.");
    // operator[] adds an empty entry, and its presence alone marks the game as running.
    core->launch->games["openttd"];
    CHECK(answer("openttd") == "Close the tracked game before changing its files.");
    core->storage->operations["openttd"];
    CHECK(answer("openttd") == "Wait for the library storage operation to finish.");
    core->storage->works[{"openttd", storage::WorkKind::preparation}] = std::make_shared<storage::WorkProgress>();
    CHECK(answer("openttd") == "Wait for original-data preparation to finish, or cancel it first.");
    // Ids are compared whole, so neither a longer id nor a mere beginning of openttd is held up.
    CHECK(answer("openttd-2") == "");
    CHECK(answer("open") == "");
}
