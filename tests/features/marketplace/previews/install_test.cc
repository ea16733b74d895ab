/*
 * Runs private previews through installation, verification, repair and play, and checks both the
 * answers and the folders left on disk. Season plays the service: it publishes a build, lets a
 * test change the recipe, and can step in before an answer or script the reply itself. Tester is
 * the launcher that asks it, signed in to an account. A case publishes first and keeps the Target,
 * which stays as it was when the service's recipe changes; many checks rest on that difference.
 */
#include "marketplace/previews/install.h"
#include "downloads/speed_limit.h"
#include "support/killed.h"
#include "support/soon.h"
#include "tester.h"

using namespace previews;

namespace {

std::vector<ZipMember> kites(std::string_view wind = "calm") {
    return {{"bin/Kites.exe", windows_program("kites")}, {"bin/wind.txt", std::string(wind)},
            {"data/sky.pak", std::string(200'000, 's'), true}};
}

// installedBytes is the sum of the unpacked contents of kites(), so this fits only a target
// published with exactly those members. more lands just before the closing brace and must bring
// its own comma.
std::string result(const Target& target, std::string_view state, std::string_view more = "") {
    std::uint64_t bytes = 0;
    for (auto& member : kites()) bytes += member.content.size();
    return fmt::format(R"({{"publicationId":"{}","version":"{}","state":"{}","installedBytes":{}{}}})",
                       target.publication_id, target.version, state, bytes, more);
}

// What lies beside the previews: nothing, once all is done.
std::size_t count_entries(const Path& folder) {
    // Taking the error instead of throwing makes an absent folder count as 0, the same as an empty
    // one. What lies in subfolders is not counted.
    files::Failure none;
    return std::size_t(std::distance(std::filesystem::directory_iterator(folder, none), {}));
}

}

TEST_CASE("a preview is installed once, and verified afterwards") {
    Season season;
    const Target target = season.publish(1, kites());
    const Tester tester(season);
    CHECK(tester.status(target) == R"("available")");
    CHECK(tester.verify(target) == "! This private preview is no longer installed.");
    CHECK(tester.repair(target) == "! This private preview is no longer installed.");
    CHECK(tester.install(target) == result(target, "installed"));
    CHECK(text_in(tester.game(target) / "bin/wind.txt") == "calm");
    // The account holds one entry, the preview's place, and that holds two: the game folder and
    // installation.json. A forgotten temporary folder would raise the count.
    CHECK(count_entries(tester.account()) == 1);
    CHECK(count_entries(tester.place(target)) == 2);
    CHECK(tester.status(target) == R"("installed")");

    write_text(tester.game(target) / "bin/slot1.sav", "the player's");
    // A file the package does not know, such as a save, is no damage. The list is filled before
    // the loop starts, and none of the three calls may download again.
    for (auto answer : {tester.install(target), tester.verify(target), tester.repair(target)})
        CHECK(answer == result(target, "already-installed"));
    CHECK(season.downloads() == 1);
    CHECK(tester.ask("install_marketplace_preview", target, R"(,"verifyOnly":true,"repair":true)") ==
          "! Choose either verification or repair.");

    // The files are untouched, but the recipe they are held against is not. Installing then asks
    // for a repair instead of replacing anything.
    season.change(target.publication_id, [](auto& preview) { preview.recipe.original_data.instructions = "New."; });
    CHECK(tester.status(target) == R"("damaged")");
    CHECK(tester.install(target) == repair_needed);
}

TEST_CASE("a preview keeps to the speed limit together with what else downloads") {
    Season season;
    const Target target = season.publish(1, kites());
    Tester tester(season);
    const auto begin = steady_now();
    {
        // The limit is 1,000 KiB a second and 400 KiB are booked as another download's, which
        // takes 0.4 s to work off; 350 ms leaves some slack. The block gives the lock back before
        // the installation starts.
        const auto core = tester.store.lock();
        REQUIRE((*core)->preferences->change([](auto& next) { next.settings.download_limit_kib = 1'000; }));
        downloads::speed_limit(**core).passed(400 * 1'024);
    }
    CHECK(tester.install(target) == result(target, "installed"));
    CHECK(steady_now() - begin >= std::chrono::milliseconds(350));
}

TEST_CASE("only what can be a preview, and fits the one that was asked for, is installed") {
    Season season;
    const Target target = season.publish(1, kites());
    const Tester tester(season);
    // Edits a copy, so each refusal comes from one spoilt field and the next check starts from a
    // good target.
    const auto with = [&](auto edit) {
        Target changed = target;
        edit(changed);
        return tester.install(changed);
    };
    constexpr char unknown[] = "! Choose a current private preview from your library.";
    CHECK(with([](Target& t) { t.account_key[0] = 'B'; }) == unknown);
    CHECK(with([](Target& t) { t.publication_id[14] = '6'; }) == unknown);
    CHECK(with([](Target& t) { t.publication_id = "../../../../../../../../../../etc/pass"; }) == unknown);
    CHECK(with([](Target& t) { t.archive_bytes = 128 * 1'048'576 + 1; }) == unknown);
    CHECK(with([](Target& t) { t.version = " 1.0"; }) == unknown);
    CHECK(with([](Target& t) { t.version = std::string(81, '1'); }) == unknown);
    CHECK(with([](Target& t) { t.architecture = "X64"; }) ==
          "! This private preview is for a different Windows architecture.");

    constexpr char changed[] = "! The preview or its install requirements changed. Reopen it before installing.";
    // Here the target stays good and the service's recipe is spoilt. 5,001 files and 536,870,913
    // bytes are one more than 5,000 and 512 MiB. Launch paths need forward slashes and an .exe,
    // and one that climbs out gets a refusal of its own.
    const std::pair<void (*)(Recipe&), std::string_view> wrong[] = {
        {[](Recipe& r) { r.version = "2.0"; }, changed},
        {[](Recipe& r) { r.original_data.is_required = true; }, changed},
        {[](Recipe& r) { r.file_count = 5'001; }, changed},
        {[](Recipe& r) { r.expanded_bytes = 536'870'913; }, changed},
        {[](Recipe& r) { r.launch_path = "bin\\Kites.exe"; }, changed},
        {[](Recipe& r) { r.launch_path = "bin/Kites.bat"; }, changed},
        {[](Recipe& r) { r.launch_path = "../Kites.exe"; }, "! Archive contains an unsafe Windows path."}};
    for (auto& [edit, refusal] : wrong) {
        // Publishing again undoes the last round's edit, so faults do not add up.
        season.publish(1, kites());
        season.change(target.publication_id, [&](auto& preview) { edit(preview.recipe); });
        CHECK(tester.install(target) == refusal);
    }
    // Absent, not just empty: no refusal above may leave even the account's folder behind.
    CHECK_FALSE(std::filesystem::exists(tester.account()));
}

TEST_CASE("nothing is installed when what comes is not what was reviewed, and nothing of it stays") {
    Season season;
    const Target target = season.publish(1, kites());
    Tester tester(season);
    std::string store;                                        // the package's address
    season.change(target.publication_id, [&](auto& preview) {
        store = "GET " + season.service.endpoints()->packages + Season::path(preview);
    });
    // Applies edit just before the service answers the turn-th question named action, while an
    // installation runs. The counter moves only for that action, as || stops early for others. The
    // hook refers to the local asked, so it is replaced before the lambda returns, and a new
    // publication restores the recipe for the next call.
    const auto refused = [&](std::string_view action, int turn, const std::function<void(Recipe&)>& edit) {
        int asked = 0;
        season.before_answer = [&](std::string_view now) {
            if (now != action || ++asked != turn) return;
            season.change(target.publication_id, [&](auto& preview) { edit(preview.recipe); });
        };
        std::string answer = tester.install(target);
        season.before_answer = [](auto) {};
        season.publish(1, kites());
        CHECK(count_entries(tester.account()) == 0);
        return answer;
    };
    const auto newer = [](Recipe& recipe) { recipe.original_data.instructions = "New."; };
    CHECK(refused("preview-download", 1, newer) == "! The private preview changed before download.");
    // preview-installation is asked more than once, so a change that comes after a good first
    // answer, in the recipe or in the account, is caught at the second turn.
    CHECK(refused("preview-installation", 2, newer) == "! The private preview changed during installation.");
    CHECK(refused("preview-installation", 2, [&](Recipe&) { tester.sign_in_as('c'); }) == account_changed);
    tester.sign_in_as('b');
    constexpr char other_files[] = "! The extracted preview does not match its reviewed executable and files.";
    // These recipes are wrong from the first answer on, so no two answers differ. Only unpacking
    // reveals it: four files are promised and kites() has three. A size one byte too small is
    // reported as an exceeded limit instead.
    CHECK(refused("preview-installation", 1, [](Recipe& r) { r.file_count = 4; }) == other_files);
    CHECK(refused("preview-installation", 1, [](Recipe& r) { r.launch_sha256 = std::string(64, 'a'); }) == other_files);
    CHECK(refused("preview-installation", 1, [](Recipe& r) { r.expanded_bytes -= 1; }) ==
          "! The expanded package exceeds its size or compression limits.");

    // What the store answers.
    std::string package;
    season.change(target.publication_id, [&](auto& preview) { package = preview.package; });
    std::string damaged = package;
    // One flipped bit keeps the length, so only the hash can tell. One byte too many gets the
    // other refusal.
    damaged[50] ^= 1;
    constexpr char other[] = "! The private ZIP did not match its reviewed size and SHA-256.";
    constexpr char no_zip[] = "! The storage service did not return the reviewed private ZIP.";
    using support::Reply;
    // A reply must be a plain 200 of the exact length: even a 206 that carries the whole package
    // is refused, and a redirect is not followed.
    const std::pair<Reply, std::string_view> answers[] = {
        {{200, damaged}, other},
        {{200, package + "x"}, no_zip},
        {{206, package, {{"Content-Range", fmt::format("bytes 0-{}/{}", package.size() - 1, package.size())}}}, no_zip},
        {{200, package, {{"Content-Encoding", "gzip"}}}, no_zip},
        {{302, "", {{"Location", "https://packages.tolvu.example/"}}}, no_zip},
        {{200, package, {}, Reply::Fault::cut_off}, "! The private preview download was interrupted."}};
    for (auto& [reply, refusal] : answers) {
        season.service.script(store, reply);
        CHECK(tester.install(target) == refusal);
        CHECK(count_entries(tester.account()) == 0);
    }
    season.service.unscript(store);
    CHECK(tester.install(target) == result(target, "installed"));
}

TEST_CASE("a link to another build is not followed") {
    Season season;
    const Target target = season.publish(1, kites());
    const Tester tester(season);
    season.service.script("POST /api/marketplace/preview-download", [&](const support::Asked&) -> support::Reply {
        json::Value answer;
        season.change(target.publication_id, [&](auto& preview) {
            const Recipe& recipe = preview.recipe;
            // The service's own packages sign this link, with the recipe's true size and hash, so
            // it is the path that has to give it away.
            const auto link = season.service.packages().sign(
                fmt::format("/marketplace-builds/private/{}/{}.zip", Season::listing, recipe.publication_id),
                recipe.archive_bytes, recipe.archive_sha256);
            answer = json::free(recipe);
            std::get<json::Object>(answer).insert(
                {{"downloadUrl", link.address}, {"downloadExpiresAt", date_time(link.expires_at)}});
        });
        return {200, json::compact(answer)};
    });
    CHECK(tester.install(target) == "! The private preview returned an invalid download link.");
}

TEST_CASE("a repair puts back what changed, and keeps what the player did to it") {
    Season season;
    const Target target = season.publish(1, kites());
    const Tester tester(season);
    tester.install(target);
    const Path game = tester.game(target);
    // Three kinds of difference: a changed file, one the package does not know, and a missing one.
    // Verification and a plain installation only report that a repair is needed.
    write_text(game / "bin/wind.txt", "a storm");
    write_text(game / "bin/slot1.sav", "the player's");
    std::filesystem::remove(game / "data/sky.pak");
    CHECK(tester.verify(target) == repair_needed);
    CHECK(tester.install(target) == repair_needed);

    const Path backups = tester.place(target) / "repair-backups";
    const std::string kept = fmt::format(R"(,"backupFolder":"{}")", backups.native());
    CHECK(tester.repair(target) == result(target, "repaired", kept));
    CHECK(text_in(game / "bin/wind.txt") == "calm");
    CHECK(text_in(game / "bin/slot1.sav") == "the player's");
    // The repair puts what it displaced into one new folder, whose name the test does not know, so
    // the only entry is taken.
    REQUIRE(count_entries(backups) == 1);
    const Path backup = std::filesystem::directory_iterator(backups)->path();
    CHECK(text_in(backup / "bin/wind.txt.tolvu-backup") == "a storm");
    CHECK(tester.repair(target) == result(target, "already-installed", kept));

    // Only the record is wrong: no file needs to move.
    write_text(tester.place(target) / "installation.json", "{}");
    CHECK(tester.repair(target) == result(target, "repaired", kept));
    CHECK(count_entries(backups) == 1);

    // A folder stands where a file belongs. Repair refuses to move it, and leaves no working
    // folder beside the preview.
    std::filesystem::remove(game / "bin/wind.txt");
    std::filesystem::create_directory(game / "bin/wind.txt");
    CHECK(tester.repair(target) == "! A folder, link or unreadable path conflicts with the reviewed files. Move it out "
                                   "of the preview folder before retrying Repair.");
    CHECK(count_entries(tester.account()) == 1);
}

TEST_CASE("saves and settings that a preview came with are the player's from then on") {
    Season season;
    auto members = kites();
    members.push_back({"bin/boats.sav", "3"});
    members.push_back({"settings.ini", "window"});
    const Target target = season.publish(1, members);
    Tester tester(season);
    REQUIRE(tester.install(target).contains("installed"));
    const Path game = tester.game(target);
    // Plays once and returns the answer. Stopping need not be instant, so it polls until the game
    // no longer runs before the test touches the files again.
    const auto play = [&] {
        std::string answer = tester.ask("marketplace_preview_play", target);
        if (answer == "null") tester.runner.started();
        tester.ask("marketplace_preview_stop", target);
        CHECK(soon([&] { return tester.ask("marketplace_preview_running", target) == "false"; }));
        return answer;
    };
    // Both files came with the package, yet changing them neither stops play nor fails
    // verification, while a change to wind.txt does stop play.
    write_text(game / "bin/boats.sav", "7");
    write_text(game / "settings.ini", "full screen");
    CHECK(play() == "null");
    CHECK(tester.verify(target).contains("already-installed"));

    write_text(game / "bin/wind.txt", "a storm");
    CHECK(play() == repair_needed);
    CHECK(tester.repair(target).contains("repaired"));
    CHECK(text_in(game / "bin/wind.txt") == "calm");
    CHECK(text_in(game / "bin/boats.sav") == "7");
    CHECK(text_in(game / "settings.ini") == "full screen");

    // On Windows it would be the same file.
    std::filesystem::remove(game / "bin/boats.sav");
    write_text(game / "bin/Boats.sav", "9");
    // Boats.sav is accepted for boats.sav, and the repair must not put the packaged file beside
    // it. The rename afterwards gives the next step the packaged name.
    CHECK(tester.verify(target).contains("already-installed"));
    write_text(game / "bin/wind.txt", "a storm");
    CHECK(tester.repair(target).contains("repaired"));
    CHECK(text_in(game / "bin/Boats.sav") == "9");
    CHECK_FALSE(std::filesystem::exists(game / "bin/boats.sav"));
    std::filesystem::rename(game / "bin/Boats.sav", game / "bin/boats.sav");

    // What he has removed keeps nobody from playing, and a repair brings it back.
    std::filesystem::remove(game / "bin/boats.sav");
    CHECK(play() == "null");
    // Play overlooks a missing save that verification reports. With no file of the player's left,
    // the packaged "3" comes back.
    CHECK(tester.verify(target) == repair_needed);
    CHECK(tester.repair(target).contains("repaired"));
    CHECK(text_in(game / "bin/boats.sav") == "3");
    CHECK(text_in(game / "settings.ini") == "full screen");
}

TEST_CASE("a preview lies in folders of the launcher's own, never behind a link") {
    Season season;
    const Target target = season.publish(1, kites());
    const Tester tester(season);
    constexpr char linked[] = "! Private preview folders must be ordinary local directories.";
    std::filesystem::create_directory(tester.folder / "elsewhere");
    std::filesystem::create_directory_symlink(tester.folder / "elsewhere", tester.folder / "marketplace-previews-v1");
    CHECK(tester.install(target) == linked);
    CHECK(tester.status(target) == linked);
    std::filesystem::remove(tester.folder / "marketplace-previews-v1");

    tester.install(target);
    const Path game = tester.game(target);
    // The files are still readable through the link, but a linked folder inside the game does not
    // count as intact.
    std::filesystem::rename(game / "data", tester.folder / "data");
    std::filesystem::create_directory_symlink(tester.folder / "data", game / "data");
    CHECK(tester.verify(target) == repair_needed);
}

TEST_CASE("the player ends an installation, as he ends a move, also while the service takes its time") {
    Season season;
    const Target target = season.publish(1, kites());
    const Tester tester(season);
    const auto id = fmt::format(R"({{"name":"private-preview:{}"}})", target.publication_id);
    for (const std::string_view moment : {"preview-installation", "preview-download"}) {
        std::string last;
        // Runs while the installation waits for this very answer, so the inner install is a second
        // one at the same time and is refused. The first is then ended by name.
        season.before_answer = [&](std::string_view action) {
            last = action;
            if (action != moment) return;
            CHECK(tester.install(target) == "! Wait for the current private preview operation.");
            CHECK(tester("end_operation", id) == "null");
        };
        CHECK(tester.install(target) == "! The private preview installation was interrupted.");
        CHECK(last == moment);                                // nothing else was asked
        CHECK(count_entries(tester.account()) == 0);
    }
}

TEST_CASE("killed at any moment, an installation is whole or absent, and a repair loses nothing") {
    Season season;
    const Target target = season.publish(1, kites());
    const Tester tester(season);
    int step = 1;
    // killed_at gives true as long as the kill came before the end, so the loop tries one moment
    // after another and leaves a finished installation for the second half.
    for (; killed_at(step, [&] { tester.install(target); }); ++step) {
        tester.start_again();
        const bool is_there = std::filesystem::exists(tester.place(target));
        // The restart comes before the count: what a kill left half done must be gone by then,
        // leaving either the complete preview or nothing. Removing the preview lets the next round
        // start from nothing.
        CHECK(count_entries(tester.account()) == std::size_t(is_there));
        if (is_there) CHECK(tester.verify(target) == result(target, "already-installed"));
        std::filesystem::remove_all(tester.place(target));
    }
    // Guards against a loop that ended at once and so checked next to nothing.
    CHECK(step > 10);

    TemporaryFolder damaged;
    write_text(tester.game(target) / "bin/wind.txt", "a storm");
    std::filesystem::remove(tester.game(target) / "data/sky.pak");
    // A copy of the damaged preview is kept in a folder of its own, to be laid back after each
    // kill.
    copy_folder(tester.place(target), damaged / "preview");
    for (step = 1; killed_at(step, [&] { tester.repair(target); }); ++step) {
        tester.start_again();
        CHECK(count_entries(tester.account()) == 1);
        const std::string verified = tester.verify(target);
        CHECK((verified == repair_needed || verified == result(target, "already-installed")));
        bool has_storm = false;
        // The player's text may still be in the game or already among the backups, so the whole
        // place is searched.
        for (auto& file : std::filesystem::recursive_directory_iterator(tester.place(target)))
            has_storm = has_storm || (file.is_regular_file() && text_in(file.path()) == "a storm");
        CHECK(has_storm);
        copy_folder(damaged / "preview", tester.place(target));
    }
    CHECK(step > 10);
}
