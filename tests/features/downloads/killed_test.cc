/*
 * Cuts an install off at step 1, then 2, and so on until an attempt comes through, and after each
 * one opens the data folder as the next start would. The folder "before" holds the state that an
 * attempt begins with and is copied over "data" each time, so attempts do not build on each other.
 * install() runs a download until it rests, and playable_version() finishes the leftovers and
 * checks what is installed. One case goes from nothing to v1 and on to v2, the other installs
 * again after an uninstall and follows a save.
 */
#include "catalogue/release_feed.h"
#include "catalogue/releases.h"
#include "downloads/install_request.h"
#include "downloads/queue.h"
#include "library/document.h"
#include "preferences/document.h"
#include "storage/unfinished.h"
#include "support/downloading.h"
#include "support/killed.h"
#include "support/profile.h"
#include "support/program.h"
#include "support/project.h"
#include "support/soon.h"
#include "support/zip.h"
#include <doctest/doctest.h>
#include <set>

using namespace downloads;

namespace {

const std::string game{Project::game};

// The program and the shaders carry the version, so files of two versions that got mixed have the
// wrong digest. settings.ini is the same in both.
std::string package(std::string_view version) {
    return make_zip({{"ares.exe", windows_program(version)},
                     {"settings.ini", "plain"},
                     {"data/shaders", std::string(version), true}});
}

// What the player asks for after the start: the game, or his download that was stopped.
Result<> begin(Core& core) {
    // A paused job is resumed under its own id, and only without one is the game queued anew. This
    // lets install() serve both a first try and the one after a kill.
    const auto stopped = std::ranges::find(core.downloads->jobs(), Status::paused, &Job::status);
    if (stopped != core.downloads->jobs().end())
        return control_job(*core.downloads, std::string(stopped->id), Action::resume, false);
    TRY(queue_game_install(core, game, core.releases->find(game)->assets.at(0).id));
    return {};
}

// What he is told once the download rests: nothing when the game is installed.
std::string install(const Path& data_folder, const Project& project) {
    // The order matters: Downloading below is destroyed first, while the store and the client it
    // was given still exist.
    Store store{Rank::core, "Library busy.", app::load(data_folder).value()};
    net::Client client(project.service.endpoints());
    // The lock lasts only until begin() has returned, so it is free again before the downloading
    // starts.
    if (auto begun = begin(**store.lock()); !begun) return begun.error().text;
    const Downloading now(store, client);
    Job job;
    // The newest job is copied out at each look, so its error can be read after the store is let
    // go. Resting means any status that is not active, failures included, hence the returned text.
    REQUIRE(soon([&] {
        job = *store.read([](const Core& core) { return core.downloads->jobs().back(); });
        return !is_active(job.status);
    }, std::chrono::minutes(4)));
    return job.error;
}

// The installed version after the next start, all of which must be there and unchanged; beside it only earlier ones.
std::optional<library::InstalledVersion> playable_version(const Path& data_folder) {
    Store store{Rank::core, "Library busy.", app::load(data_folder).value()};
    // Has to come before the counting below, which allows no folder of an unfinished install.
    storage::finish_leftovers(store);
    const auto entry = (*store.lock())->library->share(game);
    std::error_code none;
    const Path folder = data_folder / "games" / game;
    // With the error code a missing folder gives an end iterator, thus 0 copies, where the other
    // constructor would throw.
    const auto copies = std::distance(std::filesystem::directory_iterator(folder, none), {});
    // Without an entry nothing may lie there, and with one there is a folder for each recorded
    // version. A half-built copy would make the count too high.
    CHECK(copies == std::ptrdiff_t(entry ? library::recorded_versions(*entry).size() : 0));
    if (!entry) return std::nullopt;
    const auto& version = entry->now.managed->current;
    CHECK(files::sha256_file(entry->now.executable) == entry->now.sha256);
    CHECK(version.files.size() == 3);
    // The player may change settings.ini, and the test does so after v1, so its digest need not
    // match the package's.
    for (auto& file : version.files)
        if (file.path != "settings.ini") CHECK(files::sha256_file(version.root / file.path) == file.sha256);
    return version;
}

}

TEST_CASE("killed at any moment of an install or update, the next start has the old version or the new one") {
    Project project;
    net::Client client(project.service.endpoints());
    TemporaryFolder before, data;                             // as each attempt finds it, and where it happens
    {
        Profile profile;
        Core& core = **profile.store.lock();
        REQUIRE(core.preferences->change([](auto& next) { next.settings.offline = false; }));
        copy_folder(profile.folder.path, before.path);
    }
    // The first round starts without the game, the second from the v1 that the first round left,
    // with the player's changes in it.
    for (const std::string newest : {"v1", "v2"}) {
        project.publish(newest, package(newest));
        // The release is recorded in "before", so each copy already knows the newest version and
        // install() need not look for it.
        catalogue::ReleaseCache releases(before / "releases-v1.json");
        REQUIRE(releases.record(catalogue::fetch_latest_release(client, game).value()));

        std::set<std::string> seen;
        int step = 1;
        // The attempt that is not killed still goes through all checks, then ends the loop. Its
        // finished install stays in "data" for the lines after the loop.
        for (bool killed = true; killed; ++step) {
            INFO(newest << " killed at step " << step);
            copy_folder(before.path, data.path);
            killed = killed_at(step, [&] { install(data.path, project); });
            auto version = playable_version(data.path);
            seen.insert(version ? version->version : "none");
            // Holds whether v1 or v2 is the current one: an update has to carry the save and the
            // changed settings along, and a failed one must not lose them.
            if (newest == "v2") {
                CHECK(text_in(version->root / "saves/1") == "deep");
                CHECK(text_in(version->root / "settings.ini") == "loud");
            }
            if (version && version->version == newest) continue;
            // On steps 10, 20 and so on, if the newest version is not there yet, install() runs
            // again on what the kill left and must succeed.
            if (step % 10 > 0) continue;                      // now and then, it is finished after the start
            CHECK(install(data.path, project) == "");
            CHECK(playable_version(data.path)->version == newest);
        }
        // Both outcomes must have occurred, and no third one. For v2, "none" would mean that the
        // update lost the old version.
        CHECK(seen == std::set<std::string>{newest == "v1" ? "none" : "v1", newest});
        // Guards against a test that tests nothing: if no kill took effect, the first attempt
        // would end the loop with step at 2.
        CHECK(step > 20);

        const Path root = playable_version(data.path)->root;  // the player plays it
        std::filesystem::create_directories(root / "saves");
        write_text(root / "saves/1", "deep");
        write_text(root / "settings.ini", "loud");
        // From here on "before" is the played game, the starting point of the next round.
        copy_folder(data.path, before.path);
    }
}

TEST_CASE("killed at any moment of a new install after an uninstall, the game comes back with its saves") {
    Project project;
    net::Client client(project.service.endpoints());
    TemporaryFolder before, data;                             // as each attempt finds it, and where it happens
    project.publish("v1", package("v1"));
    {
        Store store{Rank::core, "Library busy.", app::load(data.path).value()};
        REQUIRE((*store.lock())->preferences->change([](auto& next) { next.settings.offline = false; }));
        catalogue::ReleaseCache& releases = *(*store.lock())->releases;
        REQUIRE(releases.record(catalogue::fetch_latest_release(client, game).value()));
    }
    REQUIRE(install(data.path, project) == "");
    // Remembered because after the uninstall no entry names this folder, while the save stays in
    // it.
    const Path old = playable_version(data.path)->root;
    write_text(old / "1.sav", "deep");
    {
        Store store{Rank::core, "Library busy.", app::load(data.path).value()};
        commands::States states;
        states.add(store);
        // The answer is JSON, so the text begins with a quotation mark.
        REQUIRE(ask(states, "uninstall_game", R"({"gameId":")" + game + R"("})").starts_with("\"Removed "));
    }
    copy_folder(data.path, before.path);

    int step = 1;
    for (bool killed = true; killed; ++step) {
        INFO("killed at step " << step);
        copy_folder(before.path, data.path);
        killed = killed_at(step, [&] { install(data.path, project); });
        Store store{Rank::core, "Library busy.", app::load(data.path).value()};
        storage::finish_leftovers(store);
        const auto entry = (*store.lock())->library->share(game);
        // Until the new install is recorded, the save must still lie in the old folder. Once there
        // is an entry, it must have come along into the current version's folder. At no step may
        // it be in neither.
        const Path root = entry ? entry->now.managed->current.root : old;
        CHECK(text_in(root / "1.sav") == "deep");
        if (entry || step % 10 > 0) continue;                 // now and then, it is finished after the start
        CHECK(install(data.path, project) == "");
        CHECK(text_in(playable_version(data.path)->root / "1.sav") == "deep");
    }
    CHECK(step > 20);
}
