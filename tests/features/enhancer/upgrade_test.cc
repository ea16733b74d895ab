/*
 * Checks that a game's libraries can be upgraded and a pack applied, and that both can be undone
 * without losing an original file. A test sends commands to a temporary game and compares its
 * files and the backups with what they were. The table of works drives the same checks through
 * kills and failed writes, each round on a newly prepared game. Later tests damage backups or
 * their lists and expect a refusal that leaves the game as it was.
 */
#include "json/read.h"
#include "support/enhanced_game.h"
#include "support/killed.h"
#include <algorithm>
#include <doctest/doctest.h>

namespace {

constexpr std::string_view upgrade = "exe_rtx_apply_dlss_upgrade", restore = "exe_rtx_restore_original_dlls",
                           apply = "exe_rtx_apply_experimental_pack", roll_back = "exe_rtx_remove_experimental_pack";

bool is_done(const std::string& answer) { return !answer.starts_with("! "); }

bool is_in(const FolderContent& files, const std::string& name, const std::string& content) {
    const auto found = files.find(name);
    return found != files.end() && found->second == content;
}

// Each is done to the game as the one before it leaves it.
struct Work { std::string_view command, way_back; std::vector<std::string_view> before; std::string list = {}; };
// Tests pick rows by index: 0 upgrades, 1 restores, 2 applies and 3 rolls back. A row without a
// way back is itself one, and it needs the command in its third column to have run first. The last
// column is the list of originals as a path within the backups.
const Work works[] = {
    {upgrade, restore, {}, "boats/manifest.json"},
    {restore, {}, {upgrade}},
    {apply, roll_back, {}, "boats/experimental-manifest.json"},
    {roll_back, {}, {apply}},
};

// The pack is brought in for all works, even those that do not use it, so that the start is the
// same.
struct Prepared : EnhancedGame {
    explicit Prepared(const Work& work) {
        bring_pack();
        for (auto command : work.before) REQUIRE(is_done((*this)(command)));
    }
    // An original counts as kept if the game has it under its own name or if any backup, whatever
    // its name, has the same bytes.
    bool keeps_originals() const {
        const auto game = now(), kept = content_of(backups);
        return std::ranges::all_of(original, [&](auto& file) {
            return is_in(game, file.first, file.second) ||
                   std::ranges::any_of(kept, [&](auto& backup) { return backup.second == file.second; });
        });
    }
    // The same button once more, and the way back: nothing is left of it all.
    void finish(const Work& work) {
        // A restore that was killed after its last step has nothing left to undo, so pressing the
        // button again must be refused; in the other cases it must succeed. The check below
        // compares the two as opposites.
        const bool has_ended = work.way_back.empty() && content_of(backups).empty();
        CHECK(is_done((*this)(work.command)) != has_ended);
        if (!work.way_back.empty()) CHECK(is_done((*this)(work.way_back)));
        CHECK(now() == original);
        CHECK(content_of(backups) == FolderContent());
    }
};

}

TEST_CASE("a game gets newer libraries, and finds every file as before") {
    EnhancedGame game;
    const auto upgraded = json::read<json::Value>(game(upgrade)).value();
    FolderContent expected = game.original;
    expected["NVNGX_DLSS.dll"] = x64_library("new resolution");
    expected["plugins/sl.common.dll"] = x64_library("new runtime");
    CHECK(game.now() == expected);
    CHECK(upgraded.has("alreadyLatestCount", 2));
    CHECK(upgraded.has("backedUpFiles", 2));
    CHECK(upgraded.find("settings")->has("dlssUpgradedVersion", "Streamline v2.14.16 / NGX 310.9.16"));

    // An update of the game brings a library that comes before the others, and one of them anew.
    const auto first = content_of(game.backups / "boats");
    write_text(game.root / "nvngx_deepdvc.dll", x64_library("vibrance"));
    CHECK(game(upgrade) == "! Could not open DLL file for verification.");      // the SDK has none
    std::filesystem::remove(game.root / "nvngx_deepdvc.dll");
    // "Add-on" sorts before the names already backed up. If backups were simply numbered anew,
    // this one could overwrite an original.
    lay(game.root / "Add-on", {{"nvngx_dlss.dll", x64_library("another")}});
    CHECK(is_done(game(upgrade)));
    for (auto& [name, content] : content_of(game.backups / "boats"))
        if (name != "manifest.json" && first.contains(name)) CHECK(content == first.at(name));

    const auto restored = json::read<json::Value>(game(restore)).value();
    expected = game.original;
    // The late library goes back to what it was when it was first replaced, not to anything from
    // the first upgrade.
    expected["Add-on/nvngx_dlss.dll"] = x64_library("another");
    CHECK(game.now() == expected);
    CHECK(restored.find("settings")->has("dlssUpgradedVersion", nullptr));
    CHECK_FALSE(std::filesystem::exists(game.backups / "boats"));
    CHECK(game(restore) == "! No Tolvu DLSS backup was found for this game.");
}

TEST_CASE("a pack goes beside the game's program and its neural part beside its libraries") {
    EnhancedGame game;
    CHECK(game(apply) == "! Import your local Experimental DLSS 5 / OptiScaler pack (.zip or folder) first.");
    game.bring_pack();
    const auto applied = json::read<json::Value>(game(apply)).value();
    CHECK(applied.has("experimentalDeployedFiles", 4));       // with its tuning
    auto now = game.now();
    CHECK(now["DXGI.dll"] == x64_library("hook"));
    CHECK(now["plugins/nvngx_dlssnr.dll"] == x64_library("neural"));
    CHECK(now["dlss5.ini"].contains("Preset=anti-slop-balanced\n"));
    CHECK(text_in(game.backups / "boats/exp_orig_tuning_dlss5.ini") == "; mine");
    // The pack's DXGI.dll takes the place of the game's dxgi.dll. On a file system that tells case
    // apart both could remain, so the old spelling has to go.
    CHECK_FALSE(now.contains("dxgi.dll"));

    const auto tune = [&](std::string tuning) {
        return game.Profile::operator()("exe_rtx_save_experimental_tuning",
                                        R"({"gameId":"boats","tuning":)" + tuning + "}");
    };
    CHECK(is_done(tune(R"({"modelScalePercent":5,"frameGenMode":"3x","toggleKey":"F9"})")));
    // 5 percent is raised to 50, written as 0.50, while 300 below is refused.
    CHECK(game.now()["dlss5.ini"].contains("ModelResolutionScale=0.50\n"));
    // F9 is not taken over: the file has F6. The mode "3x" becomes the multiplier 3.
    CHECK(game.now()["dlss5.ini"].ends_with("ToggleKey=F6\n\n[FrameGen]\nEnabled=true\nMultiplier=3\n"));
    CHECK_FALSE(is_done(tune(R"({"modelScalePercent":300})")));
    CHECK(is_done(game(roll_back)));
    // This includes the player's own dlss5.ini, although the tuning was rewritten after its backup
    // was made.
    CHECK(game.now() == game.original);
    CHECK(game(roll_back) == "! No experimental DLSS 5 / OptiScaler pack is active for this game.");
}

TEST_CASE("newer libraries and a pack never take each other's files for originals") {
    EnhancedGame game;
    // The pack brings a library with the same name as one that the upgrade replaces, so both lay
    // claim to it.
    lay(game.folder / "brought", {{"nvngx_dlss.dll", x64_library("companion")}});
    REQUIRE(enhancer::import_pack(game.store, game.pack, game.folder / "brought", files::always));
    REQUIRE(is_done(game(upgrade)));
    REQUIRE(is_done(game(apply)));
    const auto both = game.now();
    // With the pack on top, a new upgrade could back up the pack's file as an original, and a
    // restore could pull the file from under it. The pack therefore has to go first.
    for (auto command : {upgrade, restore}) CHECK(game(command) == "! Remove the experimental pack first.");
    CHECK(game.now() == both);
    CHECK(is_done(game(roll_back)));
    CHECK(is_done(game(restore)));
    CHECK(game.now() == game.original);
}

TEST_CASE("where nobody may write to a game, no backup stays for ever") {
    // The two works that make backups.
    for (const Work& work : {works[0], works[2]}) {
        Prepared game(work);
        // Set only once the game is prepared, since that writes to it. Paths inside the game are
        // denied; the zero error code lets all others through, so backups can be made.
        files::interfere([&](files::Step, const files::Path& path) {
            return std::make_error_code(files::path_inside(game.root, path) ? std::errc::permission_denied : std::errc());
        });
        CHECK_FALSE(is_done(game(work.command)));
        // Still under the denial: the way back must succeed without writing to the game, as
        // nothing there was changed.
        CHECK(is_done(game(work.way_back)));
        files::interfere({});
        CHECK(content_of(game.backups) == FolderContent());
    }
}

TEST_CASE("wherever the launcher is killed, no original is lost and the same button finishes the work") {
    for (const Work& work : works) {
        CAPTURE(work.command);
        int kills = 0;
        // Each round prepares a new game and kills the command one step later, until a round
        // reaches its end.
        for (bool killed = true; killed; ++kills) {
            CAPTURE(kills);
            Prepared game(work);
            killed = killed_at(kills + 1, [&] { (void)game(work.command); });
            CHECK(game.keeps_originals());
            if (killed) game.finish(work);
        }
        CHECK(kills > 15);
    }
}

TEST_CASE("wherever the launcher is killed, the way back leaves nothing behind") {
    for (const Work& work : works) {
        if (work.way_back.empty()) continue;
        for (int kills = 1;; ++kills) {
            CAPTURE(kills);
            Prepared game(work);
            const bool killed = killed_at(kills, [&] { (void)game(work.command); });
            // The list of originals marks the beginning. Without it the way back is refused, and
            // that is right only because the game is still untouched, which the next check
            // confirms for both cases.
            const bool has_begun = content_of(game.backups).contains(work.list);
            CHECK(is_done(game(work.way_back)) == has_begun);
            CHECK(game.now() == game.original);
            if (has_begun) CHECK(content_of(game.backups) == FolderContent());
            // Leaves after the checks, so the round without a kill is checked as well.
            if (!killed) break;
        }
    }
}

TEST_CASE("on a full disk each file is the old or the new one") {
    for (const Work& work : works) {
        CAPTURE(work.command);
        // One undisturbed run gives the two states that each file is compared with.
        Prepared done(work);
        const auto before = done.now();
        REQUIRE(is_done(done(work.command)));
        const auto after = done.now();
        int refusals = 0;
        for (bool refused = true; refused; ++refusals) {
            CAPTURE(refusals);
            Prepared game(work);
            {
                // Lives only in this block, so that the checks and the finishing below can write
                // again. The number chooses which write meets the full disk.
                const At full(files::Step::write, refusals + 1, game.folder.path,
                              [] { return std::make_error_code(std::errc::no_space_on_device); });
                refused = !is_done(game(work.command));
            }
            // Old and new files may be mixed, but none may be half written, and a temporary file
            // left in the game would fail here too, since neither state has its name.
            for (auto& [name, content] : game.now())
                CHECK((is_in(before, name, content) || is_in(after, name, content)));
            CHECK(game.keeps_originals());
            if (refused) game.finish(work);
        }
        CHECK(refusals > 2);
    }
}

TEST_CASE("what could cost an original is refused before any file of the game changes") {
    // Holds its work by reference, so the works made below must outlive the cases.
    struct Case { const Work& work; std::function<void(const EnhancedGame&)> spoil; const char* refusal; };
    // Leaves a list that starts as JSON and breaks off, which cannot be read.
    const auto list = [](auto name) { return [=](auto& game) { write_text(game.backups / "boats" / name, "{"); }; };
    const auto backup = [](auto name) {
        return [=](auto& game) { write_text(game.backups / "boats" / name, "other"); };
    };
    // The same command has already run once, so it meets its own backups and list.
    const Work again{upgrade, {}, {upgrade}}, apply_again{apply, {}, {apply}};
    const Case cases[] = {
        {again, backup("orig_001_sl.common.dll"), "Existing factory backup checksum did not match; upgrade aborted."},
        {again, list("manifest.json"),
         "Existing factory backup file is missing or unreadable; upgrade aborted to protect game files."},
        {works[1], backup("orig_001_sl.common.dll"),
         "Factory backup file failed SHA-256 verification; original files were not modified."},
        {works[1], list("manifest.json"), "No Tolvu DLSS backup was found for this game."},
        {works[1], [](auto& game) {
             std::filesystem::remove(game.root / "plugins/sl.common.dll");
             std::filesystem::create_symlink("/etc/hostname", game.root / "plugins/sl.common.dll");
         }, "Target game DLL is an unsafe symbolic link."},
        {works[2], [](auto& game) {
             std::filesystem::create_symlink("/etc/hostname", game.root / "plugins/nvngx_dlssnr.dll");
         }, "Target file in game folder is an unsafe symbolic link."},
        {apply_again, list("experimental-manifest.json"),
         "The list of original files that a pack replaced in this game cannot be read. Nothing was changed."},
        {works[3], backup("exp_orig_000_dxgi.dll"),
         "Factory backup checksum mismatch; files were left untouched for safety."},
        {works[0], [](auto& game) { write_text(game.root / "EasyAntiCheat.exe", ""); },
         "Refusing to modify game DLLs because anti-cheat (Easy Anti-Cheat) was detected in this folder."},
    };
    for (auto& [work, spoil, refusal] : cases) {
        Prepared game(work);
        spoil(game);
        // Taken after the damage, so that only changes by the command itself count.
        const auto before = game.now();
        CHECK(game(work.command) == std::string("! ") + refusal);
        CHECK(game.now() == before);
    }
}

TEST_CASE("a list of originals names no file outside of the game and its backups") {
    struct Case { const char *key, *value, *refusal; };
    const Case cases[] = {
        {"relativePath", "../Boats.exe", "Backup manifest contained an invalid relative path."},
        {"relativePath", "/etc/hostname", "Backup manifest contained an invalid relative path."},
        {"backupFile", "..\\\\other", "Backup manifest contained an invalid backup filename."},
        {"backupFile", "../other", "Backup manifest contained an invalid backup filename."}};
    for (auto& [key, value, refusal] : cases) {
        EnhancedGame game;
        REQUIRE(is_done(game(upgrade)));
        std::string list = text_in(game.backups / "boats/manifest.json");
        // Skips the opening quote, the key and the four characters between key and value: for
        // backupFile, 10 + 5 = 15. The search runs from the end, so the last entry is spoiled;
        // that no file changes shows that the entries before it were not restored either.
        const auto start = list.rfind('"' + std::string(key) + "\": \"") + std::string_view(key).size() + 5;
        write_text(game.backups / "boats/manifest.json", list.replace(start, list.find('"', start) - start, value));
        const auto before = game.now();
        CHECK(game(restore) == std::string("! ") + refusal);
        CHECK(game.now() == before);
    }
    EnhancedGame game;                                        // nor does one of what the game did not have
    lay(game.backups / "boats", {{"experimental-manifest.json",
                                  R"({"gameId":"boats","scanRoot":)" + json::compact(game.root.native()) +
                                  R"(,"sourceName":"","createdAt":1,"items":[)"
                                  R"({"relativePath":"new.dll","existedBefore":false,"originalBytes":0,)"
                                  R"("backupFile":"../../library-v1.json","installedSha256":""}]})"}});
    // The entry says that the game had no such file, so rolling back has nothing to fetch from the
    // backup's path. The command succeeds and must leave the file that this path points to alone.
    CHECK(is_done(game(roll_back)));
    CHECK(std::filesystem::exists(game.folder / "library-v1.json"));
}
