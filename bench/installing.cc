/*
 * Times the installation of large packages through the real download queue, and the same work done
 * by curl, sha256sum and an unpacker. install_benchmarks() packs the games once, serves them from
 * a local web server and, for each round, runs the plain commands and then this program again as a
 * child. The child ends up in install_once(), which prints its seconds and mebibytes for
 * Comparison to read. Both sides work in one temporary folder, which the child inherits as its
 * current one, so the relative paths here depend on it.
 */
#include "app/load.h"
#include "base/digest.h"
#include "catalogue/recipes.h"
#include "catalogue/releases.h"
#include "downloads/install_request.h"
#include "downloads/installer_payload.h"
#include "downloads/queue.h"
#include "games.h"
#include "json/read.h"
#include "net/endpoints.h"
#include "preferences/document.h"
#include "support/downloading.h"
#include "support/local_service.h"
#include "support/program.h"
#include <fmt/format.h>
#include <thread>

// The road of a package, from the answer of a web server to a game folder that is on the disk, against the tools that
// do the same one after another and flush nothing.
namespace {

using files::Path;

// Never reached over the network: endpoints.json and curl's --connect-to both lead this host to
// the local server.
constexpr const char* address = "https://github.com/ares-emulator/ares/releases/download/v1/game";

// From the moment at which a player queues the game until he can play it, with the whole library around it.
Result<Measured> install(const std::string& digest, const Path& package) {
    // game.7z gives "7z", which serves as the recipe's format and as the ending of the asset's
    // name.
    const std::string format = package.extension().native().substr(1);
    const catalogue::SupportFor support("ares", {.mode = "engine", .notes = "A game.", .recipe = catalogue::Recipe{
        .executable = "game.exe", .format = format, .includes = {"game"}}});
    const catalogue::ReleaseAsset file{.id = 1, .name = "game." + format, .size = std::filesystem::file_size(package),
                                       .url = address, .sha256 = digest, .managed = true};

    // The parent removes this folder before each round, so the profile is new and the game has to
    // be installed from the start.
    Store store{Rank::core, "Library busy.", TRY(app::load(std::filesystem::absolute("profile")))};
    net::Client client(TRY(net::Endpoints::load(".")));
    const Downloading downloading(store, client);
    catalogue::ReleaseCache* releases = TRY(store.read([](const Core& core) { return &*core.releases; }));
    TRY(releases->record({.game_id = "ares", .release_id = 1, .tag = "v1", .assets = {file}}));
    auto core = TRY(store.lock());
    TRY(core->preferences->change([](auto& next) { next.settings.offline = false; }));

    // The system reports the highest use so far, which never falls. The difference is therefore
    // only what the installation adds to the peak of the start.
    const long before = peak_memory();
    const auto begin = steady_now();
    TRY(downloads::queue_game_install(*core, "ares", file.id));
    // Let go before the loop, which reads the same store.
    core.release();
    while (true) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        // The profile is new, so the last job is the one queued above.
        const auto job = TRY(store.read([](const Core& core) { return core.downloads->jobs().back(); }));
        if (job.status == downloads::Status::complete) break;
        if (!downloads::is_active(job.status)) return fail(job.error);
    }
    return Measured{seconds_since(begin), (peak_memory() - before) / 1024};
}

// `pack` holds the arguments for 7-Zip, `unpack` the plain command, and `most` the ratio to the
// plain tools that is printed beside the measured one; nothing fails when it is exceeded.
struct Case { const char *name, *package, *pack; std::string unpack; double most; };
// These have to stand before `cases`, which copies them: globals of one file are initialised in
// their order.
const std::string with_bsdtar = "bsdtar -xf package -C plain", seven_zip = downloads::seven_zip(),
                  with_7zip = seven_zip + " x -oplain package";
const Case cases[] = {
    {"ZIP, 5,000 files", "many.zip", "-mx=3 many", with_bsdtar, 0.5},
    {"ZIP, one large file", "one.zip", "-mx=3 one", with_bsdtar, 0.65},
    {"7z as packed by default", "default.7z", "many", with_7zip, 1.1},
    {"7z, several solid blocks", "blocks.7z", "-ms=64m many", with_7zip, 0.5},
};

// Packing takes minutes, so each package is kept as soon as it is whole.
void make_packages(const Path& folder) {
    // The names below are relative, so the current folder is changed for good; the caller has to
    // set its own afterwards.
    std::filesystem::create_directory(folder);
    std::filesystem::current_path(folder);
    const auto is_missing = [](const Case& package) { return !std::filesystem::exists(package.package); };
    if (std::ranges::none_of(cases, is_missing)) return;
    fmt::print("\nMaking packages of 500 MB, once\n");
    // Clears what an interrupted run has left, whole packages excepted.
    run("rm -rf many one part.*");
    Material material;
    // The sizes go from 20,000 to 219,960 bytes and add up to 599,900,000, nearly the same as the
    // one large file.
    for (int i = 0; i < 5000; ++i) material.fill(fmt::format("many/{:02}/{:04}.dat", i % 50, i), 20'000 + i * 40);
    material.fill("one/game.dat", 600'000'000);
    for (auto folder : {"many", "one"}) write_program(Path(folder) / "game.exe");
    for (auto& package : cases) {
        if (!is_missing(package)) continue;
        // The ending is kept because 7-Zip chooses the format by it. Only a finished package gets
        // its real name, so one that exists is complete.
        const Path part = "part" + Path(package.package).extension().native();
        run(fmt::format("{} a {} {} >/dev/null", seven_zip, part.native(), package.pack));
        std::filesystem::rename(part, package.package);
    }
    run("rm -r many one");
}

}

// A process of its own shows how much memory an installation takes.
int install_once(const char* digest, const char* package) {
    // Only the two numbers may go to stdout, which the parent reads back from a file. A failure
    // returns 1, upon which run() throws.
    const auto measured = install(digest, package);
    if (!measured) return fmt::print(stderr, "{}\n", measured.error().text), 1;
    fmt::print("{} {}\n", measured->seconds, measured->mebibytes);
    return 0;
}

void install_benchmarks() {
    if (!are_installed({"curl", "bsdtar", seven_zip})) {
        fmt::print("Installing is compared with curl, bsdtar and 7zip, which `./launcher bench` installs.\n");
        return;
    }
    // Absolute paths, since the current folder changes twice below.
    const Path self = std::filesystem::read_symlink("/proc/self/exe"),
               packages = self.parent_path() / "benchmark-packages";
    make_packages(packages);
    TemporaryFolder folder;
    std::filesystem::current_path(folder.path);
    // It stands before the server, whose answers refer to it, and so is destroyed after it.
    std::string body;                                         // given away once
    const support::Authority authority;
    support::WebServer server(authority, 0, [&](auto&) { return support::Reply{.body = std::move(body)}; });
    const std::string port = std::to_string(server.port());
    write_text("authority.pem", authority.certificate());
    write_text("endpoints.json",
               json::indented(net::Endpoints{.connect = {{"github.com/ares-emulator/", "127.0.0.1:" + port}},
                                             .certificate_authority = folder / "authority.pem"}));
    const std::string fetch =
        fmt::format("curl -s --cacert authority.pem --connect-to ::127.0.0.1:{} {} -o package", port, address);

    Comparison::head("Installing 500 MB");
    for (auto& [name, file, pack, unpack, most] : cases) {
        Comparison installing;
        for (int round = 0; round < 5; ++round) {
            // The sync writes out what earlier rounds left, so that it does not slow down the next
            // measurement.
            run("rm -rf package profile plain && mkdir plain && sync");
            body = text_in(packages / file);
            const std::string digest = sha256_hex(body);
            installing.add_plain(fmt::format("{} && sha256sum package >/dev/null && {} >/dev/null", fetch, unpack));
            run("rm -rf package plain && sync");
            // The reply to curl has moved the body away, so it is read again for our own download.
            body = text_in(packages / file);
            // The child takes only the format and the size from this path; the bytes come from the
            // server.
            installing.add_own(fmt::format("{} install {} {}", self.native(), digest, (packages / file).native()));
        }
        installing.print(name, most);
    }
}
