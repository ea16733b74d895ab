/*
 * Plays a modder from the first choice of folders to a repaired mod, with a stub in place of the
 * runner and archives made on the spot. Importing takes two steps: preparing gives a plan with a
 * token, and finishing or cancelling names that token. Files are looked at on disk between the
 * calls, to see what these left.
 */
#include "json/read.h"
#include "support/player.h"
#include "support/plugins.h"
#include "support/program.h"
#include "support/runner.h"
#include "support/seven_zip.h"
#include "support/zip.h"
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <random>

namespace {

using json::Value;

// A player with OpenMW and Morrowind on the disk, and a mod's archive.
struct Modder : Player {
    // Made after the Player it builds on, whose home gives the configuration folder.
    StubRunner runner{Launcher::configuration(home)};

    Modder() {
        // The link leads back to home itself, so `games/Lanterns.zip` is the same file by another
        // way.
        std::filesystem::create_directory_symlink(home.path, home / "games");
        write_program(home / "OpenMW/openmw.exe");
        std::filesystem::create_directories(home / "OpenMW/resources/vfs");
        write_text(home / "OpenMW/resources/vfs/builtin.omwscripts", "");
        std::filesystem::create_directory(home / "Data Files");
        write_text(home / "Data Files/Morrowind.esm", make_plugin());
        // Both folders carry Textures/lantern.dds, so its text tells which component won; the
        // plugin comes with Core.
        write_text(home / "Lanterns.zip", make_zip({{"Core/Lanterns.esp", make_plugin({"Morrowind.esm"})},
                                                    {"Core/Textures/lantern.dds", "a light"},
                                                    {"Brighter/Textures/lantern.dds", "a bright light"}}));
    }
    // Answers what the command does with the file or folder that the player picks, by a way that leads through a link.
    std::string pick(std::string_view name, std::string_view command, std::string_view arguments) {
        // The choice must be known before the command opens its dialog.
        launcher->say(fmt::format(R"({{"dialog":{}}})", json::compact((home / "games" / name).native())));
        return (*this)(command, arguments);
    }
    // A repair begins with the choice that the player once made.
    std::string import_lanterns(std::string_view mod) {
        // `mod` is JSON as it stands: null for a new import, or an id in quotes for a repair.
        const std::string plan_text = pick(
            "Lanterns.zip", "mod_profile_prepare_import", fmt::format(R"({{"profileId":"night","modId":{}}})", mod));
        // True on both sides or false on both: a repair's plan ends with the earlier choice, in
        // its order, and a new import's does not.
        CHECK(plan_text.ends_with(R"("taken":["component-1","component-0"]})") == (mod != "null"));
        const auto plan = json::read<Value>(plan_text);
        return (*this)("mod_profile_finish_import", fmt::format(
            R"({{"profileId":"night","modId":{},"token":"{}","components":["component-1","component-0"]}})", mod,
            *plan.value().find<std::string>("token")));
    }
};

}

TEST_CASE("somebody who never modded Morrowind plays it with a mod, and repairs what was changed by hand") {
    Modder player;
    CHECK(player.pick("OpenMW/openmw.exe", "import_executable", R"({"gameId":"openmw"})").starts_with("{"));
    CHECK(player("save_launch_options", R"({"gameId":"openmw","arguments":"","version":"0.48.0"})") == "null");
    // The profile is saved in spite of this message, for the next call finds it by its id.
    CHECK(player("mod_profiles_save", R"({"revision":0,"profiles":[["night","Night","openmw",[]]]})")
              .contains("Choose your Morrowind Data Files folder first."));
    const std::string night = R"({"profileId":"night"})";
    CHECK(player.pick("Data Files", "mod_profile_choose_data", night).contains(R"("issues":[])"));
    const auto snapshot = json::read<Value>(player.import_lanterns("null")).value();
    CHECK(snapshot.find<json::Array>("pendingImports")->empty());
    const std::string mod = *snapshot.find<json::Array>("packages")->at(0).find<std::string>("id");

    // atoi() gives 0 for an answer that starts with no number, such as a refusal with its `!`.
    CHECK(std::atoi(player("mod_profile_launch", night).c_str()) > 0);
    const std::filesystem::path storage = player.data() / "mod-profiles-v1", folder = storage / "profiles/night";
    CHECK(player.runner.started().contains("\n--replace\nconfig\n--config\n" + folder.native() + "\n\n"));
    const std::string configuration = text_in(folder / "openmw.cfg");
    CHECK(configuration.contains("content=Morrowind.esm\ncontent=Lanterns.esp\n"));
    write_text(folder / "settings.cfg", "the player's");
    player.runner.end();
    player.wait_for([](const Value& now) { return now.find<json::Array>("running")->empty(); });

    std::filesystem::path file;
    // One mod has been imported, so the last package seen is the one.
    for (auto& package : std::filesystem::directory_iterator(storage / "packages"))
        file = package.path() / "Textures/lantern.dds";
    CHECK(text_in(file) == "a bright light");                        // of the later component
    std::filesystem::remove(file);
    write_text(file, "no light");
    // A launch looks at the files first, so the changed text stops it until the import is done
    // again.
    CHECK(player("mod_profile_launch", night).starts_with("! Lanterns has changed or is damaged."));
    CHECK(player.import_lanterns('"' + mod + '"').starts_with("{"));
    CHECK(text_in(file) == "a bright light");
    CHECK(player("mod_profile_verify_files", night).starts_with("{"));
    CHECK(std::atoi(player("mod_profile_launch", night).c_str()) > 0);
    // The second launch leaves the same configuration, and the player's own settings are
    // untouched.
    CHECK(text_in(folder / "openmw.cfg") == configuration);
    CHECK(text_in(folder / "settings.cfg") == "the player's");
}

TEST_CASE("an archive can be dropped while it is taken apart, and afterwards") {
    Modder player;
    // The mod `own` has no version yet and is switched off; importing into it must fill in the
    // first and leave the second.
    player("mod_profiles_save", R"({"revision":0,"profiles":[["night","Night","openmw",[["own",null,false]]]]})");
    const std::string night = R"({"profileId":"night"})", own = R"({"profileId":"night","modId":"own"})";
    const std::filesystem::path imports = player.data() / "mod-profiles-v1/imports";

    std::string noise;                                        // which takes its time to unpack
    // A million numbers of four bytes. Being random they hardly compress, and the default seed
    // makes them the same on each run.
    for (std::mt19937 random; noise.size() < 4'000'000;) append_number<std::uint32_t>(noise, random());
    write_text(player.home / "Noise.7z", make_7z({{"sound/noise.wav", noise}}, [](auto& contents) {
        return pack(contents, {}, false);
    }));
    player.launcher->say(fmt::format(R"({{"dialog":"{}"}})", (player.home / "Noise.7z").native()));
    // begin() returns before the answer, so the test can act while the archive is unpacked.
    const int preparation = player.launcher->begin("mod_profile_prepare_import", night);
    // The first progress shows that the import is under way and gives the name by which the
    // operation is ended.
    const auto progress = json::read<Value>(player.launcher->event("tolvu-mod-progress")).value();
    const std::string game = *progress.find<std::string>("gameId");
    CHECK(player("end_operation", fmt::format(R"({{"name":"{}"}})", game)) == "null");
    CHECK(player.launcher->answer(preparation) == "! The mod import was stopped.");
    CHECK(std::filesystem::is_empty(imports));

    const auto plan = json::read<Value>(player.pick("Lanterns.zip", "mod_profile_prepare_import", night)).value();
    const std::string token = *plan.find<std::string>("token");
    const std::string finish = fmt::format(R"("token":"{}","components":["component-0"]}})", token);

    // Prepared data needs no choice. It is kept for the mod that the profile has, which stays switched off.
    write_text(player.home / "Own.zip", make_zip({{"textures/own.dds", "own"}}));
    CHECK(player.pick("Lanterns.zip", "mod_profile_import_archive", own).starts_with("! This archive has multiple"));
    const auto snapshot = json::read<Value>(player.pick("Own.zip", "mod_profile_import_archive", own)).value();
    const Value& choice = *snapshot.at("/profiles/0/mods/0");
    CHECK(*choice.find<std::string>("id") == "own");
    CHECK(choice.find<std::string>("version")->starts_with("sha256-"));
    CHECK_FALSE(*choice.find<bool>("enabled"));

    // Own.zip has changed the profile since the plan was made. The refusal keeps the plan, whose
    // token can still be cancelled.
    CHECK(player("mod_profile_finish_import", R"({"profileId":"night",)" + finish) ==
          "! The profile changed during import. Cancel this plan and choose the archive again.");
    CHECK(player("mod_profile_cancel_import", fmt::format(R"({{"token":"{}"}})", token)) == "null");
    CHECK(player("mod_profile_cancel_import", R"({"token":"last"})") == "! Choose a current archive import.");
    CHECK(std::filesystem::is_empty(imports));
}
