/*
 * Tests downloads from the queue to the library: fetching, checking, unpacking, activating,
 * retrying and resuming, with a local service in place of the release hosts. Most tests queue a
 * job while a worker runs in the background, then poll the store until the job reaches the state
 * they ask for. Trouble is made by scripted replies, by a hook into the steps of file work, or by
 * clocks set ahead. The hook stays until it is replaced, so a test that sets it must clear it
 * before going on.
 */
#include "base/clock.h"
#include "base/digest.h"
#include "catalogue/games.h"
#include "catalogue/release_feed.h"
#include "catalogue/releases.h"
#include "downloads/fetch.h"
#include "downloads/queue.h"
#include "json/read.h"
#include "library/document.h"
#include "platform/processes.h"
#include "preferences/document.h"
#include "support/downloading.h"
#include "support/player.h"
#include "support/profile.h"
#include "support/program.h"
#include "support/project.h"
#include "support/soon.h"
#include "support/zip.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace downloads;

namespace {

// Found beside the test program itself, so the working directory does not matter.
const auto sample_releases = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "sample/releases";
constexpr std::string_view package = "tolvu-samples/paper-boats/v1.0.0/paper-boats-1.0.0-windows.zip";
// The same package as a request: the method and the full address. Replies are scripted and
// requests looked up under this text.
constexpr auto address =
    "GET https://github.com/tolvu-samples/paper-boats/releases/download/v1.0.0/paper-boats-1.0.0-windows.zip";
using support::Reply;
using enum Reply::Fault;

// A player who is online, with a service in place of the hosts of releases.
struct Installer : Profile {
    support::LocalService& service;
    const std::string game;
    net::Client client{service.endpoints()};
    // Declared last and so destroyed first, before the client and the store that it works with. It
    // is optional so that a test can stop the downloads and start them again.
    std::optional<Downloading> downloading;

    explicit Installer(support::LocalService& service, std::string_view game = "paper-boats")
        : service(service), game(game) {
        // The player is online before the downloads start.
        set_offline(false);
        downloading.emplace(store, client);
    }
    // The tests use the result within one statement, so the lock is given up at its end and the
    // worker can go on. Keeping it while waiting for a job would hold the worker up.
    Store::Locked core() { return store.lock().value(); }
    bool is_clean() const {                                   // nothing half done lies about
        // A folder that is missing and one that is empty both count. The folder of downloaded
        // parts is not looked at.
        const auto folder = this->folder / "games" / game;
        return !std::filesystem::exists(folder) || std::filesystem::is_empty(folder);
    }

    // Queues the game and waits until its job rests. The job then.
    Job install() {
        const auto asset = core()->releases->find(game)->assets.at(0).id;
        const std::string id = (*this)("queue_install", fmt::format(R"({{"gameId":"{}","assetId":{}}})", game, asset));
        REQUIRE(id.starts_with("\"download-"));
        // The answer is a JSON string, so "download-1" comes with its quotes, which are cut off
        // here.
        return rest(id.substr(1, id.size() - 2));
    }
    Job rest(std::string_view id) {
        // A job also rests when it is scheduled for a retry, so this can return before the final
        // result.
        return wait(id, [](Status now) { return !is_running(now) && now != Status::queued; });
    }
    Job end(std::string_view id) {                            // after the retries too
        return wait(id, [](Status now) { return !is_active(now); });
    }
    // A plain function pointer, so the conditions passed in cannot capture anything.
    Job wait(std::string_view id, bool (*is_reached)(Status)) {
        // 6000 rounds of 5 ms: about 30 seconds before the wait is given up.
        for (int i = 0; i < 6000; ++i) {
            // The job is copied out within the read, so the status tested and the job returned are
            // of the same moment.
            const auto job = store.read([&](const Core& core) { return *core.downloads->find(id); });
            if (is_reached(job->status)) return *job;
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
        throw std::runtime_error("the download does not come to an end");
    }
};

// The sample's project.
struct Sample {
    // Declared before the service, which is given its path.
    TemporaryFolder kept;
    support::LocalService service{{.folder = kept.path, .releases = sample_releases}};
};

}

TEST_CASE("a game is installed from its project's release") {
    if (!catalogue::find_game("paper-boats")) return;         // a build for players
    Sample sample;
    Installer player(sample.service);
    const Job job = player.install();
    CHECK(job.error == "");
    REQUIRE(job.status == Status::complete);
    CHECK(job.downloaded == job.total);
    player.downloading.reset();                               // which cleans up first
    const auto entry = player.core()->library->share("paper-boats");
    REQUIRE(entry);
    CHECK(entry->title == "Paper Boats");
    // A copy, which still describes the old version after the repair below.
    const library::InstalledVersion version = entry->now.managed->current;
    CHECK(version.version == "v1.0.0");
    CHECK(version.root.parent_path() == player.folder / "games/paper-boats");
    CHECK(entry->now.executable == version.root / "PaperBoats.exe");
    CHECK(version.files.size() == 3);
    // The digest kept for the executable is that of exactly one file of the package.
    CHECK(std::ranges::count(version.files, entry->now.sha256, &files::OwnedFile::sha256) == 1);
    // One entry, the version's own folder, so no staging folder is left beside it.
    CHECK(std::distance(std::filesystem::directory_iterator(player.folder / "games/paper-boats"), {}) == 1);
    CHECK(std::filesystem::is_empty(player.folder / "downloads"));

    write_text(entry->now.executable, "damaged");
    // This file is not in the package, as a saved game would not be.
    write_text(version.root / "save", "deep");
    // The downloads were stopped above, so without this nobody would take up the repair.
    player.downloading.emplace(player.store, player.client);
    const std::string id = player("repair_game", R"({"gameId":"paper-boats"})");
    REQUIRE(player.rest(id.substr(1, id.size() - 2)).status == Status::complete);
    const auto repaired = player.core()->library->share("paper-boats");
    // A repair does not mend the folder in place. It installs into a new one and brings along the
    // files that the package does not know.
    CHECK(repaired->now.managed->current.root != version.root);
    CHECK(files::sha256_file(repaired->now.executable) == repaired->now.sha256);
    CHECK(text_in(repaired->now.managed->current.root / "save") == "deep");
}

TEST_CASE("a game that outlived its launcher is left alone until it ends") {
    if (!catalogue::find_game("paper-boats")) return;
    Sample sample;
    Installer player(sample.service);
    REQUIRE(player.install().status == Status::complete);
    const Path root = player.core()->library->find("paper-boats")->now.managed->current.root;
    // A process that works in the game's folder stands for the game. The launcher did not start it
    // and has to find it.
    auto game = platform::Process::start({"sleep", {"60"}, root}).value();
    for (const char* change : {"repair_game", "uninstall_game", "rollback_game"})
        CHECK(player(change, R"({"gameId":"paper-boats"})") == "! Close the tracked game before changing its files.");

    const auto release = *player.core()->releases->find("paper-boats");
    // Queued directly, since the commands refuse while the game runs. The job itself must then
    // wait.
    const auto id = enqueue_download(*player.core()->downloads, {.release = release, .asset_id = 1}).value();
    // Time enough for the worker to take the job up if it were going to.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    CHECK(player.core()->downloads->find(id)->status == Status::queued);
    // Written while the job waits. It is found in the new version below, so the files must be
    // copied after the game has ended.
    write_text(root / "save", "deep");
    game.stop();
    CHECK(player.rest(id).status == Status::complete);
    CHECK(text_in(player.core()->library->find("paper-boats")->now.managed->current.root / "save") == "deep");
}

TEST_CASE("an update never goes live under a game that somebody plays, and brings what he saved") {
    if (!catalogue::find_game("paper-boats")) return;
    Sample sample;
    Installer player(sample.service);
    REQUIRE(player.install().status == Status::complete);
    const Path root = player.core()->library->find("paper-boats")->now.managed->current.root;
    write_text(root / "1.sav", "older");
    const auto release = *player.core()->releases->find("paper-boats");
    platform::Process game;
    const auto play = [&] { game = platform::Process::start({"sleep", {"60"}, root}).value(); };
    // One file is changed and one is added, so the update must notice both.
    const auto save = [&] { write_text(root / "1.sav", "newer"), write_text(root / "2.sav", "new"); };
    bool waits = true;
    // These defaults are the first subcase: the game starts as its executable is being unpacked.
    // The others change the moment, and the last also what happens.
    std::function<void()> act = play;
    files::Step step = files::Step::create;
    std::string file = "PaperBoats.exe";
    SUBCASE("started while the package is unpacked") {}
    SUBCASE("started while his files are copied") { step = files::Step::write, file = "1.sav"; }
    SUBCASE("started when all is copied") { step = files::Step::flush, file = "payload"; }
    SUBCASE("played and ended meanwhile") { waits = false, act = save, step = files::Step::write, file = "1.sav"; }
    {
        // Atomic because the hook runs where the files are handled, in the worker and not in this
        // thread.
        std::atomic<bool> is_done = false;
        files::interfere([&](files::Step now, const Path& path) {
            // A folder named payload may be flushed before the player's files are in it. For that
            // subcase 1.sav must be there already.
            const bool is_copied = step != files::Step::flush || std::filesystem::exists(path / "1.sav");
            // The exchange comes last, so the one chance is used up only when all else fits. The
            // action then runs once, however often the step is repeated.
            if (now == step && path.filename() == file && is_copied && !is_done.exchange(true)) act();
            // An empty failure lets the step go ahead.
            return files::Failure();
        });
        const auto id = enqueue_download(*player.core()->downloads, {.release = release, .asset_id = 1}).value();
        if (waits) {
            // The wait also stops when the job is over. An update that went live under the game is
            // then reported by the next check, not by a timeout.
            const Job job = player.wait(id, [](Status now) { return now == Status::scheduled || !is_active(now); });
            CHECK(job.status == Status::scheduled);
            CHECK(job.error == "Waiting for play or setup to finish.");
            // Saved after the update first had its turn at the files, so copies made until then
            // are out of date and must be brought up to date before it goes live.
            save();
            game.stop();
        }
        const Job job = player.end(id);
        // The hook refers to variables of this block and must be gone before they are.
        files::interfere({});
        CHECK(job.error == "");
        REQUIRE(job.status == Status::complete);
    }
    const Path next = player.core()->library->find("paper-boats")->now.managed->current.root;
    CHECK(next != root);
    CHECK(text_in(next / "1.sav") == "newer");
    CHECK(text_in(next / "2.sav") == "new");
    // Waiting for the player did not cost another download of the package.
    CHECK(player.service.asked(address).size() == 2);          // once for each install
}

TEST_CASE("what a server sends is refused unless it is the reviewed package, and leaves nothing behind") {
    if (!catalogue::find_game("paper-boats")) return;
    Sample sample;
    Installer player(sample.service);
    const std::string content = text_in(sample_releases / package);
    std::string changed = content;
    // One bit differs and the length stays the same, so only the digest can tell.
    changed.back() ^= 1;
    struct Case { Reply reply; std::string error; };
    // A partial reply is refused because no range was asked for, and a redirect because of where
    // it leads. The package with one byte more is stopped by its size, before the digest matters.
    for (auto& [reply, error] : {
             Case{{404, "gone"}, "Download server returned HTTP 404."},
             Case{{206, content, {{"Content-Range", "bytes 0-9/10"}}}, "Download server returned HTTP 206."},
             Case{{200, content + "x"}, "Download exceeds its declared size."},
             Case{{200, changed}, "SHA-256 mismatch. Package rejected; retry for a fresh download."},
             Case{{302, "", {{"Location", "https://elsewhere.example/a.zip"}}},
                  "The download was redirected to an unapproved address."},
         }) {
        CAPTURE(error);
        player.service.script(address, reply);
        const Job job = player.install();
        CHECK(job.status == Status::failed);
        CHECK(job.error == error);
        CHECK(player.is_clean());
        // The failed job is taken away before the next round queues the same game.
        REQUIRE(control_job(*player.core()->downloads, job.id, Action::cancel, false));
    }
    CHECK_FALSE(player.core()->library->find("paper-boats"));
}

TEST_CASE("a download that breaks off goes on where it was") {
    if (!catalogue::find_game("paper-boats")) return;
    Sample sample;
    Installer player(sample.service);
    const std::string content = text_in(sample_releases / package);
    player.service.script(address, [&](const support::Asked&) {
        // Removed from within the first request, so the retry already gets the true package.
        player.service.unscript(address);                     // it is tried again by itself
        return Reply{200, content, {}, cut_off};
    });
    const Job job = player.install();
    CHECK(job.status == Status::scheduled);
    CHECK(job.error == "Waiting to retry the connection. Downloaded data is kept.");
    CHECK(job.retry.attempts == 1);

    // The first retry is due after 2 seconds. Three seconds ahead it is due at once, and the test
    // need not wait.
    const ClocksAhead later{std::chrono::seconds(3)};
    CHECK(player.end(job.id).status == Status::complete);
    REQUIRE(player.service.asked(address).size() == 2);
    // The second request asks for a range, so the bytes already received are kept and not sent
    // again.
    CHECK(player.service.asked(address).back().header("range").starts_with("bytes="));
}

TEST_CASE("a download whose first part was damaged on this computer begins anew") {
    if (!catalogue::find_game("paper-boats")) return;
    Sample sample;
    Installer player(sample.service);
    player.service.script(address, Reply{200, text_in(sample_releases / package), {}, cut_off});
    const Job job = player.install();
    const auto part = job_cache_paths(player.folder.path, job).at(0);
    // The length stays the same, so the size of the part does not give the damage away.
    write_text(part, std::string(text_in(part).size(), '\0'));                   // as a power cut leaves it
    // This must come before the clock is set ahead, or the retry would be cut off as well.
    player.service.unscript(address);
    const ClocksAhead later{std::chrono::seconds(3)};
    CHECK(player.end(job.id).status == Status::complete);
    // No range is asked for: the damaged part was dropped and the package fetched from its first
    // byte.
    CHECK(player.service.asked(address).back().header("range").empty());
}

TEST_CASE("a server that lies about what it resumes is not believed") {
    if (!catalogue::find_game("paper-boats")) return;
    Sample sample;
    Installer player(sample.service);
    const std::string content = text_in(sample_releases / package);
    // The first range gives the package's true size as its total but a start of its own choosing,
    // the second a total of 100. Both get the same refusal.
    for (auto& [range, error] :
         {std::pair{fmt::format("bytes 9-99/{}", content.size()), "Invalid download resume range."},
          std::pair{std::string("bytes 10-99/100"), "Invalid download resume range."}}) {
        player.service.script(address, [&](const support::Asked& asked) {
            // The first request has to break off, since without a kept part there is nothing to
            // resume.
            if (asked.header("range").empty()) return Reply{200, content, {}, cut_off};
            return Reply{206, content.substr(10), {{"Content-Range", range}}};
        });
        const Job job = player.install();
        const ClocksAhead later{std::chrono::seconds(3)};
        CHECK(player.end(job.id).error == error);
        REQUIRE(control_job(*player.core()->downloads, job.id, Action::cancel, false));
    }
}

TEST_CASE("packages that would do harm are refused, and leave nothing behind") {
    Project project;
    Installer player(project.service, Project::game);
    const std::string program = windows_program();
    struct Case { std::vector<ZipMember> members; std::string error; };
    // Where a second member is the trouble, a proper ares.exe stands beside it, so that the
    // package is refused for that member alone. "data/A" and "Data/a" are two names in a zip but
    // one on Windows. The last package has the right name but a script inside, so the content is
    // looked at too.
    const Case cases[] = {
        {{{"ares.exe", program}, {"../../escaped", "x"}},
         "Archive contains an unsafe Windows path. (../../escaped)"},
        {{{"ares.exe", program}, {"data/A", "x"}, {"Data/a", "x"}}, "The package contains colliding Windows paths."},
        {{{"ares.exe", program}, {"bomb", std::string(3'000'000, 'x'), true}},
         "The expanded package exceeds its size or compression limits."},
        {{{"ares.exe", program}, {"link", "/etc", false, 0, {}, {}, {}, {}, {}, 0xA1FFu << 16}},
         "Symbolic links are not allowed in managed packages."},
        {{{"ares.exe", program}, {"x/ares.exe", program}}, "Expected exactly one ares.exe in the package."},
        {{{"ares.exe", "#!/bin/sh"}}, "This is not a Windows executable."},
    };
    catalogue::ReleaseCache& releases = *player.core()->releases;
    // Each package is published as a version of its own, v1 to v6.
    for (int version = 1; auto& [members, error] : cases) {
        CAPTURE(error);
        project.publish(fmt::format("v{}", version++), make_zip(members));
        auto release = catalogue::fetch_latest_release(player.client, Project::game);
        // The installation takes its asset from the recorded releases, so the new one must be
        // recorded first.
        REQUIRE(releases.record(*release));
        const Job job = player.install();
        CHECK(job.status == Status::failed);
        CHECK(job.error == error);
        CHECK(player.is_clean());
        REQUIRE(control_job(*player.core()->downloads, job.id, Action::cancel, false));
    }
    // Seen from a version's folder below games and the game's name, "../../escaped" would land
    // here.
    CHECK_FALSE(std::filesystem::exists(player.folder / "games/escaped"));
}

TEST_CASE("a full disk is told, and the game can be installed once there is room") {
    if (!catalogue::find_game("paper-boats")) return;
    Sample sample;
    Installer player(sample.service);
    struct Case { std::string_view folder; files::Step step; std::string error; };
    // The rows follow an installation on its way: writing the download, unpacking it, making the
    // staging folder, renaming it, flushing the game's folder and at last replacing the library
    // file. Each fails with the message of its own stage.
    for (auto& [folder, step, error] : {
             Case{"/downloads/", files::Step::write, "Could not write the download. Check free disk space."},
             Case{"/payload/", files::Step::write, "Could not extract a package file."},
             Case{"/payload", files::Step::make_folder, "Could not create the staging directory."},
             Case{"/payload", files::Step::rename, "Could not activate the staged installation."},
             Case{"/games/paper-boats", files::Step::flush_folder, "Could not activate the staged installation."},
             Case{"/library-v1.json", files::Step::rename, "Could not replace the local data file."},
         }) {
        CAPTURE(error);
        files::interfere([=](files::Step now, const files::Path& path) {
            // The text may stand anywhere in the path. "/payload/" with its last slash means files
            // within the folder, while "/payload" also fits the folder itself.
            const bool is_meant = now == step && path.native().find(folder) != std::string::npos;
            return is_meant ? std::make_error_code(std::errc::no_space_on_device) : files::Failure();
        });
        const Job job = player.install();
        CHECK(job.error == error);
        files::interfere({});
        // This holds for the last row too, where the game was already in place when the library
        // could not be written: its folder is removed again.
        CHECK(player.is_clean());
        CHECK_FALSE(player.core()->library->find("paper-boats"));
        REQUIRE(control_job(*player.core()->downloads, job.id, Action::cancel, false));
    }
    // The same installer goes on without a restart once the hook is cleared.
    CHECK(player.install().status == Status::complete);
}

TEST_CASE("an exception is the failure of one download, and the next one runs") {
    if (!catalogue::find_game("paper-boats")) return;
    Sample sample;
    Installer player(sample.service);
    files::interfere([](files::Step step, const files::Path& path) {
        // Thrown in the middle of unpacking, on the worker's side. It must be caught there for
        // each job, or it would end the whole test program.
        if (step == files::Step::create && path.filename() == "PaperBoats.exe") throw std::bad_alloc();
        return files::Failure();
    });
    const Job job = player.install();
    files::interfere({});
    CHECK(job.status == Status::failed);
    CHECK(job.error == "Download interrupted. Retry to resume.");
    CHECK(player.is_clean());
    REQUIRE(control_job(*player.core()->downloads, job.id, Action::cancel, false));
    CHECK(player.install().status == Status::complete);
}

TEST_CASE("transfers are tried again after 2, 5 and 15 seconds, or when the server says so") {
    const std::uint64_t begin = now_unix_ms();
    auto waits = [&](const Job& job, std::uint64_t ms) {
        // The time of the failure lies between begin and now, so the retry must lie between the
        // two with the wait added. No exact time is needed.
        return job.retry.next_at >= begin + ms && job.retry.next_at <= now_unix_ms() + ms;
    };
    Job job{.status = Status::downloading};
    // The job is the same throughout, and its count of attempts picks the wait: 2, 5, then 15
    // seconds. The fourth failure is final. Zero seconds means that the server asked for nothing.
    for (std::uint64_t wait : {2'000, 5'000, 15'000}) {
        record_transfer_failure(job, "No answer.", net::Seconds());
        CHECK(job.status == Status::scheduled);
        CHECK(waits(job, wait));
    }
    record_transfer_failure(job, "No answer.", net::Seconds());
    CHECK(job.status == Status::failed);
    CHECK(job.error == "No answer.");

    job = {.status = Status::downloading};
    // An hour asked for by the server takes the place of the 2 seconds that a first failure would
    // get.
    record_transfer_failure(job, "Busy.", net::Seconds(3600));
    CHECK(job.status == Status::scheduled);
    CHECK(waits(job, 3'600'000));
    // Half a second over the hour is too long. It is only the second failure, so the job fails for
    // the length of the wait and not for the number of attempts.
    record_transfer_failure(job, "Busy.", net::Seconds(3600.5));
    CHECK(job.status == Status::failed);
}

TEST_CASE("a download that the player interrupts by quitting waits for him and comes to its end") {
    if (!catalogue::find_game("paper-boats")) return;
    Player player;
    // The settings are saved as a whole, so they are read from a snapshot, changed in one place
    // and sent back.
    auto settings = json::read<json::Value>(player("snapshot", R"({"includeReleases":false})"));
    auto& preferences = std::get<json::Object>(std::get<json::Object>(*settings)["preferences"]);
    std::get<json::Object>(preferences["settings"])["offline"] = false;
    CHECK(player("save_settings", R"({"value":)" + json::compact(preferences["settings"]) + "}") == "null");

    // Takes a new snapshot on each call and reads its first download, so one must have been queued
    // before.
    auto job = [&] {
        auto snapshot = json::read<json::Object>(player("snapshot", R"({"includeReleases":false})"));
        return json::read<std::vector<Job>>(json::compact(snapshot->at("downloads")))->at(0);
    };
    // The reply stops partway but does not end, so the job is still under way when the launcher
    // quits.
    player.service.script(address, {200, text_in(sample_releases / package), {}, stalls});
    const std::string id = player("queue_install", R"({"gameId":"paper-boats","assetId":1})");
    // Some bytes must have arrived, or there would be nothing to resume later.
    REQUIRE(soon([&] { return job().downloaded != 0; }));
    CHECK(job().status == Status::downloading);
    CHECK(player.launcher->finish() == 0);

    player.service.unscript(address);
    player.start();
    // After the restart the download does not go on by itself.
    CHECK(job().status == Status::paused);
    // The id goes in without quotes around it because it still has those of the answer.
    CHECK(player("control_download", R"({"id":)" + id + R"(,"action":"resume"})") == "null");
    REQUIRE(soon([&] { return !is_active(job().status); }));
    CHECK(job().status == Status::complete);
    // The part received before quitting was kept over the restart.
    CHECK(player.service.asked(address).back().header("range").starts_with("bytes="));
}

TEST_CASE("the graphics of an installed OpenTTD are not fetched again") {
    Sample sample;
    Installer player(sample.service, "openttd");
    const auto root = player.folder / "games/openttd/release-1";
    std::filesystem::create_directories(root / "bin/baseset");
    write_text(root / "bin/baseset/opengfx.tar", "graphics");
    // The 8 bytes are the length of "graphics", and the digest is that of the same word. The
    // address leads nowhere, so the part can be had only from the installed game.
    const catalogue::Dependency graphics{.asset_id = 7,
                                         .bytes = 8,
                                         .url = "https://nowhere.example/",
                                         .sha256 = sha256_hex("graphics"),
                                         .module = "baseset/opengfx.tar"};
    library::Entry entry{.game_id = "openttd",
                         .now = {.sha256 = std::string(64, 'a'), .managed = library::ManagedInstallation()}};
    // The file is listed with its folder bin, where the executable is too. The module's path above
    // has no bin, so comparing the whole paths would not find it.
    entry.now.managed->current = {.root = root, .executable = root / "bin/openttd.exe",
                              .files = {{"bin/baseset/opengfx.tar", graphics.sha256, graphics.bytes}}};
    REQUIRE(library::put_library_entry(*player.core()->library, entry));
    const Job job{.id = "download-1",
                  .game_id = "openttd",
                  .asset = {.id = 1, .dependency = graphics},
                  .status = Status::downloading};
    // The job is put in as one that is already downloading, and the test itself calls fetch_part
    // for it.
    player.core()->downloads->stored.touch([&](Document& now) { now.jobs = {job}; });

    JobRun run{player.store, player.client, job, {}};
    // Part 0 is the package, part 1 the graphics it depends on.
    const DownloadPart part = job_download_parts(job).at(1);
    auto fetched = fetch_part(run, part);
    REQUIRE(fetched);
    CHECK(text_in(fetched->path) == "graphics");
    // All 8 bytes count as reused, none as downloaded.
    CHECK(run.reused == 8);
    // Without this the second call could find the copy that the first one made.
    std::filesystem::remove(fetched->path);
    // The length is the same and only the digest differs, so the installed file no longer counts.
    write_text(root / "bin/baseset/opengfx.tar", "GRAPHICS");
    // The part is now asked for over the network, and the failed connection shows that the changed
    // file was not used.
    CHECK(fetch_part(run, part).error().text == "The download connection failed. Retry to resume.");
}
