/*
 * Runs a launcher through real installs, updates, repairs, rollbacks and uninstalls of one game,
 * and checks which files end up in the new folder, which stay in an old one and which go. A
 * fixture publishes a package, queues its install, lets a downloading object work until the job is
 * over, and answers the folder the library now names as current. The tests write into such folders
 * as a player would and look again after the next step. Steps share one profile and its locked
 * store, so their order is the scenario. Tests end with leftovers finished by hand where deletions
 * matter, because an install alone may leave those for later.
 */
#include "base/digest.h"
#include "catalogue/release_feed.h"
#include "catalogue/releases.h"
#include "downloads/install_request.h"
#include "downloads/queue.h"
#include "library/installation.h"
#include "library/launch_target.h"
#include "mod_folder/native_receipt.h"
#include "preferences/document.h"
#include "storage/state.h"
#include "storage/unfinished.h"
#include "store/state_files.h"
#include "support/downloading.h"
#include "support/killed.h"
#include "support/packs.h"
#include "support/profile.h"
#include "support/program.h"
#include "support/project.h"
#include "support/soon.h"
#include "workshop/install.h"
#include "workshop/pack_removal.h"
#include <dlfcn.h>
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <sys/statvfs.h>
#include <unistd.h>

using namespace downloads;

namespace {

// Atomic because the test sets it while free space may be asked for from another thread that does
// the installing.
std::atomic<bool> is_disk_nearly_full = false;                // once the game is unpacked

}

// In the place of the system's own.
extern "C" int statvfs(const char* path, struct statvfs* into) noexcept {
    // RTLD_NEXT finds the next definition after this one, so the call does not come back here.
    // Being static, the lookup happens once.
    static const auto of_system = reinterpret_cast<decltype(&statvfs)>(::dlsym(RTLD_NEXT, "statvfs"));
    const int answer = of_system(path, into);
    // 3 MiB, or 3145728 bytes. With fragments of 4096 bytes the answer below becomes 768 available
    // blocks.
    constexpr std::uint64_t free = 3 << 20;
    // The presence of ares.exe picks out a folder the game is already unpacked in. Questions about
    // other folders get the true answer, so the download and the unpacking go ahead and the
    // shortage shows up when the player's files are to be copied.
    if (is_disk_nearly_full && ::access(fmt::format("{}/ares.exe", path).c_str(), F_OK) == 0)
        into->f_bavail = free / into->f_frsize;
    return answer;
}

namespace {

// A player who installs one release of a game after another.
struct Updating : Profile {
    // The client takes its endpoints from the project, and members are built in the order they are
    // declared, so the project has to stand before the client.
    const std::string game{Project::game};
    Project project;
    net::Client client{project.service.endpoints()};
    std::string data = "data";                                // a file that the package brings

    // Installing here means fetching a release and its package through the client, which the
    // profile has to allow first.
    Updating() { set_offline(false); }

    // Answers the folder of the new version.
    Path install(const std::string& version) {
        CHECK(install_error(version) == "");
        // The root is read from the library after the install has ended. Tests must use this
        // answer and not an older path, since a repair of the same version also gets a folder of
        // its own.
        return (*store.lock())->library->find(game)->now.managed->current.root;
    }
    void uninstall() {
        // The command answers in JSON, so the text looked for begins with the quote of a JSON
        // string.
        CHECK((*this)("uninstall_game", R"({"gameId":")" + game + R"("})").starts_with("\"Removed "));
    }
    void install_on(const Path& disk) {
        // Held to the end of the method, because the reference to the locations points into the
        // state that this lock guards.
        const auto core = store.lock();
        storage::Locations& locations = (*core)->storage->locations;
        REQUIRE(storage::add_location(locations, disk));
        // Takes the first listed folder as the new default, which is the added disk as long as the
        // profile has no other one. Later installs go there until a test sets another default.
        REQUIRE(storage::set_default_location(locations, (*locations.stored)->folders.begin()->first));
    }
    // What the end of the program broke off is done beside the next start.
    void finish_leftovers() {
        (*store.lock())->storage->leftovers = storage::load_leftovers(folder.path);
        // The list has just been read back from the profile's folder, so what gets finished is
        // what was written to disk, as after a real start, and not what this process happened to
        // remember.
        storage::finish_leftovers(store);
    }
    // Or why it is not installed. The program ends once that is `known`.
    std::string install_error(const std::string& version, const std::function<bool()>& known = [] { return true; }) {
        // The two text files stand for two treatments. The data file differs with each version and
        // is replaced by the package's, while ares.ini is always "plain", so a changed one can be
        // told apart and is expected to survive.
        project.publish(version, make_zip({{"ares.exe", windows_program(version)}, {data, version},
                                            {"ares.ini", "plain"}}));
        const auto release = catalogue::fetch_latest_release(client, game).value();
        catalogue::ReleaseCache& releases = *(*store.lock())->releases;
        // The job below is queued by the id of an asset, and the release with that asset must be
        // in the cache by then.
        REQUIRE(releases.record(release));
        const std::string id = queue_game_install(**store.lock(), game, release.assets.at(0).id).value();
        {
            // Work goes on while this object lives. The inner scope ends it before the error is
            // read, so no install runs on into the next step of a test.
            const Downloading now(store, client);
            // A job can stop being active before its tidying is done, so a test that waits for
            // something later passes its own condition. The lock is taken anew for each look,
            // which leaves the store free for the worker in between.
            REQUIRE(soon([&] { return !is_active((*store.lock())->downloads->find(id)->status) && known(); }));
        }
        return (*store.lock())->downloads->find(id)->error;
    }
};

}

TEST_CASE("a file of the game that the player changed is put aside by a repair, and by a new install") {
    Updating player;
    const std::string named = R"({"gameId":")" + player.game + R"("})";
    const auto change = [&](const Path& root, const std::string& content) {
        write_text(root / "data", content);
        write_text(root / "ares.ini", "mine");
        // Answers where the backup is expected below repair-backups: the name of the folder the
        // file came from, then the file with a suffix. Folder names differ between installs, so a
        // second backup of the same file does not overwrite the first.
        return std::string(root.filename()) + "/data.tolvu-backup";
    };
    Path root = player.install("v1");
    const auto first = change(root, "scores");
    // Both files were changed, but only data is announced: ares.ini is kept in place by a repair,
    // as the check after it shows.
    CHECK(player("files_to_replace", named) == R"(["data"])");
    CHECK_FALSE(player("game_library_storage", named).contains("replacedFiles"));
    root = player.install("v1");
    CHECK(text_in(root / "data") == "v1");
    CHECK(text_in(root / "ares.ini") == "mine");
    CHECK(text_in(root / "repair-backups" / first) == "scores");
    CHECK(player("game_library_storage", named).contains(R"("replacedFiles":")" + (root / "repair-backups").native()));

    const auto second = change(root, "more scores");
    player.uninstall();
    // The backups made by the repair travel on like other files of the player, so this folder
    // holds those of both earlier ones.
    root = player.install("v2");
    CHECK(text_in(root / "data") == "v2");
    CHECK(text_in(root / "repair-backups" / first) == "scores");
    CHECK(text_in(root / "repair-backups" / second) == "more scores");
}

TEST_CASE("what the player changed of the game is named where it stays when a repair has no room for it") {
    Updating player;
    const auto told = [&] { return player("game_library_storage", R"({"gameId":")" + player.game + R"("})"); };
    const auto left_in = [](const Path& root) { return R"("leftByRepairs":[")" + root.native() + R"("])"; };
    // 2 MiB. The faked disk reports 3 MiB free, and the test expects that this is still not enough
    // room for the backup, while the few bytes of ares.ini do come along.
    const std::string scores(2 << 20, '7');
    const auto install_and_change = [&](const std::string& version) {
        const Path root = player.install(version);
        write_text(root / "data", scores);
        write_text(root / "ares.ini", "mine");
        return root;
    };
    Path first = install_and_change("v1");
    std::string version = "v1", named = left_in(first);
    // The subcases below change these values, and doctest runs the whole test case once for each
    // subcase, so each run starts again from here.
    bool was_uninstalled = true;
    SUBCASE("repaired") { was_uninstalled = false; }
    SUBCASE("installed again") { named = R"("earlierFiles":")" + first.native() + '"'; }
    SUBCASE("installed again after going back") {
        // The version in front is now v2, and its folder is the one with the changed file. After
        // the rollback v1 is current, so the later install of v2 meets a changed copy that is not
        // in the version being replaced.
        named = left_in(first = install_and_change(version = "v2"));
        REQUIRE(library::rollback_game(*(*player.store.lock())->library, player.game));
    }
    if (was_uninstalled) player.uninstall();
    // Switched on for this one install, and off again before the leftovers are finished and later
    // installs are expected to find room.
    is_disk_nearly_full = true;
    const Path second = player.install(version);
    is_disk_nearly_full = false;
    player.finish_leftovers();
    CHECK(text_in(second / "ares.ini") == "mine");
    CHECK_FALSE(std::filesystem::exists(second / "repair-backups"));
    CHECK(told().contains(named));
    if (was_uninstalled) {                                    // a repair brings it once there is room
        CHECK(text_in(player.install(version) / "repair-backups" / first.filename() / "data.tolvu-backup") == scores);
        CHECK_FALSE(told().contains("leftByRepairs"));
        return;
    }
    // Enough versions follow for the library to forget the first folder. The changed file must
    // outlast that, as no other copy of it was made.
    for (const std::string next : {"v2", "v3", "v4", "v5"}) player.install(next);
    player.uninstall();
    player.install("v6");
    player.finish_leftovers();
    CHECK(text_in(first / "data") == scores);
    CHECK(told().contains(named));
}

TEST_CASE("a version that is installed again after going back has what was saved in it") {
    Updating player;
    write_text(player.install("v1") / "1.sav", "older");
    write_text(player.install("v2") / "1.sav", "newer");
    REQUIRE(library::rollback_game(*(*player.store.lock())->library, player.game));
    const Path root = player.install("v2");
    // The current version before this install was v1 with "older". Copying from that one alone
    // would lose the later save, so the folder of the earlier v2 has to count as well.
    CHECK(text_in(root / "1.sav") == "newer");
    REQUIRE(library::rollback_game(*(*player.store.lock())->library, player.game));
    CHECK(text_in((*player.store.lock())->library->find(player.game)->now.managed->current.root / "1.sav") == "older");
}

TEST_CASE("installed mods come from the version that is replaced, and the player's own from both") {
    for (const std::string kind : {"rtz", "nrm"}) {
        CAPTURE(kind);
        Updating player;
        const std::string content = make_mod(mod_manifest("sails"));
        // The pack is described by the digest and size of its content, by which a file in the slot
        // can be recognized as the pack or as something else.
        const mod_folder::Pack pack{"00000000-0000-4000-8000-000000000001", "1.0", sha256_hex(content), content.size()};
        const auto slot_in = [&](const Path& root) {
            return mod_folder::PackSlot::open(root / "mods", "11111111-2222-4333-8444-555555555555", kind).value();
        };
        const Path first = player.install("v1");
        std::filesystem::create_directory(first / "mods");
        {
            const auto slot = slot_in(first);
            REQUIRE(workshop::stage_pack_from_bytes(slot, pack, content));
            // Staging alone leaves the change open. Completing it puts the pack in its place, so
            // that the slot is in the state an ordinary mod install leaves.
            REQUIRE(slot.complete_change(pack));
        }
        const Path second = player.install("v2");
        CHECK(slot_in(second).is_intact(pack) == true);
        write_text(second / "mods/mine.rtz", "put there by hand");
        const std::string library = "of a native mod";
        write_text(second / "mods/library.dll", library);
        std::filesystem::create_directory(second / "mods/.tolvu-native-kv-v1");
        // The receipt names the library by its size and digest. That is what marks library.dll as
        // installed by the launcher, although it lies beside mine.rtz, which was put there by
        // hand.
        const mod_folder::Generation native{"", "1.0", {mod_folder::Stamp(), {library.size(), sha256_hex(library)}}};
        const auto& [receipt, limit] = store::native_mod_receipt;
        REQUIRE(store::write_state_file(second / "mods/.tolvu-native-kv-v1" / receipt,
                                        mod_folder::NativeReceipt{.current = native}, limit));
        REQUIRE(library::rollback_game(*(*player.store.lock())->library, player.game));
        // The pack is now gone from v1 but still lies in the older v2 folder. The next install
        // must follow v1, the version it replaces, or a removed mod would return.
        CHECK(workshop::remove_pack({slot_in(first)}, "mm") == workshop::PackRemoval::removed);

        const Path again = player.install("v2");
        CHECK(files::kind_of(slot_in(again).pack_file()) == files::Kind::missing);
        CHECK(files::kind_of(again / "mods/library.dll") == files::Kind::missing);
        CHECK(files::kind_of(again / "mods/.tolvu-native-kv-v1") == files::Kind::missing);
        // This file was written to v2 after v1 was replaced, so it exists in v2 alone and shows
        // that the player's own files are gathered from there too.
        CHECK(text_in(again / "mods/mine.rtz") == "put there by hand");
        // Beyond the missing pack file, the slot must not claim the pack is installed but damaged,
        // so its receipt may not have come along either.
        CHECK(slot_in(again).inspect(pack) == mod_folder::PackState::missing);
    }
}

TEST_CASE("versions that the library forgets lose the mods that the launcher installed, and nothing of the player's") {
    Updating player;
    const std::string content = make_mod(mod_manifest("sails")), library = "of a native mod";
    const mod_folder::Pack pack{"00000000-0000-4000-8000-000000000001", "1.0", sha256_hex(content), content.size()};
    const auto slot_in = [&](const Path& root, int listing) {
        // Pads the number to twelve digits, so listing 3 ends in 000000000003 and each listing
        // gets a slot of its own in the same mods folder.
        const std::string key = fmt::format("11111111-2222-4333-8444-{:012}", listing);
        return mod_folder::PackSlot::open(root / "mods", key, "rtz").value();
    };
    const auto put_in = [&](const Path& root, int listing) {
        const auto slot = slot_in(root, listing);
        REQUIRE(workshop::stage_pack_from_bytes(slot, pack, content));
        REQUIRE(slot.complete_change(pack));
        return slot.pack_file();
    };
    const Path first = player.install("v1"), mods = first / "mods", native = mods / ".tolvu-native-kv-v1";
    // Installed before anything is put into the mods of v1, so this install could not have copied
    // those files. What is kept at the end is kept in the first folder itself.
    const Path second = player.install("v2");
    for (const Path& root : {first, second}) std::filesystem::create_directories(root / "mods");
    std::filesystem::create_directories(native / "change-1");
    put_in(first, 1);
    // A download that broke off: there is a partial file but no completed change. It belongs to
    // the launcher and is expected to go.
    write_text(slot_in(first, 2).incoming(), "half");
    const Path changed = put_in(first, 3);
    write_text(changed, "changed");
    write_text(put_in(first, 4), "kept before its repair");
    {
        const auto slot = slot_in(first, 4);
        // Backing up leaves the changed file in the slot as well, which is why its text appears
        // twice in the expected list.
        REQUIRE(slot.back_up_modified(slot.receipt().value()));
    }
    write_text(mods / "library.dll", library);
    // The same bytes as the library in the receipt, so this retired copy is known as the
    // launcher's. The next file differs and must be kept, although it lies in the same folder.
    write_text(native / "change-1/retired-0", library);
    write_text(native / "change-1/retired-1", "the player's own");
    const mod_folder::Generation release{"", "1.0", {mod_folder::Stamp(), {library.size(), sha256_hex(library)}}};
    const auto& [receipt, limit] = store::native_mod_receipt;
    REQUIRE(store::write_state_file(native / receipt, mod_folder::NativeReceipt{.current = release}, limit));

    for (const std::string version : {"v3", "v4", "v5", "v6"}) player.install(version);
    player.finish_leftovers();
    std::vector<std::string> kept;
    for (auto& file : std::filesystem::recursive_directory_iterator(first))
        if (file.is_regular_file()) kept.push_back(text_in(file.path()));
    // A directory is walked in no fixed order, so the texts are sorted before they are compared.
    // Comparing the whole list also shows that nothing else is left, receipts and half downloads
    // included.
    std::ranges::sort(kept);
    CHECK(kept == std::vector<std::string>{"changed", "kept before its repair", "kept before its repair",
                                           "the player's own"});
}

TEST_CASE("versions that the library forgets lose what their package brought") {
    Updating player;
    std::vector<Path> roots;
    // Index and version are one apart: roots[0] is v1 and roots[3] is v4. The file "mine" is
    // written to v2 when v4 is current, so no later update picks it up.
    for (const std::string version : {"v1", "v2", "v3", "v4"}) roots.push_back(player.install(version));
    write_text(roots[1] / "mine", "kept");
    write_text(roots[3] / "mod", "large");                    // goes along with each update from here on
    for (const std::string version : {"v5", "v6", "v7", "v8"}) roots.push_back(player.install(version));
    player.finish_leftovers();
    CHECK_FALSE(std::filesystem::exists(roots[0]));
    CHECK_FALSE(std::filesystem::exists(roots[1] / "ares.exe"));
    // The last copy of a player's file keeps its old folder alive, though the package's files
    // around it are gone.
    CHECK(text_in(roots[1] / "mine") == "kept");
    CHECK_FALSE(std::filesystem::exists(roots[3]));           // the mod is in the version of today
    // These are v5 to v8, the current version and the three before it, which are still whole.
    for (std::size_t i : {4, 5, 6, 7}) CHECK(text_in(roots[i] / "mod") == "large");
}

TEST_CASE("a game that was uninstalled comes back with what the player had in it") {
    for (const std::string newest : {"v1", "v2"}) {
        CAPTURE(newest);
        Updating player;
        const Path root = player.install("v1");
        std::filesystem::create_directory(root / "saves");
        write_text(root / "saves/1", "deep");
        write_text(root / "ares.ini", "loud");
        write_text(root / "data", "changed");
        player.uninstall();
        CHECK(text_in(root / "saves/1") == "deep");

        const Path again = player.install(newest);
        CHECK(text_in(again / "saves/1") == "deep");
        CHECK(text_in(again / "ares.ini") == "loud");
        // Unlike ares.ini, a changed data file does not come along, since the new folder needs the
        // one of its own package. The changed one therefore has to stay in the old folder, as
        // checked below.
        CHECK(text_in(again / "data") == newest);
        player.finish_leftovers();
        CHECK_FALSE(std::filesystem::exists(root / "saves"));             // one copy is enough
        CHECK(text_in(root / "data") == "changed");           // the only one

        std::filesystem::remove(again / "saves/1");           // what he gave up does not come back
        // This uninstall is the newer word on the game: the folder without the save counts, not an
        // older record that had it.
        player.uninstall();
        CHECK_FALSE(std::filesystem::exists(player.install(newest) / "saves/1"));
    }
}

TEST_CASE("a game that goes on saving where it was first played finds its saves after each install") {
    Updating player;
    const Path root = player.install("v1");
    std::filesystem::create_directory(root / "saves");
    write_text(root / "saves/1", "deep");
    // The settings hold the full path of the first folder. Copying the saves would not help such a
    // game, so the originals have to stay, unlike in the case where one copy is enough.
    write_text(root / "game.conf", "saves=" + (root / "saves").native());
    std::vector<Path> later;
    for (int time = 0; time < 2; ++time) {
        player.uninstall();
        later.push_back(player.install("v1"));
        player.finish_leftovers();
        CHECK(text_in(later.back() / "game.conf") == text_in(root / "game.conf"));
        CHECK(text_in(root / "saves/1") == "deep");
    }
    // The folder between the two installs held nothing beyond the package and copies, so it can go
    // while the first one stays.
    CHECK_FALSE(std::filesystem::exists(later.front()));      // no other copy stays
}

TEST_CASE("a game that left the library before such games were remembered comes back with what the player had last") {
    Updating player;
    const std::string named = R"({"gameId":")" + player.game + R"("})";
    const Path first = player.install("v1"), second = player.install("v2");
    write_text(first / "1.sav", "older");
    write_text(second / "1.sav", "deep");
    const auto written = std::filesystem::last_write_time(second / "1.sav");
    // Everything in v1 is set an hour before the save of v2, which makes v2 clearly the later
    // folder when times are all there is to go by.
    for (auto& file : std::filesystem::directory_iterator(first))                          // disks round times
        std::filesystem::last_write_time(file, written - std::chrono::hours(1));
    SUBCASE("uninstalled") { player.uninstall(); }
    SUBCASE("taken out, with all its files") { CHECK(player("remove_game", named) == "null"); }
    // Drops the record of the uninstall but not the files, so the next install has to find the old
    // folders without any list.
    library::forget_uninstalled_game(*(*player.store.lock())->library, player.game);

    const Path third = player.install("v3");
    CHECK(text_in(third / "1.sav") == "deep");
    CHECK(text_in(third / "data") == "v3");
    std::filesystem::remove(third / "1.sav");                 // what he gave up does not come back
    CHECK_FALSE(std::filesystem::exists(player.install("v4") / "1.sav"));
}

TEST_CASE("a game comes back as it was last, also when the list of such games was out of reach then") {
    Updating player;
    const Path first = player.install("v1");
    write_text(first / "1.sav", "older"), write_text(first / "2.sav", "deep");
    player.uninstall();
    for (auto& file : std::filesystem::directory_iterator(first))
        std::filesystem::last_write_time(file, std::filesystem::last_write_time(file) - std::chrono::hours(1));
    // An empty optional stands for a list that could not be read. Taking it out and putting it
    // back later makes the uninstall in between go unlisted.
    auto list = std::exchange((*player.store.lock())->library->uninstalled, std::nullopt);
    write_text(player.install("v1") / "1.sav", "newer");
    player.uninstall();
    (*player.store.lock())->library->uninstalled = std::move(list);
    const Path again = player.install("v2");
    // Each file is settled by itself: 1.sav comes from the later, unlisted folder, and 2.sav from
    // the listed one, as the later folder never had it.
    CHECK(text_in(again / "1.sav") == "newer");
    CHECK(text_in(again / "2.sav") == "deep");
}

TEST_CASE("a game comes back as it was last, also when only an uninstall that left nothing was listed") {
    Updating player;
    // Nothing is written to this folder, so its uninstall leaves a list entry with no files of the
    // player behind it. That entry must not end the search for others.
    player.install("v1");
    player.uninstall();
    auto list = std::exchange((*player.store.lock())->library->uninstalled, std::nullopt);      // it is out of reach
    write_text(player.install("v1") / "1.sav", "deep");
    player.uninstall();
    (*player.store.lock())->library->uninstalled = std::move(list);
    CHECK(text_in(player.install("v2") / "1.sav") == "deep");
}

TEST_CASE("a save from a clock that ran ahead comes back, rather than one that an old version left") {
    Updating player;
    // Each install brings the save of the version before, which is then overwritten, so five
    // folders end up with five different saves.
    for (const std::string save : {"1", "2", "3", "4", "5"}) write_text(player.install("v" + save) / "1.sav", save);
    const Path last = (*player.store.lock())->library->find(player.game)->now.managed->current.root / "1.sav";
    // Two hours in the future. Dismissing such a time would bring back "4" or something older in
    // place of the real last save.
    std::filesystem::last_write_time(last, std::filesystem::last_write_time(last) + std::chrono::hours(2));
    player.uninstall();
    CHECK(text_in(player.install("v6") / "1.sav") == "5");
}

TEST_CASE("a disk that somebody else prepared puts nothing into a game") {
    Updating player;
    TemporaryFolder disk;
    const Path prepared = disk / "Tolvu Library/ares/release-1-1/dxgi.dll";
    std::filesystem::create_directories(prepared.parent_path());
    write_text(prepared, "foreign");
    player.install_on(disk.path);
    const Path root = player.install("v1");
    // Shows that the install went to the prepared disk. Without this, the check below would hold
    // for an install made elsewhere.
    REQUIRE(files::path_inside(disk.path, root));
    CHECK_FALSE(std::filesystem::exists(root / "dxgi.dll"));
}

TEST_CASE("a game comes back from another disk, and without its files while that is away") {
    Updating player;
    TemporaryFolder disk;
    player.install_on(disk.path);
    const Path root = player.install("v1");
    REQUIRE(files::path_inside(disk.path, root));
    write_text(root / "1.sav", "deep");
    player.uninstall();
    // From here on installs go to the app's own location, so the files have to cross from one
    // place to the other.
    REQUIRE(storage::set_default_location((*player.store.lock())->storage->locations, "app"));

    const Path library = disk / "Tolvu Library", away = disk / "away";
    SUBCASE("it is there") { CHECK(text_in(player.install("v2") / "1.sav") == "deep"); }
    SUBCASE("it is away") {
        std::filesystem::rename(library, away);
        CHECK_FALSE(std::filesystem::exists(player.install("v2") / "1.sav"));
        const std::string named = R"({"gameId":")" + player.game + R"("})";
        // Left without a closing quote on purpose of the match: anything below the old root is
        // accepted as well.
        const std::string told = R"("earlierFiles":")" + root.native();
        CHECK(player("game_library_storage", named).contains(told));
        std::filesystem::rename(away, library);
        // The disk being back changes nothing by itself. The files are fetched by the next
        // install, and the notice stays until then.
        CHECK(player("game_library_storage", named).contains(told));
        const Path next = player.install("v3");
        CHECK(text_in(next / "1.sav") == "deep");
        CHECK_FALSE(player("game_library_storage", named).contains("earlierFiles"));
        std::filesystem::remove(next / "1.sav");
        CHECK_FALSE(std::filesystem::exists(player.install("v4") / "1.sav"));
    }
    SUBCASE("it is away, and the game is played meanwhile") {
        std::filesystem::rename(library, away);
        write_text(player.install("v2") / "1.sav", "five seconds");
        std::filesystem::rename(away, library);
        // The save made meanwhile wins over the one from the returned disk, which is not brought
        // over it but is still named, so that the player can find it.
        CHECK(text_in(player.install("v3") / "1.sav") == "five seconds");
        CHECK(player("game_library_storage", R"({"gameId":")" + player.game + R"("})")
                  .contains(R"("earlierFiles":")" + root.native()));
    }
    // Runs after each of the subcases: the original on the other disk is still there, whether its
    // content was brought, overruled or later given up.
    CHECK(text_in(root / "1.sav") == "deep");
}

TEST_CASE("a game that was uninstalled twice comes back with what it had both times") {
    Updating player;
    const Path first = player.install("v1");
    write_text(first / "1.sav", "deep"), write_text(first / "2.sav", "older");
    player.uninstall();
    auto list = std::exchange((*player.store.lock())->library->uninstalled, std::nullopt);      // it is out of reach
    const Path second = player.install("v1");
    CHECK_FALSE(std::filesystem::exists(second / "1.sav"));
    SUBCASE("played meanwhile") { write_text(second / "2.sav", "newer"); }
    SUBCASE("not played") {}
    // Read from the disk, so the expectation at the end follows whichever subcase ran.
    const bool was_played = std::filesystem::exists(second / "2.sav");
    (*player.store.lock())->library->uninstalled = std::move(list);
    // The list is back before this uninstall, so the game is now listed with two folders, and the
    // later one does not push out the first.
    player.uninstall();

    const Path third = player.install("v1");
    CHECK(text_in(third / "1.sav") == "deep");
    CHECK(text_in(third / "2.sav") == (was_played ? "newer" : "older"));
}

TEST_CASE("of what several uninstalls left behind, the newest comes back") {
    Updating player;
    library::State& library = *(*player.store.lock())->library;
    Path newest;
    for (const std::string save : {"older", "newer", ""}) {
        // With the list away, the install does not bring the save of the round before, so each
        // folder has just what this round writes.
        auto list = std::exchange(library.uninstalled, std::nullopt);        // it is out of reach
        const Path root = player.install("v1");
        if (!save.empty()) write_text((newest = root) / "1.sav", save);
        if (list) library.uninstalled = std::move(list);
        else library.uninstalled = std::move(library::load_local_library(player.folder.path).value()->uninstalled);
        // The round without a save records the game once here and again in the uninstall. Neither
        // entry has a save, and "newer" must still be found behind them.
        if (save.empty()) (void)remember_uninstalled_game(library, *library.find(player.game));        // a try that was killed
        player.uninstall();
    }
    CHECK(text_in(player.install("v1") / "1.sav") == "newer");
    // Compared up to the parent, because the folder named is a sibling of the one that held
    // "newer" and has another name.
    CHECK(player("game_library_storage", R"({"gameId":")" + player.game + R"("})")
              .contains(R"("earlierFiles":")" + newest.parent_path().native()));             // of the older one
}

TEST_CASE("a game whose disk goes away while it is uninstalled stays in the library") {
    Updating player;
    TemporaryFolder disk;
    player.install_on(disk.path);
    const Path root = player.install("v1"), library = disk / "Tolvu Library", away = disk / "away";
    write_text(root / "ares.ini", "mine");
    files::interfere([&](files::Step step, const Path& path) {
        // Moves the disk away at the first removal inside the game. Later calls find nothing to
        // move, and std::rename reports that by its result, where the std::filesystem one would
        // throw through the hook.
        if (step == files::Step::remove && files::path_inside(root, path)) std::rename(library.c_str(), away.c_str());
        return files::Failure();
    });
    const std::string named = R"({"gameId":")" + player.game + R"("})";
    CHECK(player("uninstall_game", named).starts_with("! "));  // for its folder, or for a file that was being read
    // The hook refers to local variables and would move the disk again during the uninstall below,
    // so it is taken out first.
    files::interfere({});
    std::filesystem::rename(away, library);
    // This demands the usual answer for a removed game, which shows that the failed try left the
    // game in the library.
    player.uninstall();
    CHECK(text_in(player.install("v2") / "ares.ini") == "mine");
}

TEST_CASE("a game that left the library with all its files comes back with the player's, and one copy stays") {
    Updating player;
    const Path root = player.install("v1");
    write_text(root / "1.sav", "deep");
    const std::string named = R"({"gameId":")" + player.game + R"("})";
    std::optional<Path> copy;
    SUBCASE("taken out") {}
    SUBCASE("for a copy of the player's own") { copy = player.folder / "own.exe"; }
    SUBCASE("for another program beside it") { copy = root / "own.exe"; }
    if (copy) {
        const auto own = files::validate_windows_executable(write_program(*copy, "own"));
        const auto core = player.store.lock();
        REQUIRE(library::import_executable(*(*core)->library, player.game, "Ares", own.value()));
    }
    // An empty optional differs from any path, so the first two subcases remove the game here. In
    // the third, importing the other program has already replaced the installed game.
    if (copy != root / "own.exe") CHECK(player("remove_game", named) == "null");
    CHECK(text_in(player.install("v2") / "1.sav") == "deep");
    player.finish_leftovers();
    CHECK_FALSE(std::filesystem::exists(root));
}

TEST_CASE("settings that their game wrote anew in another spelling come back with it") {
    Updating player;
    const Path root = player.install("v1");
    std::filesystem::remove(root / "ares.ini");
    // On a file system that tells letter case apart this is a different name from the package's
    // ares.ini, though Windows programs treat the two as one. The content must land under the
    // package's spelling, without a twin beside it.
    write_text(root / "ARES.INI", "mine");
    player.uninstall();
    const Path next = player.install("v2");
    CHECK(text_in(next / "ares.ini") == "mine");
    CHECK_FALSE(std::filesystem::exists(next / "ARES.INI"));
}

TEST_CASE("a game that is played after it left the library brings its saves, and nothing of its old package") {
    Updating player;
    const Path root = player.install("v1");
    CHECK(player("remove_game", R"({"gameId":")" + player.game + R"("})") == "null");
    // Written after the game has left the library, so anything noted at that moment does not know
    // this file. The folder has to be looked at again on the next install.
    write_text(root / "1.sav", "deep");
    // The next package has "levels" and no "data". An old "data" would thus not be overwritten,
    // and has to be recognized as the old package's and left behind.
    player.data = "levels";
    const Path next = player.install("v2");
    CHECK(text_in(next / "1.sav") == "deep");
    CHECK(text_in(next / "levels") == "v2");
    CHECK_FALSE(std::filesystem::exists(next / "data"));
}

TEST_CASE("a game comes back with its saves while another game uses a file of it, which goes when that is over") {
    Updating player;
    const Path root = player.install("v1");
    write_text(root / "1.sav", "deep");
    const auto change_port = [&](const std::string& arguments) {
        const auto port = files::validate_windows_executable(write_program(player.folder / "port/Port.exe"));
        const auto core = player.store.lock();
        REQUIRE(library::import_executable(*(*core)->library, "custom-1", "Port", port.value()));
        REQUIRE(library::save_launch_options(*(*core)->library, "custom-1", arguments, ""));
    };
    // The other game now names a file inside the first game's folder among its arguments, which is
    // what keeps that file from being deleted.
    change_port("-iwad " + (root / "data").native());
    player.uninstall();
    bool comes_back = false;
    SUBCASE("installed again") { comes_back = true; }
    SUBCASE("gone for good") {}
    if (comes_back) CHECK(text_in(player.install("v2") / "1.sav") == "deep");
    player.finish_leftovers();
    // Leftovers were finished, yet the file in use stays. Once the arguments are emptied, the same
    // call removes it.
    CHECK(text_in(root / "data") == "v1");
    change_port("");
    player.finish_leftovers();
    CHECK_FALSE(std::filesystem::exists(root / "data"));
    // With a copy in the new install the old save goes. Without one it is the player's last, and
    // stays though the package's file beside it is gone.
    CHECK(std::filesystem::exists(root / "1.sav") == !comes_back);
}

TEST_CASE("what cannot come back with its game stays where it is, and the rest comes") {
    Updating player;
    const Path root = player.install("v1");
    std::filesystem::create_symlink("/", root / "link");
    // Windows would refuse a colon in a name and reserves "aux", but on this system both are
    // ordinary names and must come along like 1.sav.
    for (auto name : {"1.sav", "Autosave 12:30.sav", "aux.txt"}) write_text(root / name, "deep");
    player.uninstall();
    const Path again = player.install("v1");
    player.finish_leftovers();
    for (auto name : {"1.sav", "Autosave 12:30.sav", "aux.txt"}) {
        CHECK(text_in(again / name) == "deep");
        CHECK_FALSE(std::filesystem::exists(root / name));    // one copy is enough
    }
    // The link points to the root of the file system. It is neither followed nor copied, and
    // because it stays, the old folder is still named as one with earlier files.
    CHECK(files::is_link(root / "link"));
    const std::string told = player("game_library_storage", R"({"gameId":")" + player.game + R"("})");
    CHECK(told.contains(R"("earlierFiles":")" + root.native()));
    CHECK_FALSE(told.contains("areEarlierFilesAway"));
}

TEST_CASE("saves from a disk that was away come back although all other files came that can") {
    Updating player;
    TemporaryFolder disk;
    const Path first = player.install("v1");
    std::filesystem::create_symlink("/", first / "link");     // so the game stays listed as one that left
    for (auto name : {"1.sav", "2.sav"}) write_text(first / name, "older");
    player.uninstall();
    player.install_on(disk.path);
    const Path on_disk = player.install("v1");
    write_text(on_disk / "1.sav", "deep");
    // The file came with the install from the first folder. Its absence here has to count later,
    // also while this disk cannot be seen.
    std::filesystem::remove(on_disk / "2.sav");               // he gave that up
    player.uninstall();

    REQUIRE(storage::set_default_location((*player.store.lock())->storage->locations, "app"));
    const Path library = disk / "Tolvu Library", away = disk / "away";
    std::filesystem::rename(library, away);
    CHECK_FALSE(std::filesystem::exists(player.install("v1") / "1.sav"));
    std::filesystem::rename(away, library);
    // The link keeps an entry for the first folder, so this install must look past it to the
    // returned disk. The save comes from there, and the deleted 2.sav does not return from
    // anywhere.
    const Path again = player.install("v2");
    CHECK(text_in(again / "1.sav") == "deep");
    CHECK_FALSE(std::filesystem::exists(again / "2.sav"));
    std::filesystem::remove(again / "1.sav");
    CHECK_FALSE(std::filesystem::exists(player.install("v3") / "1.sav"));
}

TEST_CASE("what the player gave up stays gone, also when the list of such games was out of reach since") {
    Updating player;
    const Path first = player.install("v1");
    std::filesystem::create_symlink("/", first / "link");
    write_text(first / "1.sav", "older");
    player.uninstall();
    const Path second = player.install("v1");
    std::filesystem::remove(second / "1.sav");
    write_text(second / "2.sav", "deep");
    auto list = std::exchange((*player.store.lock())->library->uninstalled, std::nullopt);
    player.uninstall();
    (*player.store.lock())->library->uninstalled = std::move(list);
    // The restored list knows the first folder but not the second uninstall. Going by the list
    // alone would miss 2.sav and could bring back the 1.sav that was deleted since.
    const Path again = player.install("v2");
    CHECK(text_in(again / "2.sav") == "deep");
    CHECK_FALSE(std::filesystem::exists(again / "1.sav"));
}

TEST_CASE("a game that is uninstalled while its install still tidies up keeps the player's files") {
    Updating player;
    const Path first = player.install("v1");
    write_text(first / "1.sav", "deep");
    player.uninstall();
    Path second;
    std::atomic<bool> is_gone = false;
    {
        // Steps in when a file in the first folder is about to be removed, which is after its
        // content was copied to the second. The uninstall then runs in the middle of that tidying.
        const At at(files::Step::remove, 1, first, [&] {
            second = (*player.store.lock())->library->find(player.game)->now.managed->current.root;
            player.uninstall();
            is_gone = true;
            return files::Failure();
        });
        // Waiting for the job alone could end before the tidying reaches the hook. The flag makes
        // sure that the uninstall really happened, and is atomic as the hook may run on the
        // worker's thread.
        CHECK(player.install_error("v1", [&] { return is_gone.load(); }) == "");
    }
    CHECK(text_in(second / "1.sav") == "deep");
    CHECK(text_in(player.install("v1") / "1.sav") == "deep");
}

TEST_CASE("a game whose folder the player deleted can be installed anew") {
    Updating player;
    std::filesystem::remove_all(player.install("v1"));
    // The first round replaces a version whose folder is missing, the second updates the one just
    // installed.
    for (const std::string version : {"v1", "v2"}) CHECK(player.install_error(version) == "");
}

TEST_CASE("pausing an update stops the copy of the player's files") {
    Updating player;
    const Path root = player.install("v1");
    write_text(root / "large", "");
    // Six million bytes, copied in pieces of about a megabyte, so a copy that went on after the
    // pause would count well past two.
    std::filesystem::resize_file(root / "large", 6'000'000);
    player.project.publish("v2", make_zip({{"ares.exe", windows_program("v2")}, {"data", "v2"}}));
    const auto release = catalogue::fetch_latest_release(player.client, player.game).value();
    catalogue::ReleaseCache& releases = *(*player.store.lock())->releases;
    REQUIRE(releases.record(release));
    const std::string id = queue_game_install(**player.store.lock(), player.game, release.assets.at(0).id).value();
    int pieces = 0;                                           // of a megabyte
    files::interfere([&](files::Step step, const Path& path) {
        // The pause comes from inside the second write, so the copy is certain to be under way.
        // The hook counts only writes to this file.
        if (step == files::Step::write && path.filename() == "large" && ++pieces == 2)
            CHECK(control_job(*(*player.store.lock())->downloads, id, Action::pause, false));
        return files::Failure();
    });
    // An optional lets the test end the work at a chosen moment. The job was queued and the hook
    // set before, so no piece is missed.
    std::optional<Downloading> now(std::in_place, player.store, player.client);
    CHECK(soon([&] { return (*player.store.lock())->downloads->find(id)->status == Status::paused; }));
    // Counts the folders of the game's versions. A single one left means the half made folder of
    // v2 was cleared away after the pause.
    CHECK(soon([&] { return std::distance(std::filesystem::directory_iterator(root.parent_path()), {}) == 1; }));
    // The worker has to be gone before the hook is taken out and the counter is read, as the
    // counter is a plain int that the hook changes.
    now.reset();
    files::interfere({});
    CHECK(pieces == 2);
}
