/*
 * Drives the player's mod commands and the launcher's regular look at his mods against a local
 * service, with a game copy in a temporary profile. In Player, act sends a command as the page
 * would, look runs one round of the schedule, and play_copy and uninstall change which copy of the
 * game the library names. Commands and schedule share one store and one ChangeLock, so some tests
 * set them against each other. Results are read from the registry file, from the snapshot for the
 * page and from the mods folder, since these can differ. ClocksAhead moves the time, and faults
 * come from scripted replies or a hook on file steps.
 */
#include "mods/actions.h"
#include "base/clock.h"
#include "json/read.h"
#include "mods/install.h"
#include "mods/schedule.h"
#include "storage/state.h"
#include "support/installation.h"
#include "support/local_service.h"
#include "support/packs.h"
#include "support/profile.h"
#include "support/program.h"
#include "support/soon.h"
#include "workshop/download.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using support::Reply;
using mod_folder::uuid_of;
using namespace mods;

namespace {

const std::string sky = "tolvu-samples-evening_sky", stars = "tolvu-samples-first_stars";

// Has the game, and a service that offers the sample mods: the stars need the sky.
struct Player : Profile {
    // Uses the folder of the Profile base, and the client below uses this service's endpoints, so
    // the order of the members matters. The releases are found beside the test program through
    // /proc/self/exe, which works on Linux from whatever directory the tests are started.
    support::LocalService service{
        {.folder = folder.path,
         .releases = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "sample/releases"}};
    net::Client client{service.endpoints()};
    ChangeLock lock;
    files::Path root, mods;

    Player() {
        // The commands get the same client and lock that look passes on; with a lock of their own
        // they would not see each other's changes.
        states.add(client, lock);
        set_offline(false);
        play_copy("game");
    }
    // Which an install, an update or "Go back" puts in the place of the one before.
    void play_copy(const char* name, const char* version = "v1.2.2") {
        // Points root and mods at this copy, so files() follows it. Earlier folders stay on the
        // disk with their mods, and a later play_copy("game") finds them there. An absolute name
        // replaces the profile's folder, as operator/ does with absolute paths; the last test uses
        // that for another disk.
        root = folder / name, mods = root / "mods";
        const files::Path program = write_program(root / "Zelda64Raraduiled.exe");
        write_text(root / "portable.txt", "");
        REQUIRE(library::put_library_entry(*(*store.lock())->library, {
            .game_id = "zelda64", .title = "Zelda 64",
            .now = {.executable = program, .sha256 = sha256_hex(windows_program()),
                    .managed = {{.current = {.root = root, .executable = program, .version = version}}}}}));
    }
    // Takes away the library's entry alone: the game's folder and its mods stay, and root and mods
    // still point there.
    void uninstall() { REQUIRE(library::remove_game(*(*store.lock())->library, "zelda64")); }
    void look(std::stop_token stop = {}) { update_due_mods(store, client, lock, stop); }
    // The answer is "null" on success, or "! " and the message on failure. fmt writes a doubled
    // brace as one, so the page's JSON comes out with single braces.
    std::string act(const std::string& mod, std::string_view action) const {
        return (*this)("source_mod_action", fmt::format(R"({{"modId": "{}", "action": "{}"}})", mod, action));
    }
    // Reads the registry file anew on each call. standing() asks the running launcher instead,
    // which may know more than the file when that could not be written.
    Subscription entry(const std::string& mod) const {
        return load_subscription_registry(folder.path).value().entries[mod];
    }
    // What the page is told, in short.
    std::string standing(const std::string& mod) const {
        const auto told = json::read<Registry>((*this)("source_mod_snapshot")).value().entries[mod];
        // Gives texts such as "subscribed 1.0.0 installed -", with a dash for a version or an
        // error that is not there. The status is used as an index, so the table of names has to
        // keep the order of the enum.
        return fmt::format("{} {} {} {}", told.subscribed ? "subscribed" : "left", told.version.value_or("-"),
                           json::names<Status>[std::size_t(told.status)].text, told.error.value_or("-"));
    }
    // A missing mods folder counts as no files, since directory_iterator would throw on it. The
    // order of the files is unspecified, so tests that need the path of a certain mod take it
    // while that is the only one.
    std::vector<files::Path> files() const {
        std::vector<files::Path> found;
        if (files::kind_of(mods) == files::Kind::missing) return found;
        for (auto& file : std::filesystem::directory_iterator(mods))
            if (file.path().extension() == ".nrm") found.push_back(file.path());
        return found;
    }
};

// A build without the samples cannot run these tests, so each of them returns at once when this is
// false.
bool has_samples() { return find_supported_managed_mod(Reviewed(), sky).has_value(); }

}

TEST_CASE("a mod brings along what it needs, and what is needed stays") {
    if (!has_samples()) return;                               // a build for players
    Player player;
    CHECK(player.act(stars, "Subscribe") == "! Unknown mod action.");
    CHECK(player.act("other", "subscribe") == "! Choose a supported managed mod.");
    REQUIRE(player.act(stars, "subscribe") == "null");
    CHECK(player.files().size() == 2);
    for (auto& mod : {sky, stars}) {
        CHECK(player.entry(mod).subscribed);
        CHECK(player.entry(mod).status == Status::installed);
        CHECK(player.entry(mod).version == "1.0.0");
    }
    // Subscribing to the stars has subscribed the sky as well. It therefore needs an unsubscribe
    // of its own, which is refused until the stars are gone.
    CHECK(player.act(sky, "unsubscribe") == "! Remove the mods that require this package first: " + stars);
    CHECK(player.act(stars, "unsubscribe") == "null");
    CHECK(player.act(sky, "unsubscribe") == "null");
    CHECK(player.files().empty());
    CHECK(player.entry(sky).status == Status::unsubscribed);
}

TEST_CASE("an archive that is not the reviewed one leaves nothing, and the copy that worked stays") {
    if (!has_samples()) return;
    Player player;
    const Package package = find_supported_managed_mod(Reviewed(), sky)->managed.value();
    // The zeros have exactly the published length, so the digest has to give them away and not the
    // size.
    const std::string address = "GET " + package.archive_url, zeros(package.archive_bytes, '\0');
    player.service.script(address, Reply{200, zeros});
    const std::string changed = "The mod archive did not match its published size and SHA-256.";
    CHECK(player.act(sky, "subscribe") == "! " + changed);
    CHECK(player.files().empty());
    CHECK(player.entry(sky).status == Status::needs_attention);
    CHECK(player.entry(sky).error == changed);
    // The clock is ahead only while later lives, and each wait counts from the present, not from
    // the call before. After 61 minutes the failed mod still rests, at 26 hours it is fetched, and
    // the look at 28 hours comes just two hours after that and asks for nothing.
    const auto fetched_after = [&](std::chrono::minutes wait) {
        const ClocksAhead later(wait);
        const auto before = player.service.asked(address).size();
        player.look();
        CHECK(player.entry(sky).error == changed);
        return player.service.asked(address).size() - before;
    };
    CHECK(fetched_after(std::chrono::minutes(61)) == 0);      // by itself only once a day
    CHECK(fetched_after(std::chrono::hours(26)) == 1);
    CHECK(fetched_after(std::chrono::hours(28)) == 0);
    player.service.unscript(address);
    // A command from the player does not wait for that day to pass.
    CHECK(player.act(sky, "update") == "null");
    REQUIRE(player.files().size() == 1);

    const files::Path file = player.files()[0];
    const std::string content = text_in(file);
    player.service.script(address, Reply{200, zeros});
    CHECK(player.act(sky, "repair") == "null");               // nothing is wrong with it
    write_text(file, "changed");
    // The new archive has to prove good before the file is given up, so a failed repair leaves
    // even the changed content as it was.
    CHECK(player.act(sky, "repair") == "! " + changed);
    CHECK(text_in(file) == "changed");
    player.service.unscript(address);
    CHECK(player.act(sky, "repair") == "null");
    CHECK(text_in(file) == content);
}

TEST_CASE("a mod's broken file that stayed can be repaired, also while what it needs cannot be updated") {
    if (!has_samples()) return;
    Player player;
    REQUIRE(player.act(sky, "subscribe") == "null");
    const files::Path sky_file = player.files().at(0);
    REQUIRE(player.act(stars, "subscribe") == "null");
    // The sky's path is known from the time when it was alone, so the other file is that of the
    // stars. As it cannot be read, nobody can tell what it needs: it is kept when the stars are
    // left, and the sky may not go while it lies there.
    for (auto& file : player.files()) if (file != sky_file) write_text(file, "cannot be read");
    CHECK(player.act(stars, "unsubscribe") == "null");
    CHECK(player.entry(stars).status == Status::unsubscribed_local_copy_kept);
    CHECK(player.act(sky, "unsubscribe").starts_with("! Tolvu couldn’t check tolvu-"));

    // A readable mod with the sky's name, but not the bytes that were installed. Subscribing to
    // the stars stops at it, while their repair mends their own file only and leaves this one to
    // the sky's repair.
    const std::string other_sky = make_mod(mod_manifest("evening_sky"));
    write_text(sky_file, other_sky);
    CHECK(player.act(stars, "subscribe").starts_with("! A local file conflicts"));
    CHECK(player.act(stars, "repair") == "null");
    CHECK(text_in(sky_file) == other_sky);
    CHECK(player.act(sky, "repair") == "null");
    CHECK(player.act(stars, "unsubscribe") == "null");
    CHECK(player.act(sky, "unsubscribe") == "null");
    CHECK(player.files().empty());
}

TEST_CASE("a damaged pack keeps no other mod from coming back") {
    if (!has_samples()) return;
    Player player;
    REQUIRE(player.act(stars, "subscribe") == "null");
    // The damaged file is an .rtz, which files() does not count; the two found at the end are the
    // sky, back again, and the stars.
    write_text(mod_folder::pack_file(player.mods, uuid_of("a texture pack"), "rtz"), "damaged");
    std::filesystem::remove(mod_folder::pack_file(player.mods, uuid_of(sky), "nrm"));
    CHECK(player.act(sky, "update") == "null");
    CHECK(player.files().size() == 2);
}

TEST_CASE("subscribed mods are looked after once an hour, one at a time, and only while downloads may run") {
    if (!has_samples()) return;
    Player player;
    const auto look = [&] { player.look(); };
    look();
    CHECK(player.service.asked().empty());
    player.set_offline(true);
    // The command is refused, but the wish is recorded: the mod is queued, and a later look with
    // downloads allowed installs it.
    CHECK(player.act(sky, "subscribe") == "! Mod downloads are paused by your launcher settings.");
    CHECK(player.entry(sky).status == Status::queued);
    look();
    CHECK(player.entry(sky).status == Status::queued);
    player.set_offline(false);
    {
        // With both locks held here, the look returns without doing anything and the command is
        // refused. If either waited for a lock, this thread would wait for itself. The mod stays
        // queued for the next look.
        const auto change = player.lock.change.try_lock();
        const auto own = player.lock.player.try_lock();
        look();
        CHECK(player.act(sky, "update") == "! Another mod change is in progress. Retry shortly.");
    }
    CHECK(player.entry(sky).status == Status::queued);
    look();
    CHECK(player.entry(sky).status == Status::installed);
    // Right after the install nothing is due, so the count stays. A full hour later a single
    // question is asked, and no archive is fetched.
    const auto asked = player.service.asked().size();
    look();
    CHECK(player.service.asked().size() == asked);
    const ClocksAhead later(std::chrono::hours(1));
    look();
    CHECK(player.service.asked().size() == asked + 1);        // it has the newest version
}

TEST_CASE("mods follow the game's present copy, whichever that is") {
    if (!has_samples()) return;
    Player player;
    REQUIRE(player.act(stars, "subscribe") == "null");
    const std::string installed = "subscribed 1.0.0 installed -", comes = "subscribed - queued -";
    CHECK(player.standing(stars) == installed);

    // Without a game the subscription remains, but the version goes and the mod is queued again.
    // The other copy starts with an empty mods folder, so the next look installs both mods there.
    player.uninstall();
    CHECK(player.standing(stars) == comes);
    player.look();
    player.play_copy("other copy");
    CHECK(player.standing(sky) == comes);
    player.look();
    CHECK(player.files().size() == 2);
    CHECK(player.standing(sky) == installed);
    CHECK(player.standing(stars) == installed);

    REQUIRE(player.act(stars, "unsubscribe") == "null");
    REQUIRE(player.act(sky, "unsubscribe") == "null");
    CHECK(player.standing(sky) == "left - unsubscribed -");
    // The first copy still holds both mods from before, so the sky shows 1.0.0 although the player
    // has left it. Taking mods out needs no download, which is why the look can do it offline.
    player.play_copy("game");
    CHECK(player.standing(sky) == "left 1.0.0 unsubscribed -");
    player.set_offline(true);
    player.look();
    CHECK(player.files().empty());                            // the sky after the stars, which need it
    CHECK(player.standing(sky) == "left - unsubscribed -");
}

TEST_CASE("a mod that came back with the game after the player had left it is gone when he plays at once") {
    if (!has_samples()) return;
    Player player;
    REQUIRE(player.act(sky, "subscribe") == "null");
    player.play_copy("other copy");
    REQUIRE(player.act(sky, "unsubscribe") == "null");
    // This look deals with the other copy only, so the sky's file in the first one stays and is
    // there again after play_copy.
    player.look();
    player.play_copy("game");
    REQUIRE(player.files().size() == 1);
    const auto play = [&](const char* game) { take_out_left_mods(player.store, player.client, player.lock, game); };
    play("openttd");
    {
        // While the player's lock is taken, the call returns and leaves the file. It must not
        // wait, as the lock is held by this very thread.
        const auto own = player.lock.player.try_lock();       // what he does with a mod may take long
        play("zelda64");
    }
    CHECK(player.files().size() == 1);
    play("zelda64");
    CHECK(player.files().empty());
}

TEST_CASE("while nothing is due the registry alone is read, until the games have other mods") {
    if (!has_samples()) return;
    Player player;
    REQUIRE(player.act(sky, "subscribe") == "null");
    player.look();
    const files::Path records = player.mods / ".tolvu-workshop-v1", file = player.files().at(0);
    const auto asked = player.service.asked().size();
    std::filesystem::rename(records / uuid_of(sky), records / "elsewhere");       // nobody looks there
    player.look();
    CHECK(player.service.asked().size() == asked);
    std::filesystem::rename(records / "elsewhere", records / uuid_of(sky));

    // A file that has gone from the mods folder is noticed at the next look, without moving the
    // clock by an hour.
    std::filesystem::remove(file);
    player.look();
    CHECK(player.files().size() == 1);
}

TEST_CASE("a mod that only has to wait has not failed") {
    if (!has_samples()) return;
    Player player;
    const std::string comes = "subscribed - queued -",
                      old_game = "Update the game’s raradu build before installing this mod.";
    player.uninstall();
    CHECK(player.act(sky, "subscribe") == "! Install this game’s verified raradu build in your library first.");
    CHECK(player.standing(sky) == comes);
    // v1.1.9 is too old for the mod and v1.2.2 is not. The mod stays queued, with the reason
    // beside it, instead of needing attention, and the reason disappears as soon as the present
    // copy fits.
    player.play_copy("old game", "v1.1.9");
    player.look();
    CHECK(player.standing(sky) == "subscribed - queued " + old_game);
    player.play_copy("game");
    CHECK(player.standing(sky) == comes);
    player.look();
    CHECK(player.standing(sky) == "subscribed 1.0.0 installed -");

    // The hourly check is due now, but the ended client cannot make it. The entry keeps its
    // version and status and gets no error for that.
    const ClocksAhead later(std::chrono::hours(1));
    player.client.end();                                      // the launcher quits
    player.look();
    CHECK(player.standing(sky) == "subscribed 1.0.0 installed -");
}

TEST_CASE("a silent host holds up neither the player's next change nor offline mode") {
    if (!has_samples()) return;
    Player player;
    const std::string address = "GET " + find_supported_managed_mod(Reviewed(), sky)->managed->archive_url;
    // Subscribing offline queues the mod without a request, so the first question to the silent
    // host is the schedule's.
    player.set_offline(true);
    CHECK(player.act(sky, "subscribe") == "! Mod downloads are paused by your launcher settings.");
    player.set_offline(false);
    player.service.script(address, Reply{.fault = Reply::Fault::silent});
    // The count runs on through the whole test: 1 is the schedule's question, 2 and 3 are those of
    // the two updates. Waiting for it makes sure that a download is under way before something
    // disturbs it.
    const auto wait_for_question = [&](std::size_t count) {
        REQUIRE(soon([&] { return player.service.asked(address).size() >= count; }));
    };
    {
        // The thread is joined at the end of the block, so the look is over when the standing is
        // read. The command for the stars gets through although the host is silent, and the sky is
        // queued again without an error.
        const std::jthread schedule([&] { player.look(); });
        wait_for_question(1);
        CHECK(player.act(stars, "unsubscribe") == "null");
    }
    CHECK(player.standing(sky) == "subscribed - queued -");
    {
        const std::jthread settings([&] { wait_for_question(2), player.set_offline(true); });
        CHECK(player.act(sky, "update") == "! Mod downloads are paused by your launcher settings.");
    }
    CHECK(player.standing(sky) == "subscribed - queued -");
    player.set_offline(false);
    {
        // Here the download is ended by its name while the update waits for it in the main thread.
        // Unlike the two interruptions before, this one counts as a failure and is kept in the
        // entry.
        const std::jthread button([&] {
            wait_for_question(3);
            CHECK(player("end_operation", fmt::format(R"({{"name": "{}"}})", sky)) == "null");
        });
        CHECK(player.act(sky, "update") == "! The mod download was interrupted.");
    }
    player.look();                                            // it rests for an hour
    CHECK(player.service.asked(address).size() == 3);
    CHECK(player.standing(sky) == "subscribed - needs-attention The mod download was interrupted.");
}

TEST_CASE("what keeps a mod that is brought along out is told of that mod too") {
    if (!has_samples()) return;
    Player player;
    REQUIRE(player.act(stars, "subscribe") == "null");
    const files::Path file = mod_folder::pack_file(player.mods, uuid_of(sky), "nrm");
    // The sky is subscribed too, so the conflict over its file is answered to the update of the
    // stars and also written to the sky's own entry. After the sky's repair, one look clears the
    // error of the stars.
    write_text(file, "changed");
    const std::string conflict = std::string("! ") + mod_folder::files_conflict;
    CHECK(player.act(stars, "update") == conflict);
    CHECK(player.entry(sky).error == mod_folder::files_conflict);
    CHECK(player.act(sky, "repair") == "null");
    player.look();
    CHECK(player.standing(stars) == "subscribed 1.0.0 installed -");
}

TEST_CASE("a mod that came back and is required by another one stays, says so and costs nothing until that has gone") {
    if (!has_samples()) return;
    Player player;
    REQUIRE(player.act(sky, "subscribe") == "null");
    // A mod of the player's own, whose manifest below names evening_sky as a dependency. The
    // launcher has no subscription for it and knows of the need from the file alone.
    const files::Path own = player.mods / "owl.nrm";
    player.play_copy("other copy");
    REQUIRE(player.act(sky, "unsubscribe") == "null");
    player.play_copy("game");
    write_text(own, make_mod(mod_manifest("owl", "1.0.0", R"(, "dependencies": ["evening_sky"])")));
    player.look();
    CHECK(player.standing(sky) == "left 1.0.0 unsubscribed The owl requires this pack. Remove or update the dependent "
                                  "mods before retrying.");
    // If the second look wrote the same refusal again, the registry file would not look the same
    // afterwards.
    const auto registry = files::look_of(player.folder / "source-mods-v1.json");
    player.look();
    CHECK(files::look_of(player.folder / "source-mods-v1.json") == registry);

    std::filesystem::remove(own);
    player.look();
    CHECK(player.files().empty());
    CHECK(player.standing(sky) == "left - unsubscribed -");
}

TEST_CASE("a mod can be left when the player has a copy of the game of his own") {
    if (!has_samples()) return;
    Player player;
    REQUIRE(player.act(sky, "subscribe") == "null");
    // This is a copy of the entry; the store is unlocked at the end of the statement and locked
    // again to put the entry back. With managed empty the game is still in the library, but
    // unsubscribing leaves the files in its folder alone.
    auto own = *(*player.store.lock())->library->find("zelda64");
    own.now.managed.reset();
    REQUIRE(library::put_library_entry(*(*player.store.lock())->library, own));
    CHECK(player.act(sky, "unsubscribe") == "null");
    CHECK(player.entry(sky).status == Status::unsubscribed_game_absent_files_kept);
    CHECK(player.files().size() == 1);
}

TEST_CASE("while somebody else changes the game's mods, one that comes has to wait and has not failed") {
    if (!has_samples()) return;
    Player player;
    {
        // No install has made the mods folder yet, and the lock is taken in it. The lock ends with
        // the block, and the next look installs at once, so being kept waiting by others starts no
        // hour of rest.
        std::filesystem::create_directories(player.mods);
        const auto others = mod_folder::lock_activation(player.mods);
        CHECK(player.act(sky, "subscribe") == "! Another Workshop change is in progress. Retry shortly.");
    }
    CHECK(player.standing(sky) == "subscribed - queued -");
    player.look();
    CHECK(player.standing(sky) == "subscribed 1.0.0 installed -");
}

TEST_CASE("a mod that the player never asked for has no failure of its own") {
    if (!has_samples()) return;
    Player player;
    const Package package = find_supported_managed_mod(Reviewed(), sky)->managed.value();
    // The sky's archive is the broken one, but the sky is only being brought along and is not
    // subscribed yet. The error therefore goes to the stars, for which the player asked.
    player.service.script("GET " + package.archive_url, Reply{200, std::string(package.archive_bytes, '\0')});
    CHECK(player.act(stars, "subscribe").starts_with("! The mod archive did not match"));
    CHECK(player.entry(stars).error);
    CHECK_FALSE(player.entry(sky).error);
}

TEST_CASE("what a full disk does not take is remembered: a mod that failed rests for its hour") {
    if (!has_samples()) return;
    Player player;
    const Package package = find_supported_managed_mod(Reviewed(), sky)->managed.value();
    const std::string address = "GET " + package.archive_url;
    player.service.script(address, Reply{200, std::string(package.archive_bytes, '\0')});
    // Offline first, so that the subscription gets into the registry file while that can still be
    // written, and without a fetch. The failure that follows can then be kept in memory only.
    player.set_offline(true);
    player.act(sky, "subscribe");
    player.set_offline(false);
    // Refuses only writes to paths that contain source-mods, as the registry's does, so a download
    // still reaches the disk.
    files::interfere([](files::Step step, const files::Path& path) {
        const bool is_full = step == files::Step::write && path.native().contains("source-mods");
        return is_full ? std::make_error_code(std::errc::no_space_on_device) : files::Failure();
    });
    // Going by the file alone, each of the three looks would find a queued mod and fetch the
    // archive again; a single request shows that the failure was remembered.
    for (int i = 0; i < 3; ++i) player.look();
    files::interfere({});
    CHECK(player.service.asked(address).size() == 1);
    CHECK(player.standing(sky).starts_with("subscribed - needs-attention The mod archive did not match"));
    CHECK_FALSE(player.entry(sky).error);                     // the file knows nothing of it
    player.service.unscript(address);
    CHECK(player.act(sky, "update") == "null");
    CHECK(player.entry(sky).status == Status::installed);
}

TEST_CASE("a page can tell that a mod was refused for want of room on the disk") {
    if (!has_samples()) return;
    Player player;
    files::interfere([](files::Step step, const files::Path&) {
        return step == files::Step::write ? std::make_error_code(std::errc::no_space_on_device) : files::Failure();
    });
    // act() gives the message as text only; answer_to keeps the error itself, with the code that a
    // page can act on.
    const auto refused = answer_to(player.states, "source_mod_action",
                                   fmt::format(R"({{"modId": "{}", "action": "subscribe"}})", sky));
    // Taken off before the REQUIRE, which leaves the test at once if it fails and would let the
    // hook go on into the next test.
    files::interfere({});
    REQUIRE_FALSE(refused);
    CHECK(refused.error().code == "not_written");
}

TEST_CASE("while the game's disk is away, who wants a mod or a pack reads that it is to be connected") {
    if (!has_samples()) return;
    Player player;
    const TemporaryFolder disk;
    REQUIRE(storage::add_location((*player.store.lock())->storage->locations, disk.path));
    const files::Path library = disk / "Tolvu Library";
    // The absolute path puts this copy of the game on the other disk. Renaming the library's
    // folder then has the effect of unplugging the drive: the entry still names files that cannot
    // be found.
    player.play_copy((library / "zelda64/release-1").c_str());
    std::filesystem::rename(library, disk / "elsewhere");
    constexpr char away[] = "! This Tolvu library folder is unavailable. Reconnect the drive and try again.";
    CHECK(player.act(sky, "subscribe") == away);
    // Packs have a command of their own, which gets its reports here and has to give the same
    // answer as the one for mods.
    workshop::Reports reports;
    player.states.add(reports);
    const std::string pack = fmt::format(R"({{"listingId": "{0}", "publicationId": "{0}"}})",
                                         "00000000-0000-4000-8000-000000000001");
    CHECK(player("install_workshop_pack", pack) == away);
}
