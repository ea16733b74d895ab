/*
 * Compares installing and verifying a large preview with curl, bsdtar and sha256sum, then times a
 * repair. The parent sets up a local service that offers the preview, writes its endpoints to the
 * current directory and starts itself again for each action. The child's preview_once reads the
 * target from its argument, and work does the action and measures it. Within a round the order
 * counts: each side verifies the files that it has just installed.
 */
#include "account/session.h"
#include "app/load.h"
#include "games.h"
#include "marketplace/previews/checks.h"
#include "marketplace/previews/install.h"
#include "marketplace/previews/installed.h"
#include "marketplace/previews/repair.h"
#include "net/endpoints.h"
#include "preferences/document.h"
#include "support/desktop.h"
#include "support/program.h"
#include "support/season.h"

// The largest preview that there may be, from the click to a game that is on the disk, and each time before it is
// played. The plain tools do the same one after another and flush nothing.
namespace {

using namespace previews;

// Does one action on the `profile` folder of the current directory. Any word but `install`
// verifies, which needs a preview that an earlier process has installed there.
Result<Measured> work(std::string_view action, const Target& target) {
    Store store{Rank::core, "Library busy.", TRY(app::load(std::filesystem::absolute("profile")))};
    // Reads the endpoints that preview_benchmarks has written to the current directory.
    net::Client client(TRY(net::Endpoints::load(".")));
    Desktop desktop;
    PreviewsLock lock{Rank::feature, ""};
    {
        // The braces let go of the library before the store is passed on to community_caller and
        // install_preview.
        auto core = TRY(store.lock());
        TRY(core->preferences->change([](auto& next) { next.settings.offline = false; }));
        // A session is put in place directly, valid for eight hours from now, so no sign-in takes
        // part in the measurement.
        account::AccountSession session{{std::string(64, 'a'), SleeplessClock::now() + std::chrono::hours(8)}};
        core->sessions->account = std::move(session);
    }
    service::PageCall call{client, store, TRY(account::community_caller(store))};
    const Path preview = TRY(preview_folder(std::filesystem::absolute("profile"), target));

    // Memory and time are taken only now, so loading the profile and making the client are not
    // counted.
    const long before = peak_memory();
    const auto begin = steady_now();
    if (action == "install") TRY(install_preview(call, *desktop.shell, lock, Mode::install, target, {}));
    else TRY(verify_installed_preview(preview, TRY(load_installation(preview)).recipe, PlayersFiles::are_there,
                                      files::always));
    return Measured{seconds_since(begin), (peak_memory() - before) / 1024};
}

Season::Preview make_preview() {
    constexpr int count = 5'000, size = 32'000;
    Material material;
    // Starts at 1 because game.exe is the remaining file: 4,999 of 32,000 bytes, 159,968,000
    // together, and the program.
    for (int i = 1; i < count; ++i) material.fill(fmt::format("preview/{:02}/{:04}.dat", i % 50, i), size);
    const std::string program = text_in(write_program("preview/game.exe"));
    // Packed from inside the folder, so that the names have no `preview/` before them and
    // `game.exe` matches launch_path.
    run("cd preview && find * -type f | bsdtar --format zip -cf ../preview.zip -T -");
    return {{.launch_path = "game.exe",
             .launch_sha256 = sha256_hex(program),
             .file_count = count,
             .expanded_bytes = (count - 1) * size + program.size()},
            text_in("preview.zip")};
}

// The library is locked while a repair puts files back.
void measure_repair(const Path& preview) {
    std::vector<ChangedFile> changed;
    const auto installed = load_installation(preview).value();
    for (auto& file : installed.files) changed.push_back({file.path, true});
    // First all files, then a single one, which shows what a repair costs however little is
    // broken.
    for (const std::size_t count : {changed.size(), std::size_t(1)}) {
        // Each pass gets a fresh copy to take files from, made before the clock starts.
        run(fmt::format("rm -rf staged && cp -r {} staged", preview.native()));
        const auto begin = steady_now();
        if (!put_back("staged", preview, std::span(changed).first(count))) throw std::runtime_error("No repair.");
        fmt::print("Putting back {:<31}{:>10.3f} ms\n", count, seconds_since(begin) * 1e3);
    }
}

}

// A process of its own shows how much memory it takes.
int preview_once(const char* action, const char* target) {
    const auto measured = work(action, json::read<Target>(target).value());
    if (!measured) return fmt::print(stderr, "{}\n", measured.error().text), 1;
    fmt::print("{} {}\n", measured->seconds, measured->mebibytes);
    return 0;
}

void preview_benchmarks() {
    if (!are_installed({"curl", "bsdtar"})) {
        fmt::print("Previews are compared with curl and bsdtar, which `./launcher bench` installs.\n");
        return;
    }
    const auto self = std::filesystem::read_symlink("/proc/self/exe");
    TemporaryFolder folder;
    std::filesystem::current_path(folder.path);
    Season season;
    const Target target = season.offer(1, make_preview());
    const net::Endpoints& endpoints = *season.service.endpoints();
    write_text("endpoints.json", json::indented(endpoints));
    const auto own = [&](const char* action) {
        // The single quotes carry the JSON with its double quotes through the shell as one
        // argument.
        return fmt::format("{} preview {} '{}'", self.native(), action, json::compact(target));
    };

    Comparison::head("A preview of 128 MB");
    Comparison installing, verifying;
    for (int round = 0; round < 5; ++round) {
        // Without `profile` the install starts from nothing, as a player's first one does.
        run("rm -rf package profile plain && mkdir plain && sync");
        std::string link;
        season.change(target.publication_id, [&](auto& known) { link = season.sign(known).address; });
        // The empty host and port in --connect-to match any address, so curl goes to the local
        // service whatever host the link names, and --cacert makes it accept that service's
        // certificate.
        installing.add_plain(fmt::format(
            "curl -s --cacert {} --connect-to ::{} '{}' -o package && sha256sum package >/dev/null && "
            "bsdtar -xf package -C plain", endpoints.certificate_authority,
            endpoints.connect.begin()->second, link));
        verifying.add_plain("find plain -type f -print0 | xargs -0 sha256sum >/dev/null");
        // Clears only what the plain tools left; `profile` was removed at the start of the round
        // and is made by the install below.
        run("rm -rf package plain && sync");
        installing.add_own(own("install"));
        verifying.add_own(own("verify"));
    }
    installing.print("Installing 5,000 files", 1);
    verifying.print("Verifying them before play", 0.5);
    // Works on the preview that the last round has installed, so it has to follow the loop.
    measure_repair(preview_folder(folder / "profile", target).value());
}
