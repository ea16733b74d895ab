/*
 * Checks how saves move from an earlier preview to a newer one. A plan lists the saves found, each
 * with its destination, size, hash and state, and a copy takes a selection of path, size and hash
 * and compares it with what is there now. The cases write files into either game folder, ask for
 * the plan or the copy, and compare the answers as text. They cover spelling of names, files in
 * the way, changes between plan and copy, running games and a launcher killed halfway.
 */
#include "marketplace/previews/save_search.h"
#include "support/killed.h"
#include "support/soon.h"
#include "tester.h"
#include <sys/stat.h>

using namespace previews;

namespace {

constexpr char changed[] = "! A selected save changed. Review the files again before copying.";

struct Returner : Season, Tester {
    // The two previews differ on purpose: the program's folder is bin here and bin64 in the newer
    // one, and each brings a file of its own that is a save by name. That lets the cases tell a
    // file as it was packaged from one that a player has changed.
    const Target earlier =
        publish(1, {{"bin/Kites.exe", windows_program("kites")}, {"saves/example.dat", "as it came"}});
    const Target newer =
        publish(2, {{"bin64/Kites.exe", windows_program("more kites")}, {"saves/tutorial.dat", "new"}});

    Returner() : Tester(static_cast<const Season&>(*this)) {
        install(earlier);
        install(newer);
    }
    // Puts a file into the earlier preview's game folder, as its game would while being played. An
    // existing file is overwritten, so this also turns a packaged file into a played one.
    void save(const std::string& path, std::string_view content) const {
        std::filesystem::create_directories((game(earlier) / path).parent_path());
        write_text(game(earlier) / path, content);
    }
    std::string source() const { return fmt::format(R"(,"source":"{}")", earlier.publication_id); }
    std::string plan() const { return ask("marketplace_preview_save_plan", newer, source()); }
    std::string copy(const std::vector<Selection>& chosen) const {
        return ask("marketplace_preview_copy_saves", newer, source() + R"(,"selection":)" + json::compact(chosen));
    }
};

// Size and hash come from the text given and not from the file, so a case can select a save as it
// never was and expect a refusal.
Selection chosen(std::string path, std::string_view content) {
    return {std::move(path), sha256_hex(content), content.size()};
}
// The answers are compared as text, so the members have to stand in the order in which the
// launcher writes them.
std::string planned(std::string_view path, std::string_view destination, std::string_view content,
                    std::string_view state) {
    return fmt::format(R"({{"path":"{}","destination":"{}","bytes":{},"sha256":"{}","state":"{}"}})", path, destination,
                       content.size(), sha256_hex(content), state);
}

}

TEST_CASE("saves are known by their names and folders") {
    // Case does not matter, as B.SRM and Slot1.DAT show. A .sav or .srm counts anywhere, while
    // options.json counts in a save folder but not in data.
    for (auto name : {"slot1.sav", "a/B.SRM", "Saves/Slot1.DAT", "save/options.json", "bank12.bin", "any/Profile.dat"})
        CHECK_MESSAGE(is_save(name), name);
    // The near misses: .sav has no name before its ending, bank.bin lacks the digits, bank1a.bin
    // has a letter after them, and a text file is no save even in the saves folder.
    for (auto name : {"save", ".sav", "data/options.json", "bank.bin", "bank1a.bin", "game.dat", "saves/readme.txt"})
        CHECK_FALSE_MESSAGE(is_save(name), name);
}

TEST_CASE("a player carries his saves over to the next preview, and nothing there is replaced") {
    const Returner player;
    CHECK(player.ask("marketplace_preview_save_sources", player.newer) ==
          fmt::format(R"([{{"publicationId":"{}","version":"1.0"}}])", player.earlier.publication_id));
    CHECK(player.plan() == "[]");                             // what the preview brought is no save

    player.save("bin/slot1.sav", "five boats");
    // From here on come files that must not show up in the plan despite their names: a program, an
    // empty file, and further down a link and a pipe. Opening a pipe that nobody writes to could
    // also block the search.
    player.save("bin/tool.sav", windows_program());
    player.save("bin/empty.sav", "");
    player.save("saves/example.dat", "played");
    player.save("saves/tutorial.dat", "mine");
    player.save("saves/deep/er.dat", "far");
    std::filesystem::create_symlink("/etc/hostname", player.game(player.earlier) / "link.sav");
    REQUIRE(::mkfifo((player.game(player.earlier) / "pipe.sav").c_str(), 0600) == 0);
    write_text(player.game(player.newer) / "saves/deep", "in the way");
    write_text(player.game(player.newer) / "saves/example.dat", "the new one's");
    // The plan is sorted by path. The slot beside the program moves from bin to bin64, where the
    // newer program is. A plain file stands where the folder saves/deep would have to be, so that
    // save is blocked. example.dat exists there already, while tutorial.dat is ready because the
    // newer preview's file is still the packaged one.
    CHECK(player.plan() ==
          fmt::format("[{},{},{},{}]", planned("bin/slot1.sav", "bin64/slot1.sav", "five boats", "ready"),
                      planned("saves/deep/er.dat", "saves/deep/er.dat", "far", "blocked"),
                      planned("saves/example.dat", "saves/example.dat", "played", "existing"),
                      planned("saves/tutorial.dat", "saves/tutorial.dat", "mine", "ready")));

    // An existing save is counted as kept and does not make the whole copy fail.
    CHECK(player.copy({chosen("bin/slot1.sav", "five boats"), chosen("saves/example.dat", "played")}) ==
          R"({"copied":1,"kept":1})");
    CHECK(text_in(player.game(player.newer) / "bin64/slot1.sav") == "five boats");
    CHECK(text_in(player.game(player.newer) / "saves/example.dat") == "the new one's");
    // Copying leaves the source as it was, so the earlier preview stays playable with its saves.
    CHECK(text_in(player.game(player.earlier) / "bin/slot1.sav") == "five boats");
}

TEST_CASE("only saves are copied that still are as the player saw them") {
    Returner player;
    player.save("slot1.sav", "five boats");
    player.save("SLOT1.sav", "six boats");
    player.save("tool.sav", windows_program());
    const Selection slot = chosen("slot1.sav", "five boats");
    CHECK(player.copy({}) == "! Choose the saves to copy first.");
    // Too many entries get the same answer as none, even though each of them would be valid alone.
    CHECK(player.copy(std::vector<Selection>(129, slot)) == "! Choose the saves to copy first.");
    // Both texts are ten bytes long, so the size agrees and only the hash gives the difference
    // away.
    CHECK(player.copy({chosen("slot1.sav", "four boats")}) == changed);
    // A matching size and hash are not enough. The file must also be one that the plan would
    // offer, which rules out the game's program, a path spelled with a backslash, a file still as
    // it was packaged, and a program that is named like a save.
    CHECK(player.copy({chosen("bin/Kites.exe", windows_program("kites"))}) == changed);
    CHECK(player.copy({chosen("saves\\example.dat", "as it came")}) == changed);
    CHECK(player.copy({chosen("saves/example.dat", "as it came")}) == changed);
    CHECK(player.copy({chosen("tool.sav", windows_program())}) == changed);
    CHECK(player.copy({chosen("../slot1.sav", "five boats")}) == "! Archive contains an unsafe Windows path.");
    constexpr char conflict[] = "! A selected save conflicts with another file in the new preview.";
    // Both files exist side by side here, but the names differ only in case, and for a Windows
    // game they would be one file. The copy is refused as a whole instead of letting one win.
    CHECK(player.copy({slot, chosen("SLOT1.sav", "six boats")}) == conflict);

    int asked = 0;                                            // the earlier preview is another build all of a sudden
    player.before_answer = [&](std::string_view action) {
        // The first answer still names the build that the saves were chosen from, and the second
        // names another. The copy has to notice this although no file on disk has changed.
        if (action == "preview-save-sources" && ++asked == 2)
            player.change(player.earlier.publication_id, [](auto& preview) { preview.recipe.build_id.back() = '9'; });
    };
    CHECK(player.copy({slot}) == changed);
    CHECK_FALSE(std::filesystem::exists(player.game(player.newer) / "slot1.sav"));
    // Two entries are the two installed previews, so the refused copy left no working folder
    // behind.
    CHECK(std::distance(std::filesystem::directory_iterator(player.account()), {}) == 2);
}

TEST_CASE("a save takes the place of the one that the next preview came with, until the player has used that") {
    const Returner player;
    const Path tutorial = player.game(player.newer) / "saves/tutorial.dat";
    player.save("saves/tutorial.dat", "mine");
    // The newer preview's file is still byte for byte what its package brought, so nothing of the
    // player's is lost and it counts as copied, not kept.
    CHECK(player.copy({chosen("saves/tutorial.dat", "mine")}) == R"({"copied":1,"kept":0})");
    CHECK(text_in(tutorial) == "mine");
    player.save("saves/tutorial.dat", "mine, too");
    // After the first copy the file differs from the packaged one. It now counts as the player's
    // own, and a second copy leaves it alone.
    CHECK(player.plan().contains(R"("state":"existing")"));
    CHECK(player.copy({chosen("saves/tutorial.dat", "mine, too")}) == R"({"copied":0,"kept":1})");
    CHECK(text_in(tutorial) == "mine");
}

TEST_CASE("a save that the next preview's game wrote anew is kept, however it spells the name") {
    const Returner player;
    const Path saves = player.game(player.newer) / "saves";
    // Removing the packaged file and writing Tutorial.dat imitates a game that saves under another
    // spelling. Linux would hold both names, but to the game they are the same file, so the plan
    // has to find the existing one and keep it.
    std::filesystem::remove(saves / "tutorial.dat");
    write_text(saves / "Tutorial.dat", "played here");
    player.save("saves/tutorial.dat", "mine");
    CHECK(player.plan().contains(R"("destination":"saves/Tutorial.dat")"));
    CHECK(player.copy({chosen("saves/tutorial.dat", "mine")}) == R"({"copied":0,"kept":1})");
    CHECK_FALSE(std::filesystem::exists(saves / "tutorial.dat"));
}

TEST_CASE("saves go where the next preview looks for them, however that spells its folders and files") {
    Returner player;
    // The third preview spells its folders Bin and Saves, where the earlier one has bin and saves.
    const Target next = player.publish(3, {{"Bin/Kites.exe", windows_program("kites")},
                                           {"Saves/readme.txt", "saves go here"}, {"Bin/level.dat", "hills"}});
    player.install(next);
    write_text(player.game(next) / "Bin/boats.sav", "played here");
    player.save("saves/slot1.dat", "five boats");
    player.save("bin/Boats.sav", "six boats");
    // Each part of a destination takes the spelling already found in the next preview:
    // bin/Boats.sav becomes Bin/boats.sav, which exists, and saves/slot1.dat becomes
    // Saves/slot1.dat, where only the folder exists.
    CHECK(player.ask("marketplace_preview_save_plan", next, player.source()) ==
          fmt::format("[{},{}]", planned("bin/Boats.sav", "Bin/boats.sav", "six boats", "existing"),
                      planned("saves/slot1.dat", "Saves/slot1.dat", "five boats", "ready")));
    CHECK(player.ask("marketplace_preview_copy_saves", next,
                     player.source() + R"(,"selection":)" +
                         json::compact(std::vector{chosen("saves/slot1.dat", "five boats")})) ==
          R"({"copied":1,"kept":0})");
    CHECK(text_in(player.game(next) / "Saves/slot1.dat") == "five boats");
    // A second folder that differs only in case would leave the save where the game may not look.
    CHECK_FALSE(std::filesystem::exists(player.game(next) / "saves"));
}

TEST_CASE("no save takes the place of another file of the next preview") {
    Season season;
    // The earlier program lies in saves, so its folder corresponds to bin in the newer preview,
    // and saves/level.dat is headed for bin/level.dat. That is a packaged file and no save by
    // name, so the state is "packaged", and unlike tutorial.dat it may not be replaced.
    const Target earlier = season.publish(1, {{"saves/Kites.exe", windows_program("kites")}}),
                 newer = season.publish(2, {{"bin/Kites.exe", windows_program("kites")}, {"bin/level.dat", "hills"}});
    const Tester player(season);
    player.install(earlier);
    player.install(newer);
    write_text(player.game(earlier) / "saves/level.dat", "five boats");
    const std::string source = fmt::format(R"(,"source":"{}")", earlier.publication_id);
    CHECK(player.ask("marketplace_preview_save_plan", newer, source) ==
          fmt::format("[{}]", planned("saves/level.dat", "bin/level.dat", "five boats", "packaged")));
    // Selecting it anyway fails the request, instead of counting it as kept like an existing save.
    CHECK(player.ask("marketplace_preview_copy_saves", newer,
                     source + R"(,"selection":)" + json::compact(std::vector{chosen("saves/level.dat", "five boats")})) ==
          "! A selected save conflicts with another file in the new preview.");
}

TEST_CASE("saves stay where they are while one of the previews runs, or when the source is none") {
    Returner player;
    player.save("slot1.sav", "five boats");
    REQUIRE(player.ask("marketplace_preview_play", player.earlier) == "null");
    player.runner.started();
    CHECK(player.plan() == "! Close both previews before copying saves.");
    CHECK(player.copy({chosen("slot1.sav", "five boats")}) == "! Close both previews before copying saves.");
    CHECK(player.ask("marketplace_preview_stop", player.earlier) == "null");
    // The game may take a moment to end after the stop. A refused copy changes nothing, so it can
    // be repeated until it goes through, and the polling ends with that first success.
    CHECK(soon([&] { return player.copy({chosen("slot1.sav", "five boats")}) == R"({"copied":1,"kept":0})"; }));
    // The source becomes part of a path, so a value like ".." must not be followed out of the
    // account's folder.
    CHECK(player.ask("marketplace_preview_save_plan", player.newer, R"(,"source":"..")") ==
          "! Choose an earlier installed preview from this channel.");
}

TEST_CASE("killed at any moment, a copy of saves leaves whole ones and nothing else") {
    const Returner player;
    player.save("saves/a.sav", "five boats");
    player.save("saves/b.sav", "six boats");
    const std::map<std::string, std::string> saves = {{"saves/a.sav", "five boats"}, {"saves/b.sav", "six boats"}};
    const auto copy = [&] {
        std::vector<Selection> selection;
        for (auto& [path, content] : saves) selection.push_back(chosen(path, content));
        return player.copy(selection);
    };
    int step = 1;
    // Each round kills the copy one step later, until a copy runs to its end and the loop stops.
    // Nothing is reset between rounds, so later ones may find a save that is already there.
    for (; killed_at(step, copy); ++step) {
        player.start_again();
        // After the next start has cleared up, just the two previews may remain in the account's
        // folder. A save may be missing in the newer one, but if it is there it must be complete,
        // and the source must be untouched.
        CHECK(std::distance(std::filesystem::directory_iterator(player.account()), {}) == 2);
        for (auto& [path, content] : saves) {
            const Path copied = player.game(player.newer) / path;
            if (std::filesystem::exists(copied)) CHECK(text_in(copied) == content);
            CHECK(text_in(player.game(player.earlier) / path) == content);
        }
    }
    // Guards against a loop that ends at once and so proves nothing.
    CHECK(step > 5);
    // The last round was not killed and copied what was still missing, so both saves are now kept.
    CHECK(copy() == R"({"copied":0,"kept":2})");
}
