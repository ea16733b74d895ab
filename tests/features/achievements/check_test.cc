#include "achievements/check.h"
#include "achievements/progress.h"
#include "base/clock.h"
#include "base/workers.h"
#include "catalogue/achievements.h"
#include "library/document.h"
#include "support/desktop.h"
#include "support/installation.h"
#include "support/local_service.h"
#include "support/profile.h"
#include "support/saves.h"
#include "support/soon.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace achievements;
using support::LocalService;

namespace {

constexpr const char* mania = "sonic-mania-decompilation";

// The file of a game that has given the player these of its own achievements.
std::string awards(std::initializer_list<int> reached) {
    // Achievement n is the byte at 4 * n in a file of 1024 bytes, so number 17 sets byte 68.
    std::string save(1024, '\0');
    for (int one : reached) save[4 * one] = 1;
    return save;
}

// A profile with a service, a client and a folder for saves. The service is declared before the
// client because the client is built from its endpoints. The core pointer is used without holding
// the lock, which works only while no other thread changes the state being read.
struct Playing : Profile {
    LocalService service{{folder.path}};
    net::Client client{service.endpoints()};
    TemporaryFolder saves;
    Core* core = &**store.lock();                             // nothing else uses it while a test looks

    // Cases that expect requests must go online themselves.
    Playing() { set_offline(true); }
    void check() { run_progress_check(store, {}); }
    const GameProgressStatus& status(const char* game = mania) const { return core->progress->statuses->at(game); }
    // This throws while the game has no entry, so tests that expect an empty journal look at the
    // whole map instead.
    const std::map<std::string, Unlock>& unlocked() const { return core->progress->journal->unlocked.at(mania); }
    // Asks for the snapshot by command, as a page would, and turns a missing warning into an empty
    // text.
    std::string warning() const {
        const auto snapshot = json::read<json::Value>((*this)("snapshot")).value();
        const auto* text = snapshot.find<std::string>("warning");
        return text ? *text : "";
    }
};

}

TEST_CASE("a chosen folder with a save shows what the player has reached, and still does after a restart") {
    Playing player;
    player.check();
    CHECK(player.core->progress->statuses->empty());

    REQUIRE(set_progress_source(player.store, mania, player.saves.path));
    player.check();
    CHECK(player.status().message ==
          "Waiting for this game's save files. Choose its save folder if it uses another location.");
    // Two files match by name, but the one with four bytes cannot be read, hence two found and one
    // readable.
    write_file(player.saves / "slot/Achievements.bin", awards({0, 17}));
    write_file(player.saves / "Achievements.bin", "half");
    player.check();
    CHECK(player.status().message == "Tracking 1 readable save file.");
    CHECK(player.status().files_found == 2);
    CHECK(player.status().source == player.saves.path);
    CHECK(player.status().goal_progress.at("auto-native-17") == 1);
    CHECK(player.status().goal_progress.at("auto-native-1") == 0);
    REQUIRE(player.unlocked().size() == 2);
    const Unlock first = player.unlocked().at("auto-native-0");
    // The evidence is the digest of the whole save file, not of the single achievement.
    CHECK(first.save_sha256 == sha256_hex(awards({0, 17})));

    // Number 17 is gone from the save and number 1 is new. The journal adds without taking away,
    // so 0, 1 and 17 make three, and 0 keeps the digest of the save that first showed it.
    write_file(player.saves / "slot/Achievements.bin", awards({0, 1}));          // another game was begun
    player.check();
    CHECK(player.unlocked().size() == 3);
    CHECK(player.unlocked().at("auto-native-0").save_sha256 == first.save_sha256);
    // Loading from disk gives what a restarted program would know.
    CHECK(load_journal(player.folder.path).value()->unlocked.at(mania).size() == 3);

    // Without a source the status goes, but what was reached stays in the journal.
    REQUIRE(set_progress_source(player.store, mania, std::nullopt));
    player.check();
    CHECK(player.core->progress->statuses->empty());
    CHECK(player.unlocked().size() == 3);
}

TEST_CASE("saves that do not tell from which game they are count only where no other game can be") {
    Playing player;
    // One game is a program somewhere on the disk, the other a managed installation. Both hold a
    // UData.bin, which does not name its game, so the first needs a folder bound by the player
    // while the managed one counts as it is.
    const auto own = player.saves / "Sonic", managed = player.saves / "managed";
    write_file(own / "UData.bin", std::string(768, '\0'));
    REQUIRE(put_game(*player.core->library, "sonic-cd-rsdkv3", std::nullopt, own / "sonic.exe"));
    REQUIRE(put_game(*player.core->library, "sonic-the-hedgehog-rsdkv4",
                     library::ManagedInstallation{install(managed, "v1", 1, {"game.exe"})}));
    // The explicit length 4 keeps the zero bytes after the d, which a plain C string would lose.
    // With 764 more the file has the same 768 bytes as the other one.
    write_file(managed / "UData.bin", std::string("d\0\0\0", 4) + std::string(764, '\0'));
    player.check();
    CHECK(player.status("sonic-cd-rsdkv3").message ==
          "Bind this game's own save folder. This shared engine format does not include a game-identity header.");
    CHECK(player.status("sonic-cd-rsdkv3").files_found == 0);
    CHECK(player.core->progress->journal->unlocked.at("sonic-the-hedgehog-rsdkv4").contains("auto-native-count-1"));
}

TEST_CASE("every game's saves are read, and among games with one format only its own") {
    Playing player;
    for (auto& series : catalogue::achievement_registry().series) {
        if (!series.has_reader()) continue;
        std::string name = series.adapter->patterns[0];
        // Turns the first pattern into a real file name: a star becomes 1, so save*.dat would give
        // save1.dat.
        if (const auto star = name.find('*'); star != name.npos) name.replace(star, 1, "1");
        // The sample save is picked by adapter alone. Games that share an adapter therefore get
        // the same file, which can belong to just one of them.
        write_file(player.saves / series.game_id / name, saves_made_up::good(series.adapter->id));
        REQUIRE(set_progress_source(player.store, series.game_id, player.saves / series.game_id));
    }
    player.check();
    std::set<std::string> of_others;
    // A game either has its one valid file or must say that the save is another game's. Of the 24
    // statuses four are of the second kind, so 20 games were read. A new reader in the catalogue
    // changes these numbers.
    for (auto& [game, status] : *player.core->progress->statuses) {
        if (status.valid_files == 1) continue;
        CHECK(status.message == "This save does not contain progress for the selected game.");
        of_others.insert(game);
    }
    CHECK(player.core->progress->statuses->size() == 24);
    CHECK(of_others == std::set<std::string>{"jak-3-opengoal", "jak-ii-opengoal", "tomb-raider-i-trx",
                                             "tomb-raider-iii-trx"});
}

TEST_CASE("a check that is broken off changes nothing, and the next one goes on") {
    Playing player;
    REQUIRE(set_progress_source(player.store, mania, player.saves.path));
    write_file(player.saves / "Achievements.bin", awards({3}));
    std::stop_source ended;
    // The stop is requested before the check begins, so even a save that is ready to be read must
    // leave the journal empty.
    ended.request_stop();
    run_progress_check(player.store, ended.get_token());
    CHECK(player.core->progress->journal->unlocked.empty());
    // With the flag set the check leaves without looking. Whoever sets it must clear it again, or
    // later checks would find nothing either.
    player.core->progress->is_checking = true;                // somebody else looks
    player.check();
    CHECK(player.core->progress->journal->unlocked.empty());
    player.core->progress->is_checking = false;
    player.check();
    CHECK(player.unlocked().contains("auto-native-3"));
}

TEST_CASE("an achievement that cannot be written down is no achievement yet") {
    Playing player;
    REQUIRE(set_progress_source(player.store, mania, player.saves.path));
    write_file(player.saves / "Achievements.bin", awards({3}));
    // Makes each flush fail as if the disk were full and lets the other steps go on. The hook
    // stays in force until it is replaced by an empty one, which has to happen before the check
    // that should succeed.
    files::interfere([](files::Step step, auto&) {
        return step == files::Step::flush ? std::make_error_code(std::errc::no_space_on_device) : files::Failure();
    });
    player.check();
    files::interfere({});
    // The journal in memory must not run ahead of the file, or the player would see an achievement
    // that is gone after a restart.
    CHECK(player.core->progress->journal->unlocked.empty());
    CHECK(player.warning() == "Could not flush local data.");
    // The save has not changed, yet the unlock is found again and written this time, and the
    // warning goes away by itself.
    player.check();
    CHECK(player.unlocked().size() == 1);
    CHECK(player.warning().empty());
}

TEST_CASE("the account is told of every achievement once, fifty at a time, and again after a while when it cannot be") {
    Playing player;
    player.set_offline(false);
    // Puts the whole catalogue into the journal without any save files, so that there is more than
    // one batch to send.
    REQUIRE(player.core->progress->journal.change([](Journal& next) {
        for (auto& series : catalogue::achievement_registry().series)
            for (auto& one : series.achievements)
                next.unlocked[series.game_id][one.id] = {1, series.adapter->id, 1, std::string(64, 'a')};
    }));
    player.check();
    CHECK(player.service.asked().empty());                    // whoever looks at saves waits for no answer
    // The service keeps its requests, so the list grows over the test. A size that stays the same
    // means that the last call sent nothing.
    const auto told = [&] {                                   // how many, in each request since the start
        sync_automatic_achievements(player.store, player.client);
        std::vector<std::size_t> counts;
        for (auto& asked : player.service.asked()) {
            const auto body = json::read<json::Value>(asked.body).value();
            counts.push_back(body.find<json::Array>("observations")->size());
        }
        return counts;
    };
    // The first failure starts a pause, and the call that follows at once stays silent.
    player.service.script("POST /api/collectibles/progress-sync", {500, "{}"});
    CHECK(told() == std::vector<std::size_t>{50});
    CHECK(player.core->progress->sync.message ==
          "Automatic achievements are saved locally. Cloud sync will retry while connected.");
    CHECK(told().size() == 1);
    {
        // The second try goes out at 31 seconds and fails too. A pause of 60 seconds from there
        // ends at about 91, so 90 is still too early and 92 is late enough.
        const ClocksAhead later(std::chrono::seconds(31));
        CHECK(told().size() == 2);
    }
    {
        const ClocksAhead later(std::chrono::seconds(90));
        CHECK(told().size() == 2);                            // the pause has doubled
    }
    player.service.script("POST /api/collectibles/progress-sync", {200, "{}"});
    const ClocksAhead later(std::chrono::seconds(92));
    for (int i = 0; i < 5; ++i) told();
    // The first two requests are the failed tries with the same 50. What follows is 50 + 50 + 50 +
    // 11 = 161 achievements, one request for each call, and the calls left over find nothing to
    // send.
    CHECK(told() == std::vector<std::size_t>{50, 50, 50, 50, 50, 11});
    CHECK(player.core->progress->sync.message == "Automatic achievements synced to your connected account.");
    // The body is compared as text, so the order of its fields counts as well.
    CHECK(player.service.asked()[0].body.starts_with(
        R"({"observations":[{"achievementId":"auto-all-remains","adapterId":"2ship-json","adapterVersion":1,)"));

    // Another token stands for another connection, which has been told nothing yet, so the next
    // call sends a seventh request.
    player.core->sessions->account->token = std::string(64, 'c');
    CHECK(told().size() == 7);
}

TEST_CASE("what is found while saves are watched reaches the account") {
    Playing player;
    player.set_offline(false);
    REQUIRE(set_progress_source(player.store, mania, player.saves.path));
    write_file(player.saves / "Achievements.bin", awards({3}));
    Worker watch;
    // The watch runs on its own thread, so the test waits for the first request instead of
    // expecting it at once.
    watch.start("watch", [&](std::stop_token stop) { watch_progress(player.store, player.client, stop); });
    CHECK(soon([&] { return !player.service.asked().empty(); }));
    watch.stop();
    // Counted after the stop, so that it covers the whole run: one achievement makes one request,
    // however often the folder was looked at.
    REQUIRE(player.service.asked().size() == 1);
    CHECK(player.service.asked()[0].body.contains("auto-native-3"));
}

TEST_CASE("the player chooses a folder of saves, and takes it back") {
    Playing player;
    Desktop desktop;
    player.states.add(*desktop.shell, player.client);
    // Answers of a command that begin with an exclamation mark are refusals, and "null" is success
    // with nothing to tell.
    const auto choose = [&](std::string game, const char* reset = "false") {
        return player("choose_progress_source", fmt::format(R"({{"gameId":"{}","reset":{}}})", game, reset));
    };
    CHECK(choose("devilutionx") == "! This game does not yet have a reviewed automatic progress reader.");
    // Taking back a folder that was never chosen is no error, and the journal file is written all
    // the same.
    CHECK(choose(mania, "true") == "null");
    CHECK(std::filesystem::exists(player.folder / "automatic-progress-v1.json"));

    const auto bind = [&](const files::Path& folder) {
        const auto bound = set_progress_source(player.store, mania, folder);
        return bound ? "" : bound.error().text;
    };
    write_text(player.saves / "file", "");
    std::filesystem::create_directory_symlink(player.saves.path, player.saves / "link");
    CHECK(bind(player.saves / "missing") == "Choose a readable local save folder.");
    CHECK(bind(player.saves / "file") == "Choose a regular local save folder, rather than a link.");
    CHECK(bind(player.saves / "link") == "Choose a regular local save folder, rather than a link.");
    // The trailing dot names the folder behind the link rather than the link, so it is accepted.
    // What gets stored is the real path, without the link in it.
    CHECK(bind(player.saves / "link/.") == "");
    CHECK(player.core->progress->journal->sources.at(mania) == player.saves.path);
    CHECK(player("check_game_progress") == "null");
}
