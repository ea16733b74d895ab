/*
 * Checks how saves are told apart by game, packed into a ZIP, read back and restored. Reading is
 * all or nothing: the manifest and the members must agree exactly, or the archive is refused with
 * one message. The later tests use Archivist to send the same requests as the launcher's page,
 * with file dialogs answered in advance. There a review opens an archive and hands out an id, and
 * a restore must name that id and the revision of a copy.
 */
#include "saves/save_archive.h"
#include "json/read.h"
#include "support/freedoom.h"
#include "support/marine.h"
#include "support/zip.h"
#include <fmt/format.h>

using namespace saves;

namespace {

const auto &phase_1 = freedoom_games[0], &phase_2 = freedoom_games[1];
const std::string one = doom_save("one"), two = doom_save("two");

// Appends the trailer that marks a save as belonging to the second game. The literal is split
// after \x1d because the c that follows is a hex digit and would be read as part of the escape.
std::string of_phase_2(std::string_view name) {
    return doom_save(name) + "\x1d" "crispy-doom 7.2\nwadfilename freedoom2.wad\n";
}

}

TEST_CASE("a save tells which Freedoom it is of") {
    const std::string mark = "\x1d" "crispy-doom ";
    // A save with nothing behind it counts as phase 1, but a trailer that is present has to be
    // well formed or the save belongs to neither game. The version may be any text but not empty,
    // the WAD name ignores case, and its line must come directly after the version and be ended.
    // Paths, trailing spaces and a second trailer are refused.
    const std::tuple<std::string, bool, bool> cases[] = {     // behind the save; of phase 1, of phase 2
        {"", true, false},
        {mark + "7.2\nwadfilename freedoom1.wad\n", true, false},
        {mark + "crispy-doom\nwadfilename FREEDOOM2.WAD\r\n", false, true},
        {mark + "\nwadfilename freedoom2.wad\n", false, false},
        {mark + "\r\nwadfilename freedoom2.wad\n", false, false},
        {mark + "7.2\nwadfilename freedoom2.wad", false, false},
        {mark + "7.2\nwadfilename C:\\freedoom2.wad\n", false, false},
        {mark + "7.2\nwadfilename freedoom2.wad \n", false, false},
        {mark + "7.2\nmap 1\nwadfilename freedoom2.wad\n", false, false},
        {mark + "7.2\nwadfilename freedoom2.wad\n" + mark + "7.2\n", false, false},
    };
    for (auto& [rest, first, second] : cases) {
        CAPTURE(rest);
        CHECK(is_freedoom_save(phase_1, one + rest) == first);
        CHECK(is_freedoom_save(phase_2, one + rest) == second);
    }
    CHECK_FALSE(is_freedoom_save(phase_1, one.substr(0, 50)));
}

TEST_CASE("an archive is whole, or it is refused") {
    TemporaryFolder folder;
    const auto read = [&](const FreedoomGame& game, const std::string& archive, const char* name = "saves.ZIP") {
        write_text(folder / name, archive);
        return read_save_archive_file(folder / name, game);
    };
    const ArchiveCopy first = new_archive_copy(phase_1, 12, SaveVersion::current, one, 1'738'327'016'789);
    const ArchiveCopy before = new_archive_copy(phase_1, 12, SaveVersion::previous, two, 0);
    // The slot number is a page and a place, both counted from zero: 12 is page 1, place 2, which
    // the name gives as p2-s3.
    CHECK(first.save.filename == "freedoom-phase-1-p2-s3-" + first.save.revision.text() + ".dsg");
    CHECK(first.save.updated_at == "2025-01-31T12:36:56.789Z");
    const std::string good = pack_save_archive(phase_1, {first, before});
    const auto copies = read(phase_1, good);
    REQUIRE(copies);
    CHECK(copies->at(0).content == one);
    CHECK(copies->at(1).save.version == SaveVersion::previous);
    CHECK(check_cloud_save_archive(good));
    const std::string phase_2_archive =
        pack_save_archive(phase_2, {new_archive_copy(phase_2, 0, SaveVersion::current, of_phase_2("x"), 0)});
    CHECK(read(phase_2, phase_2_archive));

    const char* refusal = "This ZIP is not a complete Tolvu backup for the selected Freedoom game.";
    // Writes to saves.zip by default while read uses saves.ZIP, which also shows that the
    // extension is accepted in either case.
    const auto refused = [&](const std::string& archive, const char* name = "saves.zip") {
        const auto told = read(phase_1, archive, name);
        CHECK_FALSE(told);
        if (!told) CHECK(told.error().text == refusal);
    };
    refused(good, "saves.zip.txt");
    refused(phase_2_archive);
    refused(pack_save_archive(phase_1, {}));
    refused(pack_save_archive(phase_1, {first, first}));
    // Two different saves both claim to be the current one of slot 12. The first archive above is
    // fine because its second copy is a previous version.
    refused(pack_save_archive(phase_1, {first, new_archive_copy(phase_1, 12, SaveVersion::current, two, 0)}));
    refused(pack_save_archive(phase_1, {new_archive_copy(phase_1, 8, SaveVersion::current, one, 0)}));
    refused(pack_save_archive(phase_1, {new_archive_copy(phase_1, 0, SaveVersion::current, "no save", 0)}));

    const std::string saved = json::compact(first.save);
    const auto manifest = [](std::string_view saves, std::string_view more = "") {
        return fmt::format(R"({{"format":"tolvu-cloud-saves","version":1,"gameId":"freedoom-1","exportedAt":""{},)"
                           R"("saves":[{}]}})", more, saves);
    };
    const ZipMember save{.name = first.save.filename, .content = one};
    const auto zip = [&](std::string text, ZipMember member) {
        return make_zip({std::move(member), {.name = "manifest.json", .content = std::move(text)}});
    };
    // The archive built by hand is accepted, so the refusals below come from the one thing each of
    // them changes.
    CHECK(read(phase_1, zip(manifest(saved), save)));
    const auto changed = [&](auto&& change) {
        ZipMember member = save;
        change(member);
        refused(zip(manifest(saved), member));
    };
    changed([](auto& member) { member.deflated = true; });
    changed([](auto& member) { member.flags = 1; });
    changed([](auto& member) { member.attributes = 0xa1ff0000; });
    changed([](auto& member) { member.crc = 1; });
    // Same length, but no longer the bytes that the manifest entry was made from.
    changed([](auto& member) { member.content[0] = 'O'; });
    changed([](auto& member) { member.name += "x"; });
    refused(zip(manifest(saved, R"(,"more":1)"), save));
    // Cuts off the closing brace of the entry to slip in another field. Unknown fields are refused
    // inside an entry just as at the top level.
    refused(zip(manifest(saved.substr(0, saved.size() - 1) + R"(,"more":1})"), save));
    // A member that the manifest does not name spoils the archive, even when it is empty.
    refused(make_zip({save, {.name = "more"}, {.name = "manifest.json", .content = manifest(saved)}}));

    // The target was last written by the accepted archive above, so the link itself is the reason
    // for the refusal.
    std::filesystem::create_symlink(folder / "saves.ZIP", folder / "link.zip");
    CHECK(read_save_archive_file(folder / "link.zip", phase_1).error().text ==
          "Choose an ordinary local file, not a link.");
}

namespace {

// A Marine that also sends archive requests. The answer to the file dialog has to be queued before
// the request that opens the dialog, so archive does that first when given a path.
struct Archivist : Marine {
    const std::string file = home / "saves.zip";
    std::string archive(std::string_view action, json::Object data = {}, std::optional<std::string> picks = {}) {
        if (picks) launcher->say(fmt::format(R"({{"dialog":"{}"}})", *picks));
        return (*this)("save_archive_request",
                       json::compact(json::Value(json::Object{{"action", std::string(action)}, {"data", data}})));
    }
    // Reads the reply as JSON, so it suits only reviews that succeed; a refusal is plain text
    // after an exclamation mark.
    json::Value review() { return json::read<json::Value>(archive("review-archive", {}, file)).value(); }
};

}

TEST_CASE("one file carries the saves to another PC, and each review gives one copy") {
    Archivist player;
    CHECK(player.archive("Export-pc-archive") == "! Unknown save archive action.");
    CHECK(player.archive("review-archive", {{"gameId", nullptr}}) == "! Choose a supported Freedoom game.");
    CHECK(player.archive("review-archive", {{"gameId", "freedoom-2"}}) ==
          "! Save archives require the reviewed Freedoom Phase 2 install with its default launch options.");
    CHECK(player.archive("export-pc-archive", {}, player.file) ==
          "! This PC has no supported saves for the selected Freedoom game.");
    write_text(player.slot(3), one);
    // Slot 5 has only a previous copy and no current save. It is exported all the same, which
    // makes two copies.
    write_text(previous_copy_of(player.slot(5)), two);
    CHECK(player.archive("export-pc-archive", {}, player.file + ".txt") == "! Choose a filename ending in .zip.");
    CHECK(player.archive("export-pc-archive", {}, player.file) == R"({"copies":2,"exported":true})");
    // The file exists by now, and an export does not replace it.
    CHECK(player.archive("export-pc-archive", {}, player.file) ==
          "! Could not save this export. Choose a new filename and try again.");

    write_text(player.slot(3), two);
    const std::string open_again = "! Open the save archive again before restoring a copy.";
    auto review = player.review();
    // Refers into review, so it must not be used once review is assigned again further down. The
    // copy helper looks things up anew each time and follows the new review.
    const auto& copies = *review.find<json::Array>("copies");
    REQUIRE(copies.size() == 2);
    CHECK(*copies[0].find("occupied") == json::Value(true));
    // Of 64 slots only slot 3 is taken. Slot 5 counts as empty, since a previous copy does not
    // occupy it.
    CHECK(review.find<json::Array>("emptySlots")->size() == 63);
    const auto copy = [&](std::size_t number) {
        return json::Object{{"id", *review.find("id")},
                            {"revision", *review.find<json::Array>("copies")->at(number).find("revision")}};
    };
    // A destination belongs only to restore-archive-copy, and there it must be an empty slot,
    // which slot 3 is not. Neither refusal uses up the review, as the restore that follows still
    // works with its id.
    auto to = copy(1);
    to["destinationSlot"] = 3;
    CHECK(player.archive("restore-archive", to) == open_again);
    CHECK(player.archive("restore-archive-copy", to) ==
          "! Choose a different empty slot from the reviewed list.");
    CHECK(player.archive("restore-archive", copy(0)) == R"({"previousLocalCopy":true,"restored":true,"slot":3})");
    CHECK(text_in(player.slot(3)) == one);
    CHECK(text_in(previous_copy_of(player.slot(3))) == two);
    // A successful restore spends the review, so the same id cannot be used twice.
    CHECK(player.archive("restore-archive", copy(0)) == open_again);

    review = player.review();
    write_text(player.slot(3), two);                          // the game saves meanwhile
    // The review saw one in slot 3, but two is there now. Refusing keeps the newer save, and the
    // review stays valid for the copy into slot 77.
    CHECK(player.archive("restore-archive", copy(0)) ==
          "! The local save changed. Refresh to compare the current versions.");
    to = copy(1);
    to["destinationSlot"] = 77;
    CHECK(player.archive("restore-archive-copy", to) == R"({"previousLocalCopy":false,"restored":true,"slot":77})");
    CHECK(text_in(player.slot(77)) == two);
}

TEST_CASE("saves of the cloud can be had as files") {
    Archivist player;
    player.answer("configure", {{"enabled", true}});
    write_text(player.slot(23), one);
    player.answer("upload", player.upload(23, one));
    const json::Object save{{"slot", 23}, {"revision", player.listed("saves", "revision")},
                            {"digest", sha256_hex(one)}, {"bytes", std::uint64_t(one.size())}};
    const auto picks = [&](const std::string& name) {
        player.launcher->say(fmt::format(R"({{"dialog":"{}"}})", (player.home / name).native()));
    };
    picks("one.DSG");
    CHECK(player.ask("export", save) == R"({"exported":true})");
    CHECK(text_in(player.home / "one.DSG") == one);
    json::Object other = save;
    // Without its size the selection is incomplete, and it is refused although slot, revision and
    // digest are right.
    other.erase("bytes");
    CHECK(player.ask("export", other) == "! The selected cloud save could not be verified.");
    // A null answer means that the dialog was closed without a choice. That is reported as not
    // exported, not as an error.
    player.launcher->say(R"({"dialog":null})");
    CHECK(player.ask("export", save) == R"({"exported":false})");

    // Has to be the name held in Archivist::file, because review opens that path to read the
    // export back.
    picks("saves.zip");
    CHECK(player.ask("export-all") == R"({"exported":true})");
    CHECK(player.review().find<json::Array>("copies")->size() == 1);
}
