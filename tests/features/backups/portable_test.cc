/*
 * Follows portable backups from the launcher's commands down to the archive itself. The first
 * tests carry a game between two players and back, then let the publisher misbehave, the game run
 * or the connection break while a backup is made. The last one takes a good archive apart, spoils
 * one thing at a time and expects the matching refusal. Commands that ask for a file get their
 * dialog's answer queued beforehand, and those that must be disturbed are begun first and their
 * answer collected later. Refusals start with "! " when they come through the launcher, but not
 * when the archive is opened directly.
 */
#include "archive/zip_writer.h"
#include "backups/portable_archive.h"
#include "base/digest.h"
#include "json/read.h"
#include "support/installation.h"
#include "support/keeper.h"
#include "support/runner.h"
#include "support/soon.h"
#include "support/zip.h"
#include <doctest/doctest.h>
#include <thread>

using namespace backups;

namespace {

// What an archive holds, to be changed and written again.
std::vector<ZipMember> members_of(const Path& path) {
    const auto zip = archive::Zip::open(*archive::Input::of(files::open(path).value())).value();
    std::vector<ZipMember> members;
    // Only name and content are carried over, so a rewritten archive gets the default for
    // everything else, such as whether a member is deflated.
    for (auto& entry : zip.entries())
        members.push_back({entry.raw_name, archive::read_rest(*zip.read(entry), entry.size).value()});
    return members;
}

// Changes one setting by sending back the whole set from the current snapshot, so the other
// settings keep their values.
void set(Keeper& player, const char* setting, json::Value value) {
    // Copied within the expression that parses the snapshot. A pointer into it would dangle once
    // the statement ends.
    auto settings = *json::read<json::Value>(player("snapshot")).value().find("preferences")->find("settings");
    std::get<json::Object>(settings)[setting] = std::move(value);
    CHECK(player("save_settings", fmt::format(R"({{"value":{}}})", json::compact(settings))) == "null");
}

}

TEST_CASE("a game and its saves travel to another computer") {
    Keeper player;
    if (!player.has_sample) return;
    // The capitals check that the extension is accepted in either case.
    const fs::path folder = player.current(), backup = player.home / "boats.TOLVU-PORTABLE";
    write_text(folder / "boats.sav", "9");
    // Not a save by its name, so it must stay out of the backup: the count below is 2, for
    // boats.sav and slots/1.SRM.
    write_text(folder / "notes.txt", "stays here");
    write_file(folder / "slots/1.SRM", "deep");
    // Five years back, so that a save dated by the moment of its restore cannot pass for one that
    // kept its date.
    const auto date = fs::file_time_type::clock::now() - std::chrono::hours(24 * 365 * 5);
    fs::last_write_time(folder / "boats.sav", date);
    CHECK(player.take_along(folder / "x.tolvu-portable") ==
          "! Choose a new backup file outside the game installation.");
    CHECK(player.take_along(backup) == "\"Verified the portable publisher files and 2 local saves.\"");
    // The same command that just succeeded is refused now, because the file exists and a backup is
    // not written over it.
    CHECK(player.take_along(backup) == "! Choose a new backup file outside the game installation.");

    Player other;
    // The answer to the file dialog has to be waiting before the command that opens the dialog.
    other.launcher->say(fmt::format(R"({{"dialog":"{}"}})", backup.native()));
    CHECK(other("restore_game_files") == "\"Restored Paper Boats from verified publisher files with 2 saves.\"");
    const auto found = other.wait_for([](auto&) { return true; });
    const fs::path program = std::get<std::string>(*found.find<json::Array>("entries")->at(0).find("executable"));
    // The second player's program comes from the backup, so its hash is compared with that of the
    // first player's copy.
    CHECK(files::sha256_file(program) == files::sha256_file(folder / program.filename()));
    CHECK(save_in(program.parent_path()) == "9");
    CHECK(std::chrono::abs(fs::last_write_time(program.parent_path() / "boats.sav") - date) < std::chrono::seconds(2));
    CHECK(text_in(program.parent_path() / "slots/1.SRM") == "deep");
    CHECK_FALSE(fs::exists(program.parent_path() / "notes.txt"));
    CHECK(other("verify_game", R"({"gameId":"paper-boats"})").contains(R"("missing":[],"changed":[])"));
    // One folder means that the restore left no working folder beside the installed game.
    CHECK(std::distance(fs::directory_iterator(other.data() / "games/paper-boats"), {}) == 1);

    // Where the game is played already, what is there stays within reach.
    write_text(folder / "boats.sav", "12");
    CHECK(player.restore(backup).starts_with("\"Restored Paper Boats"));
    // The restore brings back "9" as the current save, while the "12" played since stays in the
    // former version, where the rollback finds it.
    CHECK(save_in(player.current()) == "9");
    CHECK(player("rollback_game", R"({"gameId":"paper-boats"})") == "null");
    CHECK(save_in(player.current()) == "12");
}

TEST_CASE("a portable backup takes nothing but the reviewed package, when the player lets downloads run") {
    Keeper player;
    if (!player.has_sample) return;
    const auto library = library::load_local_library(player.data()).value();
    const auto& version = library->find("paper-boats")->now.managed->current;
    const std::string asked = "GET " + version.asset_url,
                      package = text_in(Player::sample_releases() / "tolvu-samples/paper-boats" / version.version /
                                        version.asset_name);
    const std::string different = "! The publisher returned a different file or size.";
    // One flipped bit keeps the size, so only the hash can tell this package from the right one.
    std::string changed = package;
    changed[500] ^= 1;
    // The first reply has the right bytes but the status for a part, which was not asked for. The
    // second is one byte too long, the third has the right size and wrong content, and the last
    // two break off or bring nothing.
    const std::pair<support::Reply, std::string> cases[] = {
        {{.status = 206, .body = package}, different},
        {{.body = package + "x"}, different},
        {{.body = changed}, "! A portable backup file failed SHA-256 verification."},
        {{.body = package, .fault = support::Reply::Fault::cut_off},
         "! The approved publisher archive could not be downloaded."},
        {{.fault = support::Reply::Fault::hangs_up}, "! The approved publisher archive could not be downloaded."},
    };
    for (auto& [reply, refusal] : cases) {
        player.service.script(asked, reply);
        CHECK(player.take_along(player.home / "x.tolvu-portable") == refusal);
    }
    // The player gives up on a publisher that has fallen silent.
    player.service.script(asked, {.body = package, .fault = support::Reply::Fault::stalls});
    // The cases above asked for the same address, so the wait below looks for a change in the
    // count and not for a first request.
    const std::size_t earlier = player.service.asked(asked).size();
    player.launcher->say(fmt::format(R"({{"dialog":"{}"}})", (player.home / "x.tolvu-portable").native()));
    const int backup = player.launcher->begin("back_up_portable_game", R"({"gameId":"paper-boats"})");
    // The operation is ended only after the request has arrived, so that the interruption meets
    // the download and not the preparations.
    REQUIRE(soon([&] { return player.service.asked(asked).size() != earlier; }));
    CHECK(player("end_operation", R"({"name":"work for paper-boats"})") == "null");
    CHECK(player.launcher->answer(backup) == "! The portable backup was interrupted.");

    player.service.unscript(asked);
    set(player, "offline", true);
    CHECK(player.take_along(player.home / "x.tolvu-portable") ==
          "! Portable backup needs an active download window to retrieve the reviewed publisher files.");
    // Looks back on every failed attempt above: none may leave a working file beside the
    // destination.
    for (auto& entry : fs::directory_iterator(player.home.path))
        CHECK(!entry.path().filename().native().starts_with("tolvu-"));
}

TEST_CASE("a portable backup waits while its game is played, and goes on where it was") {
    Keeper player;
    if (!player.has_sample) return;
    const StubRunner runner(Launcher::configuration(player.home));
    write_text(player.current() / "boats.sav", "12");
    set(player, "downloadLimitKib", 2000);
    player.launcher->say(fmt::format(R"({{"dialog":"{}"}})", (player.home / "x.tolvu-portable").native()));
    const int backup = player.launcher->begin("back_up_portable_game", R"({"gameId":"paper-boats"})");
    // Polls the launcher's report, since the backup goes on in the background and reaches each
    // stage in its own time.
    const auto works = [&](std::string_view so) { return soon([&] { return player("game_work").contains(so); }); };
    REQUIRE(works(R"("operation":"work for paper-boats")"));
    // The save "12" is 2 bytes long, so as long as 2 are done, none of the package has arrived.
    // Only after that is there something to resume.
    REQUIRE(soon([&] { return !player("game_work").contains(R"("done":2,)"); }));           // more than the save
    CHECK_FALSE(player("launch_game", R"({"gameId":"paper-boats"})").starts_with("!"));
    REQUIRE(works(R"("isWaiting":true)"));
    // Written after the backup has taken its copy, so "13" must not get into the archive. The end
    // of the test checks for "12".
    write_text(player.current() / "boats.sav", "13");
    // The running game is the reason for this refusal. Once it has stopped, the same command is
    // refused for another reason, because the portable backup still holds the library.
    CHECK(player.back_up(player.backup) == "! Close the tracked game before changing its files.");
    player("stop_game", R"({"gameId":"paper-boats"})");
    player.wait_for([](const json::Value& now) { return now.find<json::Array>("running")->empty(); });
    CHECK(player.back_up(player.backup) == "! Wait for the library storage operation to finish.");
    CHECK(player.launcher->answer(backup) == "\"Verified the portable publisher files and 1 local saves.\"");
    // The last request asks for a range, which shows that the download was continued and not begun
    // again.
    CHECK(player.service.asked().back().header("range").starts_with("bytes="));
    CHECK(player.restore(player.home / "x.tolvu-portable").starts_with("\"Restored Paper Boats"));
    CHECK(save_in(player.current()) == "12");
}

TEST_CASE("a portable backup goes on after its connection broke") {
    Keeper player;
    if (!player.has_sample) return;
    const auto library = library::load_local_library(player.data()).value();
    const auto& version = library->find("paper-boats")->now.managed->current;
    const std::string package = text_in(Player::sample_releases() / "tolvu-samples/paper-boats" / version.version /
                                        version.asset_name);
    // Answers according to the request: the first has no range and is cut off, and a later one
    // that asks for the rest gets it whole. A client that started over without a range would be
    // cut off again.
    player.service.script("GET " + version.asset_url, [&](const support::Asked& asked) {
        auto reply = support::file_reply(asked, package);
        if (asked.header("range").empty()) reply.fault = support::Reply::Fault::cut_off;
        return reply;
    });
    CHECK(player.take_along(player.home / "x.tolvu-portable") ==
          "\"Verified the portable publisher files and 0 local saves.\"");
}

TEST_CASE("only a whole portable backup of a reviewed build is opened") {
    Keeper player;
    if (!player.has_sample) return;
    write_text(player.current() / "boats.sav", "9");
    const Path good = player.home / "good.tolvu-portable", bad = player.home / "bad.tolvu-portable";
    REQUIRE(player.take_along(good).starts_with("\"Verified"));
    const auto members = members_of(good);
    // The cases below change members by their position, so the order is fixed here: package, save,
    // manifest, then the digest of the manifest.
    REQUIRE(members.size() == 4);
    CHECK(members[0].name == "publisher/0");
    CHECK(members[1].name == "saves/0");
    CHECK(members[2].name == portable_record);
    CHECK(members[3].content == text_of(sha256(members[2].content)));

    // Wraps a change to the manifest and renews its digest afterwards. Without that, every such
    // case would be refused for the digest before the changed value is looked at.
    const auto manifest = [&](auto change) {
        // The change is captured by copy, because the returned function outlives this call and its
        // parameter.
        return [&, change](std::vector<ZipMember>& members) {
            auto value = json::read<PortableManifest>(members[2].content).value();
            change(value);
            members[2].content = json::compact(value);
            members[3].content = text_of(sha256(members[2].content));
        };
    };
    const std::string unproven = "The portable manifest failed SHA-256 verification.",
                      unsupported = "This portable backup format is unsupported.",
                      unexpected = "A portable backup file has an unexpected format or size.",
                      save = "The portable backup contains an invalid save path.";
    using Members = std::vector<ZipMember>;
    using Manifest = PortableManifest;
    // Each case breaks one rule. The save "9" becomes "10" to break the recorded size, and "8" to
    // keep the size and break only the hash. The shortened hex digest is 32 characters, as long as
    // the real one, which is raw bytes.
    const std::pair<std::function<void(Members&)>, std::string> cases[] = {
        {[](Members& m) { m[3].content = sha256_hex(m[2].content).substr(0, 32); }, unproven},
        {[](Members& m) { m[2].content.replace(m[2].content.find("boats"), 5, "goats"); }, unproven},
        {[](Members& m) {
             // Puts an unknown key right after the opening brace and renews the digest, so the
             // refusal comes from reading the manifest.
             m[2].content.insert(1, "\"more\":1,");
             m[3].content = text_of(sha256(m[2].content));
         }, "The portable manifest is invalid."},
        {[](Members& m) { m.push_back({"readme.txt", "hello"}); },
         "The portable backup contains missing or unrecorded files."},
        {[](Members& m) { m[1].deflated = true; }, unexpected},
        {[](Members& m) { m[1].content = "10"; }, unexpected},
        {[](Members& m) { m[1].content = "8"; }, "A portable backup file failed SHA-256 verification."},
        {[](Members& m) { m[0].content[500] ^= 1; }, "A portable backup file failed SHA-256 verification."},
        {manifest([](Manifest& m) { m.format = "tolvu-portable-v2"; }), unsupported},
        {manifest([](Manifest& m) { m.package.root = "/games"; }), unsupported},
        {manifest([](Manifest& m) { m.package.digest = std::string(64, 'a'); }),
         "This download is on hold for distribution review."},
        {manifest([](Manifest& m) { m.saves[0].path = "config.ini"; }), save},
        {manifest([](Manifest& m) { m.saves[0].path = "slots\\1.sav"; }), save},
        {manifest([](Manifest& m) { m.saves[0].path = "../1.sav"; }), "Archive contains an unsafe Windows path."},
        {[&](Members& m) {
             // The second save is really there, with the right hash and size. Only its name is
             // wrong: it differs from boats.sav in nothing but capitals, and the two would be one
             // file on Windows.
             m.push_back({"saves/1", "9"});
             manifest([](Manifest& m) { m.saves.push_back({"BOATS.SAV", m.saves[0].sha256, 1}); })(m);
         }, save},
    };
    // Goes through the archive in the order of a restore and gives the first refusal, or nothing.
    // With a null target the contents are still checked.
    const auto said = [](const Path& path, const Path* target) {
        const auto read = [&]() -> Result<> {
            const auto backup = TRY(PortableArchive::open(path));
            TRY(backup.copy_publisher_files(files::always));
            return backup.copy_saves(files::always, target);
        }();
        return read ? "" : read.error().text;
    };
    for (auto& [change, refusal] : cases) {
        // A fresh copy of the good members, so that the changes do not add up from case to case.
        auto changed = members;
        change(changed);
        write_text(bad, make_zip(changed));
        CHECK(said(bad, nullptr) == refusal);
    }
    const Path target = player.home / "game";
    fs::create_directory(target);
    CHECK(said(good, &target) == "");
    // The first call put the save into the target, so the second finds a file in its place and
    // must refuse to write over it.
    CHECK(said(good, &target) == "A portable save conflicts with a publisher file.");
}
