/*
 * Installs a row of catalogue games from a local service that stands for GitHub, with packages
 * built on the spot. Catalogue writes these packages into a release folder and puts their digests
 * into a copy of the project's documents, and a Player made after it works with both. The test
 * asks for the release of each game, queues the file by the id in that answer, and waits in
 * finished_jobs until the downloads have ended. One download is broken off on purpose, and one
 * game is backed up and started at the end.
 */
#include "base/digest.h"
#include "catalogue/records.h"
#include "json/read.h"
#include "support/player.h"
#include "support/program.h"
#include "support/runner.h"
#include "support/seven_zip.h"
#include "support/zip.h"
#include <algorithm>
#include <chrono>
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <regex>
#include <thread>

using namespace catalogue;

namespace {

// A release as the documents name it, with a package that we made.
struct Published { const char* game; const char* repository; const char* tag; const char* file; const char* program; };
// The last value is the program's path inside the package. It is empty for skyemu, whose file is
// the bare program.
constexpr Published published[] = {
    {"angband", "angband/angband", "4.2.6", "angband-4.2.6-win.zip", "angband-4.2.6/angband.exe"},
    {"bugdom", "jorio/Bugdom", "1.3.4", "Bugdom-1.3.4-windows-x64.zip", "Bugdom-1.3.4/Bugdom.exe"},
    {"cdogs-sdl", "cxong/cdogs-sdl", "2.4.0", "C-Dogs.SDL-2.4.0-win32.zip", "C-Dogs SDL/bin/cdogs-sdl.exe"},
    {"freedoom-1", "freedoom/freedoom", "v0.13.0", "freedoom-0.13.0.zip", "freedoom-0.13.0/freedoom1.wad"},
    {"rbdoom-3-bfg", "RobertBeckebans/RBDOOM-3-BFG", "v1.6.0",
     "RBDOOM-3-BFG-1.6.0.22-full-win64-20250510-git-ba39ba6.7z", "RBDoom3BFG.exe"},
    {"uzdoom", "UZDoom/UZDoom", "4.14.3", "Windows-UZDoom-4.14.3.zip", "uzdoom.exe"},
    {"vkquake", "Novum/vkQuake", "1.35.0", "vkQuake-1.35.0_windows_x64.zip", "vkQuake.exe"},
    {"woof", "fabiangreffrath/woof", "woof_15.3.0", "Woof-15.3.0-win64.zip", "Woof-15.3.0-win64/woof.exe"},
    {"bsnes", "bsnes-emu/bsnes", "v115", "bsnes_v115-windows.zip", "bsnes_v115-windows/bsnes.exe"},
    {"skyemu", "skylersaleh/SkyEmu", "v5", "SkyEmu-v5-Windows.exe", ""},
    {"shadps4", "shadps4-emu/shadPS4", "v.0.16.0", "shadps4-win64-sdl-0.16.0.zip", "shadPS4.exe"},
};
// The engine and the launcher have no game id, since the test never queues them. They are fetched
// along with games from the list above, so they must be published as well.
constexpr Published engine = {"", "fabiangreffrath/crispy-doom", "crispy-doom-7.2", "crispy-doom-7.2.0-win64.zip",
                              "crispy-doom.exe"};
constexpr Published launcher = {"", "shadps4-emu/shadps4-qtlauncher", "v224", "shadPS4QtLauncher-win64-qt-v224.zip",
                                "shadPS4QtLauncher.exe"};

// The ending of the file's name chooses the form: .exe is the program's bytes as they are, .7z and
// otherwise zip hold them under the given path.
std::string package_of(const Published& release) {
    const std::string program = windows_program(release.file);
    if (std::string_view(release.file).ends_with(".exe")) return program;
    if (std::string_view(release.file).ends_with(".7z")) return make_7z({{release.program, program}});
    return make_zip({{release.program, program}});
}

// The hosts' releases, and documents that know these packages in place of the true ones.
struct Catalogue {
    TemporaryFolder releases, documents;

    // The order matters: publish changes the index in memory, the index is written, the tool runs
    // over the copied folder and must succeed, and then the variable names that folder. The
    // project's own data is only read. Make this object before the Player.
    Catalogue() {
        const std::filesystem::path root = PROJECT;
        copy_folder(root / "data", documents.path);
        std::string index = text_in(documents / "projects.json");
        for (const Published& one : published) publish(one, index);
        publish(engine, index);
        publish(launcher, index);
        // The sizes in the index are those of the true packages and would not fit the made ones,
        // so they become 0, which leaves the size to the server's answer.
        index = std::regex_replace(index, std::regex(R"("bytes": \d+)"), R"("bytes": 0)");
        write_text(documents / "projects.json", index);
        const auto command = fmt::format("node '{}' '{}'", (root / "tools/pins.mjs").native(), documents.path.native());
        REQUIRE(std::system(command.c_str()) == 0);
        setenv("DOCUMENTS", documents.path.c_str(), 1);
    }
    // The variable goes first, because the folders are removed after this body has run.
    ~Catalogue() { unsetenv("DOCUMENTS"); }

    void publish(const Published& release, std::string& index) const {
        const std::string package = package_of(release);
        const auto folder = releases / release.repository / release.tag;
        std::filesystem::create_directories(folder);
        write_text(folder / release.file, package);
        // The text must stand in the index with exactly this spacing and the comma after it, or
        // the check below ends the test.
        const std::string name = fmt::format(R"("file": "{}",)", release.file);
        REQUIRE(index.contains(name));
        // A file can stand in the index more than once, so the search goes on after each find.
        // Adding 11 steps over the key, the colon, the space and the opening quote to the digest
        // itself. Old and new digest both have 64 hex digits, so nothing behind them shifts. The
        // digest must follow its file's name in the index.
        for (std::size_t at = 0; (at = index.find(name, at)) != index.npos; ++at)
            index.replace(index.find(R"("sha256": ")", at) + 11, 64, sha256_hex(package));
    }
};

struct Job { std::string game_id, status, error; std::uint64_t total, downloaded; static const json::Record table; };
constinit const json::Record Job::table = {"Job", json::lenient, {
    json::required("gameId", &Job::game_id), json::required("status", &Job::status),
    json::required("error", &Job::error), json::required("total", &Job::total),
    json::required("downloaded", &Job::downloaded)}};
struct Snapshot { std::vector<Job> downloads; static const json::Record table; };
constinit const json::Record Snapshot::table = {"Snapshot", json::lenient, {
    json::required("downloads", &Snapshot::downloads)}};

// Asks 600 times with 50 ms between, which is at least 30 seconds, and then throws. A failed job
// ends the wait as a complete one does, so the caller has to look at the status. An empty list
// counts as finished, so the jobs must be queued before.
std::vector<Job> finished_jobs(Player& player) {
    for (int i = 0; i < 600; ++i) {
        auto jobs = json::read<Snapshot>(player("snapshot"))->downloads;
        if (std::ranges::all_of(jobs, [](auto& job) { return job.status == "complete" || job.status == "failed"; }))
            return jobs;
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    throw std::runtime_error("the downloads do not come to an end");
}

}

TEST_CASE("games of the catalogue are installed from their hosts by tag, name and digest alone") {
    const Catalogue catalogue;
    std::filesystem::create_directories(catalogue.releases / "UZDoom/UZDoom/4.15.0");          // not reviewed yet
    write_text(catalogue.releases / "UZDoom/UZDoom/4.15.0/Windows-UZDoom-4.15.0.zip", "newer");
    write_text(catalogue.releases / "UZDoom/UZDoom/4.15.0/release.json", R"({"published_at": "2026-01-01T00:00:00Z"})");
    // Woof's release now counts as a prerelease and must still be found, since its tag decides.
    write_text(catalogue.releases / "fabiangreffrath/woof/woof_15.3.0/release.json", R"({"prerelease": true})");
    Player player(catalogue.releases.path);
    for (const char* old_upload : {"bsnes-emu/bsnes", "jorio/Bugdom"}) {                       // without digests there
        const std::string path = fmt::format("/repos/{}/releases/latest", old_upload);
        // The service's own answer is taken and its digests alone are blanked, so that the rest
        // still fits the folder. For these two games the digest then has to come from the
        // documents.
        auto reply = player.service.answer({.method = "GET", .host = "api.github.com", .path = path});
        reply.body = std::regex_replace(reply.body, std::regex(R"("digest":"[^"]*")"), R"("digest":null)");
        player.service.script("GET https://api.github.com" + path, reply);
    }

    // The engine's size is known once its server has answered, so that a download that breaks off goes on.
    const std::string path = fmt::format("/{}/releases/download/{}/{}", engine.repository, engine.tag, engine.file);
    const std::string address = "GET https://github.com" + path;
    auto broken = player.service.answer({.method = "GET", .host = "github.com", .path = path});
    broken.fault = support::Reply::Fault::cut_off;
    // The first request gets the reply that breaks off and takes this script away, so the next one
    // is answered from the folder again.
    player.service.script(address, [&, broken](const support::Asked&) {
        player.service.unscript(address);
        return broken;
    });

    for (const Published& one : published) {
        CAPTURE(one.game);
        const auto game = fmt::format(R"({{"gameId":"{}"}})", one.game);
        const auto release = json::read<ReleaseInfo>(player("check_release", game));
        REQUIRE(release);
        CHECK(release->tag == one.tag);
        // For uzdoom the tag stays 4.14.3 although 4.15.0 lies in the folder, which is merely told
        // as the newer one.
        CHECK(release->newer_tag == (one.game == std::string_view("uzdoom") ? std::optional("4.15.0") : std::nullopt));
        REQUIRE(release->assets.size() == 1);
        CHECK(release->assets[0].managed);
        // The asset's id comes from the answer to check_release, so that call has to be made
        // first.
        const auto id = player("queue_install",
                               fmt::format(R"({{"gameId":"{}","assetId":{}}})", one.game, release->assets[0].id));
        CHECK(id.starts_with("\"download-"));
    }
    for (const Job& job : finished_jobs(player)) {
        CAPTURE(job.game_id);
        CHECK(job.error == "");
        CHECK(job.status == "complete");
        CHECK(job.total == job.downloaded);
    }
    // A Range header in the last request for the engine shows that the download went on from the
    // part it already had.
    CHECK(player.service.asked(address).back().header("range").starts_with("bytes="));

    // It fetches both packages anew, whose sizes are known by now.
    player.launcher->say(fmt::format(R"({{"dialog":"{}"}})", (player.home / "emulator.tolvu-portable").native()));
    CHECK(player("back_up_portable_game", R"({"gameId":"shadps4"})") ==
          "\"Verified the portable publisher files and 0 local saves.\"");

    // The stub has to be in place before the game is launched, as it takes the start in the real
    // runner's stead.
    StubRunner runner(Launcher::configuration(player.home));
    CHECK_FALSE(player("launch_game", R"({"gameId":"shadps4"})").starts_with('!'));
    // The newline is compared too, so a folder whose name merely begins with shadps4 would not
    // pass.
    CHECK(runner.started().starts_with((player.data() / "application-profiles/shadps4\n").native()));
    runner.end();
}
