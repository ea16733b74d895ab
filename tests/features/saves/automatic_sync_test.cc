/*
 * Drives the launcher, a stub program and a scripted cloud service together to check that saves
 * are synced around play. A test usually arranges three things per slot: the save here, the one in
 * the cloud and the base, which is the digest last agreed on. Play then fetches what is newer in
 * the cloud before the program starts, and changes here go up while it runs and after it ends.
 * Where both sides differ from the base, or there is none to compare with, nothing is overwritten
 * and the slot is reported as a conflict.
 */
#include "base/base64.h"
#include "base/clock.h"
#include "library/slot_owner.h"
#include "preferences/document.h"
#include "saves/device_sync.h"
#include "support/marine.h"
#include "support/runner.h"
#include "support/soon.h"
#include <algorithm>
#include <atomic>

using namespace saves;
using namespace std::chrono_literals;

namespace {

// The empty string none means no save: arrange then leaves the slot without a file, uploads
// nothing or clears the base, depending on the argument.
const std::string none, one = doom_save("one"), two = doom_save("two"), three = doom_save("three");
// Method and path together are the key under which the service scripts an answer and lists the
// requests it got.
const std::string uploads = "POST /api/cloud-saves/upload";

// A player whose saves are synced around play.
struct SyncedMarine : Marine {
    StubRunner runner{Launcher::configuration(home)};

    // Both switches are needed: the cloud saves themselves, and the sync of this device, which
    // some tests turn off again.
    SyncedMarine() {
        answer("configure", {{"enabled", true}});
        answer("set-device-sync", {{"enabled", true}});
    }
    // An answer that starts with "!" is a refusal. Waiting for the runner makes sure that the stub
    // program runs before a test writes its saves.
    void play() {
        const std::string pid = (*this)("launch_game", R"({"gameId":"freedoom-1"})");
        INFO(pid);
        REQUIRE_FALSE(pid.starts_with("!"));
        runner.started();
    }
    // Asks for a new status at each call and returns the digest of the slot's save, or an empty
    // string when the cloud has none.
    std::string in_cloud(Slot number) {
        const auto status = answer("status");
        for (auto& save : *status.find<json::Array>("saves"))
            if (save.find("slot")->whole() == number) return *save.find<std::string>("digest");
        return "";
    }
    // Waits for this very content, so a save that the cloud already holds satisfies it at once. To
    // prove that an upload took place, a test must use a save that differs from the one before.
    void wait_for_cloud(Slot number, const std::string& save) {
        REQUIRE(soon([&] {
            launcher->look(R"("later":1000)");                // each look at the saves comes at once
            return in_cloud(number) == sha256_hex(save);
        }));
    }
    // How things stand as if that had happened before: the save here, the one in the cloud, and the agreed one.
    void arrange(Slot number, const std::string& here, const std::string& cloud, const std::string& base) {
        // The cloud's copy goes first, since it is uploaded from the slot's own file. Only then is
        // the slot set to what should be here. With an empty cloud argument, a save that is
        // already in the cloud stays there.
        if (!cloud.empty()) {
            write_text(slot(number), cloud);
            answer("upload", upload(number, cloud));
        }
        std::filesystem::remove(slot(number));
        if (!here.empty()) write_text(slot(number), here);
        REQUIRE(soon([&] {                                    // the launcher may just write the same file
            Device device = read_device_sync(data(), key).value();
            // The upload above may have left its own traces in the device file. Forgetting what
            // was seen and setting the base by hand makes the state depend on the arguments alone.
            device.seen.clear();
            update_base_digest(device, number, base.empty() ? std::nullopt : std::optional(sha256_hex(base)));
            // A failed write makes soon try again from a fresh read, so that what the launcher
            // wrote in between is kept.
            return write_device_sync(data(), key, device).has_value();
        }));
    }
    // As another PC does that has the cloud's save.
    void save_elsewhere(Slot number, const std::string& save) {
        const auto status = answer("status");
        // Copies the latest status request, which the line above has just caused, and changes only
        // method, path and body. The rest of the request stays as the launcher sent it.
        support::Asked asked = service.asked("GET /api/cloud-saves/status").back();
        // The revision stays null for a slot without a cloud save. Otherwise it names the current
        // one, so the service takes this upload as its successor.
        json::Value revision = nullptr;
        for (auto& each : *status.find<json::Array>("saves"))
            if (each.find("slot")->whole() == number) revision = *each.find("revision");
        asked.method = "POST";
        asked.path = "/api/cloud-saves/upload";
        asked.body = json::compact(json::Object{{"accountKey", key}, {"gameId", "freedoom-1"}, {"slot", number},
                                                {"revision", revision}, {"contents", base64(save)}});
        REQUIRE(service.answer(asked).status == 200);
    }
    void wait_until_sent() {
        // Reads the file instead of asking for the status, so it can also be used while a status
        // request is being held up.
        REQUIRE(soon([&] { return text_in(data() / "save-slots-v1.json").contains(R"("hasUnsent": false)"); }));
    }
    // Returns one member of deviceSync as compact JSON text, so that tests can compare it or
    // search in it.
    std::string told(const char* field) { return json::compact(*answer("status").find("deviceSync")->find(field)); }
};

}

TEST_CASE("saves go up while the game runs and when it has ended, and are on the next PC before it starts there") {
    SyncedMarine player;
    player.play();
    write_text(player.slot(0), one);
    player.wait_for_cloud(0, one);
    // The file gets new content under its old time. Preparing it aside and renaming it over the
    // slot means that no look at the folder can catch the new content with a new time.
    const auto written = std::filesystem::last_write_time(player.slot(0));
    const auto aside = player.home / "save";                  // nobody sees it with another time
    write_text(aside, two);
    std::filesystem::last_write_time(aside, written);
    std::filesystem::rename(aside, player.slot(0));
    write_text(player.slot(5), one);
    // Once slot 5 has arrived, the saves have been looked at since the swap. Without this wait,
    // the check of slot 0 could pass just because it came too early.
    player.wait_for_cloud(5, one);
    CHECK(player.in_cloud(0) == sha256_hex(one));             // as long as the game runs, only what looks new is read
    write_text(player.slot(77), one);
    player.runner.end();
    // The end of the game makes up for the unchanged time: now the swapped content of slot 0 goes
    // up too, as does slot 77, written just before.
    player.wait_for_cloud(0, two);
    player.wait_for_cloud(77, one);

    // Clears the files and the bases here but leaves the cloud alone, as on a PC that has not had
    // these saves yet.
    for (Slot slot : {0, 77}) player.arrange(slot, none, none, none);
    player.play();
    CHECK(text_in(player.slot(0)) == two);
    CHECK(text_in(player.slot(77)) == one);
    player.runner.end();
    std::this_thread::sleep_for(100ms);                       // the program is gone, and is played again at once
    player.play();
    player.runner.end();
}

TEST_CASE("however the last game ended, only a save that the cloud has seen gives way to a newer one") {
    // The first three are the state before play, next is the step the status should announce, and
    // the last two are what the slot and the cloud hold after the launch and after the end.
    struct Case { std::string here, cloud, base, next, here_then, cloud_then; };
    const Case cases[] = {
        {two, one, one, "upload", two, two},                  // played offline, or the launcher was closed
        {one, none, none, "upload", one, one},
        {one, two, one, "download", two, two},                // played on another PC
        {none, two, one, "download", two, two},
        {two, one, none, "choose", two, one},                 // played on both
        {one, none, one, "choose", one, none},                // and taken out of the cloud
    };
    SyncedMarine player;
    json::Object next;
    for (Slot slot = 0; auto& each : cases) {
        player.arrange(slot, each.here, each.cloud, each.base);
        // The slot number is the row's position, so the rows are slots 0 to 5 and the expected
        // object has a key for each.
        next[std::to_string(slot++)] = each.next;
    }
    CHECK(player.told("next") == json::compact(json::Value(next)));
    player.play();
    for (Slot slot = 0; auto& each : cases) CHECK(text_in(player.slot(slot++)) == each.here_then);
    // The download into slot 2 replaced one, which must survive as the previous copy.
    CHECK(text_in(previous_copy_of(player.slot(2))) == one);
    player.runner.end();
    player.wait_for_cloud(1, one);                            // the last that goes up
    for (Slot slot = 0; auto& each : cases)
        CHECK(player.in_cloud(slot++) == (each.cloud_then.empty() ? "" : sha256_hex(each.cloud_then)));
    // The two uploads are slots 0 and 1, the rows marked upload. Slots 4 and 5 are the conflicts,
    // and both sides of them stay as they were.
    player.wait_for([&](auto&) { return player.told("last").find(R"("uploaded":2)") != std::string::npos; });
    CHECK(player.told("last").find(R"("conflicts":[4,5],"manual":false,"pending":false)") != std::string::npos);
}

TEST_CASE("whichever way a save came here from the cloud, the next one from another PC comes by itself") {
    SyncedMarine player;
    const auto put_here = [&](Slot slot, const std::string& revision) {
        // A restore must name what is in the slot now. An empty slot gives null instead of a
        // digest.
        const auto here = digest_of_slot(player.slot(slot)).value();
        player.answer("restore", {{"slot", slot}, {"revision", revision},
                                  {"localDigest", here ? json::Value(*here) : json::Value(nullptr)}});
    };
    // Without a base this slot would be a conflict. Taking the cloud's save makes that one the
    // base, so three from the other PC is then a plain download.
    player.arrange(0, two, one, none);                        // "Take the cloud's"
    put_here(0, player.listed("saves", "revision"));
    player.save_elsewhere(0, three);
    // Both sides hold the same save but no base is recorded. The status request inside
    // save_elsewhere lets the launcher see that they are equal before three replaces the cloud's
    // copy.
    player.arrange(1, one, one, none);                        // copied by hand, and seen to be equal
    player.save_elsewhere(1, three);
    player.arrange(2, two, one, one);                         // an older copy that the player wants back stays
    player.save_elsewhere(2, three);
    // This revision comes from the history and not from the current saves, so restoring it is no
    // agreement with the cloud. Slot 2 is therefore left to the player, and Play does not
    // overwrite it.
    put_here(2, player.listed("history", "revision"));
    CHECK(text_in(player.slot(2)) == one);
    player.arrange(3, one, three, one);                       // the service's clock was days ahead for a while
    Device device = read_device_sync(player.data(), player.key).value();
    // Puts the time seen for slot 3 three days ahead, 259,200,000 ms. The cloud's save must still
    // count as newer and be downloaded.
    device.seen[3] = now_unix_ms() + 1000ull * 60 * 60 * 24 * 3;
    REQUIRE(write_device_sync(player.data(), player.key, device));
    CHECK(player.told("next") == R"({"0":"download","1":"download","2":"choose","3":"download"})");
    player.play();
    for (auto& [slot, save] : {std::pair<Slot, const std::string&>{0, three}, {1, three}, {2, one}, {3, three}})
        CHECK(text_in(player.slot(slot)) == save);
    player.runner.end();
}

TEST_CASE("an earlier copy of the game comes back with older saves, and none takes the place of a newer one") {
    SyncedMarine player;
    // The launcher is stopped while the test edits the library on disk, and started again once the
    // new entry is stored.
    player.launcher.reset();
    auto library = library::load_local_library(player.data()).value();
    library::Entry entry = *library->find("freedoom-1");
    // Starts as a duplicate of the current version and is then pointed at its own folder,
    // release-0, which holds an older save in slot 0.
    library::InstalledVersion& earlier = entry.now.managed->previous.emplace_back(entry.now.managed->current);
    earlier.root.replace_filename("release-0");
    earlier.executable = earlier.root / "crispy-doom/crispy-doom.exe";
    earlier.restored_at = 1;
    copy_folder(entry.now.managed->current.root, earlier.root);
    write_text(slot_file_path(earlier.executable.parent_path(), 0), one);
    REQUIRE(put_library_entry(*library, std::move(entry)));
    player.start();
    // The current copy, the cloud and the base agree on two, so the disagreement below can come
    // from the rollback alone.
    player.arrange(0, two, two, two);
    player.play();
    player.runner.end();
    // Waits until the game is no longer listed as running before its files are changed by the
    // rollback.
    player.wait_for([](const json::Value& now) { return now.find<json::Array>("running")->empty(); });

    CHECK(player("rollback_game", R"({"gameId":"freedoom-1"})") == "null");
    // The slot now holds one, while cloud and base are two. By digests alone that looks like a new
    // save to upload, and it would replace the newer two, so the player is asked.
    CHECK(player.told("next") == R"({"0":"choose"})");
    player.play();
    player.runner.end();
    player.wait_for([&](auto&) { return player.told("last").find(R"("conflicts":[0])") != std::string::npos; });
    CHECK(player.in_cloud(0) == sha256_hex(two));
}

TEST_CASE("a service that lost the newest save does not put the one before in its place") {
    SyncedMarine player;
    // Some answers to uploads do not tell when the cloud got the save.
    const support::WebServer::Handler answer = [&](const support::Asked& asked) {
        // Takes its own script away so that the service really handles the upload, and puts it
        // back for the next one.
        player.service.unscript(uploads);
        support::Reply reply = player.service.answer(asked);
        player.service.script(uploads, answer);
        const auto time = reply.body.find("updatedAt");       // a refusal has none
        // Both words have nine letters, so the member updatedAt is renamed in place and the JSON
        // stays valid. Slot 1 then gets an answer without a time, slot 0 a normal one.
        if (asked.body.contains(R"("slot":1)") && time != reply.body.npos) reply.body.replace(time, 9, "otherwise");
        return reply;
    };
    // Writes both slots before waiting, so that the two saves go up in the same stretch of play.
    const auto save = [&](const std::string& content) {
        for (const Slot slot : {0, 1}) write_text(player.slot(slot), content);
        for (const Slot slot : {0, 1}) player.wait_for_cloud(slot, content);
    };
    for (const Slot slot : {0, 1}) player.arrange(slot, one, one, one);
    player.service.script(uploads, answer);
    player.play();
    save(three);
    // Kept from the moment when the cloud held three. Played back after two has gone up, it looks
    // like a service that has forgotten the newest save.
    const auto status = player.answer("status");              // of saves that went up in the same evening
    save(two);
    player.runner.end();
    player.wait_until_sent();

    player.service.script("GET /api/cloud-saves/status", {.body = json::compact(status)});
    // The slot and the base are both two and the cloud shows three, which by digests alone would
    // be a download. Slot 1 must come to the same result although its upload answers gave no time.
    CHECK(player.told("next") == R"({"0":"choose","1":"choose"})");
    player.play();
    for (const Slot slot : {0, 1}) CHECK(text_in(player.slot(slot)) == two);
    player.runner.end();
}

TEST_CASE("a silent service keeps the game waiting for seconds only, and changes nothing") {
    SyncedMarine player;
    // A download is due, so the launch has a reason to wait for the cloud.
    player.arrange(0, one, two, one);
    const std::string status = "GET /api/cloud-saves/status";
    player.service.script(status, {.fault = support::Reply::Fault::silent});
    const auto asked = player.service.asked(status).size();
    const int start = player.launcher->begin("launch_game", R"({"gameId":"freedoom-1"})");
    // The launch must have sent its own request before the time is moved on. Otherwise the jump
    // could pass before the waiting has begun.
    REQUIRE(soon([&] { return player.service.asked(status).size() > asked; }));
    player.launcher->look(R"("later":8000)");
    player.runner.started();
    CHECK_FALSE(player.launcher->answer(start).starts_with("!"));
    CHECK(text_in(player.slot(0)) == one);
    // The game starts without the sync, which is noted as pending.
    CHECK(read_device_sync(player.data(), player.key).value().last->pending);

    player.service.unscript(status);
    write_text(player.slot(1), three);                        // what is made meanwhile goes up all the same
    player.launcher->look(R"("later":15000)");
    // The arrival of slot 1 shows that the sync runs again, so the next check of slot 0 is
    // meaningful.
    player.wait_for_cloud(1, three);
    CHECK(text_in(player.slot(0)) == one);                    // the player may have it in use
    player.runner.end();
    player.wait_until_sent();
    // The old save here must not go up over the newer one in the cloud. The next Play fetches that
    // one.
    CHECK(player.in_cloud(0) == sha256_hex(two));
    player.play();
    CHECK(text_in(player.slot(0)) == two);
    player.runner.end();
}

TEST_CASE("after a nap, Play waits for the sign-in, and the last save does too") {
    SyncedMarine player;
    const auto sleep = [&] { player.launcher->look(R"("slept":32400000)"); };
    player.arrange(0, one, two, one);
    sleep();
    player.play();
    // That two is here shows that the launch waited for the sign-in and then synced, and did not
    // start with the old save.
    CHECK(text_in(player.slot(0)) == two);
    sleep();
    // Written after the second nap and just before the end, so its upload has to wait for the
    // sign-in as well.
    write_text(player.slot(0), three);
    player.runner.end();
    REQUIRE(soon([&] { return !player.ask("status").starts_with("!"); }));    // signed in again
    player.wait_for_cloud(0, three);
}

TEST_CASE("Play does not wait for the last game's uploads for ever, and syncs all the same") {
    SyncedMarine player;
    player.play();
    // Atomic because the handler reads it while the test changes it.
    std::atomic<bool> is_slow = true;
    player.service.script(uploads, [&](const support::Asked& asked) {
        soon([&] { return !is_slow; });
        return player.service.answer(asked);
    });
    write_text(player.slot(0), one);
    player.runner.end();
    // The upload must already hang in the handler when Play is pressed, or there would be nothing
    // to wait for.
    REQUIRE(soon([&] { return !player.service.asked(uploads).empty(); }));
    const int start = player.launcher->begin("launch_game", R"({"gameId":"freedoom-1"})");
    player.launcher->look(R"("later":8000)");
    player.runner.started();
    CHECK_FALSE(player.launcher->answer(start).starts_with("!"));
    // The script goes first, so that uploads arriving from now on are answered directly. Clearing
    // the flag then lets the held one finish.
    player.service.unscript(uploads);
    is_slow = false;
    write_text(player.slot(1), two);
    // Slot 1 goes up during the second game, so giving up the wait did not switch its sync off.
    player.wait_for_cloud(1, two);
    player.runner.end();
    player.wait_for_cloud(0, one);
}

TEST_CASE("a game that outlives its launcher is synced by the next one, and so are its last saves") {
    SyncedMarine player;
    player.play();
    // Replaces the launcher while the stub program keeps running, so the new one has to take up a
    // game that it did not start.
    player.start();
    write_text(player.slot(0), one);
    player.wait_for_cloud(0, one);
    player.launcher.reset();
    // The last save and the end of the game both happen while no launcher runs. The next one has
    // to find them out for itself.
    write_text(player.slot(0), two);
    player.runner.end();
    player.start();
    player.wait_for_cloud(0, two);
}

TEST_CASE("a save that waits for the service goes up, whatever becomes of the next game") {
    SyncedMarine player;
    const auto fail_uploads = [&] { player.service.script(uploads, {503, "{}"}); };
    // Plays one game that writes a single save, and returns when the launcher no longer lists it
    // as running. The exit code decides whether it ended well or crashed.
    const auto play = [&](Slot slot, const std::string& save, const char* exit_code) {
        player.play();
        write_text(player.slot(slot), save);
        player.runner.end(exit_code);
        player.wait_for([](const json::Value& now) { return now.find<json::Array>("running")->empty(); });
    };
    fail_uploads();
    play(0, one, "0");
    // The crash of the second game must not cancel the upload that the first still owes. That
    // survives the restart too, as sending shows.
    play(1, two, "1");
    player.start();
    CHECK(player.told("sending") == "true");
    player.service.unscript(uploads);
    player.wait_for_cloud(0, one);
    player.wait_until_sent();
    CHECK(player.told("sending") == "false");

    fail_uploads();
    play(2, three, "1");                                      // a game that crashed has no last upload of its own
    CHECK(player.told("sending") == "false");
    // The save is not lost: the status still plans its upload.
    CHECK(player.told("next") == R"({"2":"upload"})");
}

TEST_CASE("and when the sync is turned off and on again meanwhile") {
    SyncedMarine player;
    player.service.script(uploads, {503, "{}"});
    player.play();
    write_text(player.slot(0), one);
    player.runner.end();
    // One attempt has to fail first, so that something is waiting when the sync is turned off.
    REQUIRE(soon([&] { return !player.service.asked(uploads).empty(); }));
    player.answer("set-device-sync", {{"enabled", false}});
    // Moves the launcher's time on and then sleeps for a moment, to give a repeated attempt the
    // chance to run while the sync is off.
    const auto run_again = [&] { player.launcher->look(R"("later":60000)"), std::this_thread::sleep_for(300ms); };
    run_again();
    player.service.unscript(uploads);
    player.answer("set-device-sync", {{"enabled", true}});
    player.wait_for_cloud(0, one);
}

TEST_CASE("a save that goes up while somebody looks leaves nothing to choose") {
    const std::string look = "GET /api/cloud-saves/status";
    SyncedMarine player;
    player.arrange(0, one, one, one);
    player.play();
    write_text(player.slot(0), two);
    // Takes the answer before the upload, then lets the game end and the save go up, and returns
    // the outdated answer. The launcher therefore compares a cloud that still shows one with a
    // base that has moved on to two. The script is removed first, so it applies to a single
    // request.
    player.service.script(look, [&](const support::Asked& asked) {
        player.service.unscript(look);
        support::Reply before = player.service.answer(asked);
        player.runner.end();
        player.wait_until_sent();
        return before;
    });
    CHECK(player.told("next") == "{}");
}

TEST_CASE("what was saved on a journey goes up at home") {
    SyncedMarine player;
    const auto set_offline = [&](bool on) {
        // The setting is changed in the stored preferences while no launcher runs, so the next one
        // starts with it.
        player.launcher.reset();
        REQUIRE(preferences::load(player.data()).value()->change([&](auto& next) { next.settings.offline = on; }));
    };
    set_offline(true);
    player.launcher.emplace(player.home);
    // Tried again until the launcher accepts the offline launch.
    REQUIRE(soon([&] { return !player("launch_offline_game", R"({"gameId":"freedoom-1"})").starts_with("!"); }));
    player.runner.started();
    write_text(player.slot(0), one);
    player.runner.end();
    set_offline(false);
    player.start();
    player.wait_for_cloud(0, one);
}

TEST_CASE("what was saved while the service could not be reached goes up once it answers, also while the game runs") {
    SyncedMarine player;
    const char* ask = "HEAD /api/native";
    // The service hangs up on this request, so the launcher takes it for unreachable and the game
    // can be launched offline without the setting.
    player.service.script(ask, support::Reply{.fault = support::Reply::Fault::hangs_up});
    player.launcher.emplace(player.home);
    REQUIRE(soon([&] { return !player("launch_offline_game", R"({"gameId":"freedoom-1"})").starts_with("!"); }));
    player.runner.started();
    write_text(player.slot(0), one);
    player.service.unscript(ask);
    // The sign-in succeeds while the game runs. From then on its saves must go up, although it was
    // launched offline.
    REQUIRE(soon([&] { return player("native_auth_status").contains("signed-in"); }));
    player.wait_for_cloud(0, one);
    write_text(player.slot(0), two);
    player.runner.end();
    player.wait_for_cloud(0, two);
}

TEST_CASE("what was agreed on holds on another disk") {
    SyncedMarine player;
    player.arrange(0, one, one, one);
    const auto disk = player.home / "disk";
    std::filesystem::create_directory(disk);
    // Prepares the answer for the folder dialog that choose_library_storage opens.
    player.launcher->say(R"({"dialog":")" + disk.native() + R"("})");
    CHECK(player("choose_library_storage") == "null");
    const std::string move =
        R"({"gameId":"freedoom-1","location":")" + text_in(disk / "Tolvu Library/.tolvu-library") + R"("})";
    CHECK(player("move_library_game", move) == "null");
    // The move goes on in the background, so its state is polled until it is complete.
    REQUIRE(soon([&] {
        return player("game_library_storage", R"({"gameId":"freedoom-1"})").contains(R"("state":"complete")");
    }));
    player.launcher.reset();
    const auto library = library::load_local_library(player.data()).value();
    // The helper still points at the old folder. It gets the new one from the library, and the
    // check below makes sure that it is on the other disk.
    player.folder = library->find("freedoom-1")->now.executable.parent_path();
    REQUIRE(player.folder.native().starts_with(disk.native()));
    player.start();

    write_text(player.slot(0), two);
    // The base has to move along with the game. Without one, two here against one in the cloud
    // would have to be chosen by hand.
    CHECK(player.told("next") == R"({"0":"upload"})");
    player.play();
    player.runner.end();
    player.wait_for_cloud(0, two);
    player.wait_until_sent();
}

TEST_CASE("and in a repaired copy") {
    Player player;
    if (!player.install_sample()) return;
    // Loads the library anew at each call, so the wait below notices when the repair has switched
    // to a new folder.
    const auto root = [&] {
        return library::load_local_library(player.data()).value()->find("paper-boats")->now.managed->current.root;
    };
    const auto old = root();
    // Records an owner for the saves of the old copy, which the repair has to extend to the new
    // one.
    library::write_slot_owner(player.data(), {.account = "somebody", .folders = {old / "saves"}});
    CHECK(player("repair_game", R"({"gameId":"paper-boats"})").starts_with("\"download-"));
    REQUIRE(soon([&] { return root() != old; }));
    // The old folder stays in the record and the new one joins it.
    CHECK(library::read_slot_owner(player.data()).folders == std::set{old / "saves", root() / "saves"});
}

TEST_CASE("without automatic sync, Play asks the cloud nothing") {
    SyncedMarine player;
    // A download would be due here, so leaving the slot alone is a result of the switch.
    player.arrange(0, one, two, one);
    player.answer("set-device-sync", {{"enabled", false}});
    const auto asked = player.service.asked().size();
    player.play();
    CHECK(text_in(player.slot(0)) == one);
    player.runner.end();
    // Kept in a variable so that both iterators belong to the same list. The ones before asked are
    // skipped, as arrange made cloud requests of its own.
    const auto all = player.service.asked();
    CHECK(std::ranges::none_of(all.begin() + std::ptrdiff_t(asked), all.end(),
                               [](auto& each) { return each.path.starts_with("/api/cloud-saves"); }));
}

TEST_CASE("an upload whose answer was lost is no conflict, also when the player has saved again") {
    SyncedMarine player;
    // The service stores the save but hangs up instead of answering, once. The cloud then has it,
    // while the launcher cannot know.
    const auto lose_answer = [&] {
        player.service.script(uploads, [&](const support::Asked& asked) {
            player.service.unscript(uploads);
            player.service.answer(asked);
            return support::Reply{.fault = support::Reply::Fault::hangs_up};
        });
    };
    player.play();
    lose_answer();
    write_text(player.slot(0), one);
    player.wait_for_cloud(0, one);
    lose_answer();
    write_text(player.slot(1), one);
    player.wait_for_cloud(1, one);
    // Now the slot holds two and the cloud one, with no confirmed base between them. The launcher
    // must recognise one as its own upload, or this would be a conflict.
    write_text(player.slot(1), two);
    player.runner.end();
    player.wait_for_cloud(1, two);
    player.wait_until_sent();
    CHECK(player.told("last").contains(R"("conflicts":[],"manual":false,"pending":false)"));

    player.play();                                            // and none when the launcher ends before the answer
    lose_answer();
    write_text(player.slot(1), one);
    player.wait_for_cloud(1, one);
    // The launcher ends with the answer still missing, so the next one needs a lasting record of
    // what was sent to accept three as its successor.
    player.launcher.reset();
    write_text(player.slot(1), three);
    player.start();
    player.wait_for_cloud(1, three);
    player.runner.end();
}

TEST_CASE("the game goes on from the save in the cloud that the player chose") {
    SyncedMarine player;
    // The save here equals the base and the cloud has another, so a plain Play would download it.
    // The test takes the explicit way through resume instead.
    player.arrange(23, two, one, two);
    const json::Value revision = player.listed("saves", "revision");
    // The arguments are what the player saw when choosing: the save here, the cloud's revision and
    // the content of that revision. A mismatch in one of them refuses the request.
    const auto resume = [&](const std::string& here, json::Value wanted, const std::string& seen) {
        return player.ask("resume", {{"slot", 23}, {"revision", std::move(wanted)}, {"localDigest", sha256_hex(here)},
                                     {"digest", sha256_hex(seen)}});
    };
    CHECK(resume(two, nullptr, one) == "! Choose a current cloud save.");
    CHECK(resume(two, revision, two) == "! The selected cloud save could not be verified.");
    CHECK(resume(one, revision, one) == "! The local save changed. Refresh to compare the current versions.");
    // None of the refusals has touched the slot.
    CHECK(text_in(player.slot(23)) == two);

    const std::string answer = resume(two, revision, one);
    CHECK(answer.ends_with(R"("previousLocalCopy":true,"restored":true,"slot":23})"));
    // The chosen slot is passed to the program, so that it loads the save directly.
    CHECK(player.runner.started().find("crispy-doom.exe\n-iwad\nfreedoom1.wad\n-loadgame\n23\n\n") != std::string::npos);
    CHECK(text_in(player.slot(23)) == one);
    CHECK(text_in(previous_copy_of(player.slot(23))) == two);
    // The digests fit this time, but the game is running, and its files must not be replaced under
    // it.
    CHECK(resume(one, revision, one) == "! Close the tracked game before changing its files.");
    write_text(player.slot(23), two);
    // The resumed save became the base, so the next save in this slot goes up as its successor.
    player.wait_for_cloud(23, two);
    player.runner.end();
}
