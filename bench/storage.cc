/*
 * Compares backing up, restoring and moving a large game with what common command-line tools need
 * for it. The game and its library entry are made once, in a folder beside the program, and each
 * timed run starts from the same restored state. The launcher's work runs in a process of its own,
 * which prints its seconds and its growth in memory. Nearly all paths are relative, so the current
 * folder must be the benchmark's throughout.
 */
#include "app/load.h"
#include "backups/backup.h"
#include "catalogue/recipes.h"
#include "files/installed_files.h"
#include "games.h"
#include "library/document.h"
#include "shell_headless/headless.h"
#include "storage/move.h"
#include "storage/state.h"
#include "support/program.h"
#include <fcntl.h>
#include <fmt/format.h>

// A game of 6 GB is backed up, restored and moved, proven and flushed each time.
namespace {

using files::Path;

const std::string game = "ares";
const Path records = "profile/library-v1.json", own = "profile/games/ares/release-1", disk = "disk/Tolvu Library";

// Takes the shell's calls and drops them, since nobody answers here.
struct Nobody : shell::Listener { void called(shell::Call) override {} };

catalogue::SupportFor support() {
    return {game, {.mode = "engine", .notes = "A game.", .recipe = catalogue::Recipe{
        .executable = "game.exe", .format = "zip", .includes = {"game"}}}};
}

Store player() { return {Rank::core, "Library busy.", app::load(std::filesystem::absolute("profile")).value()}; }

Result<> make_game() {
    Material material;
    // Sizes run from 200'000 to 799'900 bytes, about 3 GB in 60 folders of 100 files. The four
    // films add another 3 GB, so both many small files and few large ones are covered.
    for (int i = 0; i < 6000; ++i)
        material.fill(own / fmt::format("data/{:02}/{:04}.dat", i % 60, i), 200'000 + i * 100);
    for (int i = 0; i < 4; ++i) material.fill(own / fmt::format("film-{}.dat", i), 750'000'000);
    write_program(own / "game.exe");
    // The canonical path can only be found once the files exist.
    const Path root = std::filesystem::canonical(own);
    library::InstalledVersion version{
        .root = root, .executable = root / "game.exe", .version = "v1", .release_id = 1, .asset_id = 1,
        .asset_name = "game.zip", .asset_url = "https://github.com/ares-emulator/ares/releases/download/v1/game.zip",
        .digest = std::string(64, 'a'), .archive_bytes = 1};
    // The entry lists each file with its hash and size, taken from what was really written.
    for (auto& file : TRY(files::scan_installed_files(root)).files)
        version.files.push_back({file.path, TRY(files::sha256_file(root / file.path)), file.bytes});

    Store store = player();
    auto core = TRY(store.lock());
    std::filesystem::create_directory("disk");
    TRY(storage::add_location(core->storage->locations, std::filesystem::canonical("disk")));
    return library::put_library_entry(*core->library, {.game_id = game, .title = game,
                                                       .now = {
        .executable = version.executable, .sha256 = TRY(files::sha256_file(version.executable)),
        .managed = library::ManagedInstallation{std::move(version)}}});
}

// Everything as the next round wants to find it.
void put_back() {
    // The old folder is removed and only its parent made again, so mv gives the one folder it
    // finds under the disk's copy the name release-1.
    if (std::filesystem::exists(disk / game))                 // it was moved there
        run(fmt::format("rm -rf {0} && mkdir -p profile/games/ares && mv '{1}'/ares/* {0}", own.native(),
                        disk.native()));
    // Brings back the library as it was before any run and deletes what either side produced, but
    // keeps "backup", which restoring reads. The sync keeps earlier writes out of the next timing.
    run(fmt::format("cp library.json {} && rm -rf '{}'/ares profile/games/ares/release-1-* plain* new && sync",
                    records.native(), disk.native()));
}

Result<std::string> carry_out(std::string_view action, Store& store) {
    Nobody nobody;
    const auto shell = shell::headless(::open("/dev/null", O_RDONLY), ::open("/dev/null", O_WRONLY));
    shell->listen(nobody);
    const platform::Vault vault(std::filesystem::absolute("sealing.key"));
    const backups::BackupWork work{store, *shell, vault, {}};
    const Path here = std::filesystem::current_path();
    if (action == "back-up") return backups::create_game_file_backup(work, game, here / "new");
    if (action == "restore") return backups::restore_game_file_backup(work, here / "backup");
    storage::WorkProgress move;
    // The lock is held for planning only, as move_game gets the store itself. The marker file's
    // text names the place to move to.
    const auto plan = storage::plan_move(*TRY(store.lock()), game, text_in(disk / ".tolvu-library"));
    return storage::move_game(store, TRY(plan), move);
}

struct Case { const char *name, *action, *plain; double most; };
// What the plain commands write has to begin with "plain", or put_back would leave it for the next
// round. The diff stands for the proof that a move makes of its copy.
constexpr Case cases[] = {
    {"Backing up, against zip", "back-up", "zip -0 -q -r plain.zip profile/games/ares && sync", 0.35},
    {"… against tar and zstd", "back-up", "tar -c profile/games/ares | zstd -q -o plain.zst && sync", 1.0},
    {"Restoring, against bsdtar", "restore", "mkdir plain && bsdtar -xf backup -C plain && sync", 1.3},
    {"Moving, against cp and diff", "move",
     "cp -a profile/games/ares plain && sync && diff -r profile/games/ares plain", 1.7},
};

}

// A process of its own shows how much memory the work takes.
int store_once(const char* action) {
    const auto supported = support();
    Store store = player();
    // Both marks are set after the profile is loaded, so only the action itself counts.
    const long before = peak_memory();
    const auto begin = steady_now();
    const auto told = carry_out(action, store);
    // Errors go to stderr, as stdout is for the two figures.
    if (!told) return fmt::print(stderr, "{}\n", told.error().text), 1;
    fmt::print("{} {}\n", seconds_since(begin), (peak_memory() - before) / 1024);
    return 0;
}

void storage_benchmarks() {
    if (!are_installed({"zip", "zstd", "bsdtar"})) {
        fmt::print("Backups are compared with zip, zstd and bsdtar, which `./launcher bench` installs.\n");
        return;
    }
    const Path self = std::filesystem::read_symlink("/proc/self/exe"), folder = self.parent_path() / "benchmark-game";
    const std::string once = self.native() + " storage ";
    std::filesystem::remove_all(folder);                      // 20 GB at times, on the disk of the build
    std::filesystem::create_directory(folder);
    std::filesystem::current_path(folder);
    if (const auto made = make_game(); !made) throw std::runtime_error(made.error().text);
    // Keeps the untouched library for put_back, and makes the backup that every restore starts
    // from.
    run(fmt::format("cp {} library.json && {} back-up >/dev/null && mv new backup", records.native(), once));

    Comparison::head("A game of 6 GB");
    for (auto& [name, action, plain, most] : cases) {
        Comparison storing;
        // Both sides take turns, so a change in the machine's load meets them alike.
        for (int round = 0; round < 3; ++round) {
            put_back();
            storing.add_plain(plain);
            put_back();
            storing.add_own(once + action);
        }
        storing.print(name, most);
    }
    // The folder has to be left before it is removed.
    std::filesystem::current_path("..");
    std::filesystem::remove_all(folder);
}
