/*
 * Checks how an installed entry becomes a launch command: its arguments, working folder and
 * environment, and the settings files made on the way. Installed lays out a temporary library with
 * a valid program for each game and turns a command, or its refusal, into one string to compare.
 * Some tests register support for an id while a local object lives; others use ids that the
 * launcher already knows. The last test passes the command on to the check for disc data.
 */
#include "launch/launch_command.h"
#include "catalogue/recipes.h"
#include "launch/disc_data.h"
#include "support/program.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace launch;
using catalogue::ManagedProfile, catalogue::shadps4_core;

namespace {

const platform::Runner runner{{"runner"}};

struct Installed : TemporaryFolder {
    // Writes the program anew on each call and hashes it, so the entry matches the file on disk.
    // Files beside the program stay, which later tests rely on. The entry counts as managed until
    // a test resets that.
    library::Entry entry(const std::string& game, std::vector<std::string> arguments = {},
                         std::uint64_t asset = 1) const {
        const auto program =
            files::validate_windows_executable(write_program(path / "games" / game / "Program.exe")).value();
        library::Entry entry{.game_id = game, .now = {.executable = program.path, .sha256 = program.sha256,
                                                      .arguments = std::move(arguments)}};
        entry.now.managed.emplace().current.asset_id = asset;
        return entry;
    }
    Path folder(std::string_view game) const { return path / "games" / game; }
    Path profile(std::string_view game) const { return path / "application-profiles" / game; }
    // The arguments with what the launcher adds, or the refusal.
    std::string arguments(const library::Entry& entry) const {
        // Angle brackets show where one argument ends, so a path with a space cannot pass for two.
        // No arguments give an empty string.
        const auto command = build_launch_command(path, entry, runner);
        if (!command) return command.error().text;
        std::string line;
        for (auto& argument : command->arguments) line += "<" + argument + ">";
        return line;
    }
};

// A recipe that sets nothing but the kind of profile, so that what is added comes from that kind
// alone.
catalogue::Support engine(ManagedProfile profile) {
    catalogue::Support support{.mode = "engine", .notes = {}, .recipe = catalogue::Recipe{}};
    support.recipe->managed_profile = profile;
    return support;
}

}

TEST_CASE("a managed application gets a place of its own for its settings, unless the player chose one") {
    const Installed library;
    struct Case { ManagedProfile kind; std::string added; std::vector<const char*> chosen, not_chosen; };
    const std::string folder = library.profile("app");
    using enum ManagedProfile;
    // For each kind, "chosen" has arguments that already name a place, so nothing is added;
    // "not_chosen" has near misses that still get the addition, in front of them. Case counts for
    // some programs and not for others: -BASEDIR is not Stella's switch, but -CONF is AppleWin's.
    for (auto& [kind, added, chosen, not_chosen] : {
             Case{stella, "<-basedir><" + folder + ">", {"-basedir", "-baseinappdir"}, {"-BASEDIR"}},
             {ymir, "<--profile><" + folder + ">", {"--profile", "--profile=x", "-p", "-u", "--user"},
              {"--profiles", "--user=x"}},
             {applewin, "<-conf><" + folder + "/applewin.ini>", {"-conf", "-CONF"}, {"-config"}},
             {pcsx2, "<-datapath><" + folder + ">", {"-datapath", "-portable"}, {"portable"}},
             {dolphin, "<--user><" + folder + ">", {"-u", "--user", "--user=x"}, {"--USER"}},
             {lararadu, "", {}, {"--user"}}}) {
        const catalogue::SupportFor app("app", engine(kind));
        CHECK(library.arguments(library.entry("app")) == added);
        for (std::string own : chosen) CHECK(library.arguments(library.entry("app", {own})) == "<" + own + ">");
        for (std::string own : not_chosen)
            CHECK(library.arguments(library.entry("app", {own})) == added + "<" + own + ">");
    }
    // The configuration file that AppleWin is pointed to has been created, empty.
    CHECK(text_in(library.profile("app") / "applewin.ini") == "");
    {
        const catalogue::SupportFor app("app", engine(dolphin));
        const auto command = build_launch_command(library.path, library.entry("app"), {{"wine"}}).value();
        // Index 1 is the path after --user, here in the spelling that wine's programs read.
        CHECK(command.arguments.at(1) == platform::Runner().spell(folder));
    }

    const catalogue::SupportFor app("app", engine(stella));
    auto imported = library.entry("app", {"x"});
    // A program that the player imported keeps its arguments unchanged, even under an id with a
    // profile.
    imported.now.managed.reset();
    CHECK(library.arguments(imported) == "<x>");
    // The calls above created the folder, and a link can only be made once its name is free.
    std::filesystem::remove_all(library.profile("app"));
    std::filesystem::create_directory_symlink(library.folder("app"), library.profile("app"));
    CHECK(library.arguments(library.entry("app")) == "Linked application profiles need manual setup.");
}

TEST_CASE("Playnite's folder is named in full") {
    const Installed library;
    const catalogue::SupportFor playnite("playnite", engine(ManagedProfile::playnite)),
                                other("other", engine(ManagedProfile::playnite));
    CHECK(library.arguments(library.entry("playnite", {"--startdesktop"})) ==
          "<--userdatadir><" + library.profile("playnite").string() + "><--startdesktop>");
    // The switch is recognized in any case, also with its value attached.
    CHECK(library.arguments(library.entry("playnite", {"--UserDataDir=x"})) == "<--UserDataDir=x>");
    // The kind of profile is tied to one id; another that claims it is refused instead of getting
    // a folder.
    CHECK(library.arguments(library.entry("other")) == "Invalid managed Playnite profile identity.");
}

TEST_CASE("shadPS4's launcher works in its profile, and nowhere else") {
    const Installed library;
    auto emulator = library.entry("shadps4");
    // A reference into the entry, so the root and files set through it are part of what is
    // launched.
    auto& installed = emulator.now.managed->current;
    installed.root = library.folder("shadps4");
    const auto core = files::validate_windows_executable(write_program(installed.root / shadps4_core)).value();
    // The core is listed with its real hash, and its path then has to turn up in the launcher's
    // settings.
    installed.files = {{std::string(shadps4_core), core.sha256, 0}};
    const auto command = build_launch_command(library.path, emulator, runner);
    REQUIRE(command);
    CHECK(command->folder == library.profile("shadps4"));
    CHECK(text_in(command->folder / "launcher/qt_ui.ini").contains(core.path.native()));
    // A folder chosen by the player conflicts with the profile that the launcher must run in, so
    // it is refused and not silently replaced.
    emulator.now.working_directory = library.path;
    CHECK(library.arguments(emulator).starts_with("Managed shadPS4 needs its stable application profile."));
}

TEST_CASE("RPCS3 needs a Vulkan runtime once there is a Windows folder to hold it") {
    const Installed library;
    const auto system = library.path / "drive_c/windows/system32";
    const auto profile = [&]() -> std::string {
        // Set just for this call and removed before returning, so that no other test sees this
        // prefix.
        setenv("WINEPREFIX", library.path.c_str(), 1);
        const auto command = build_launch_command(library.path, library.entry("rpcs3"), runner);
        unsetenv("WINEPREFIX");
        return command ? command->environment.at("RPCS3_CONFIG_DIR").value() : command.error().text.substr(0, 36);
    };
    const std::string own = library.profile("rpcs3").string() + "\\";
    // Without a system folder there is nowhere to look for the runtime, so nothing is demanded
    // yet.
    CHECK(profile() == own);
    std::filesystem::create_directories(system);
    CHECK(profile() == "RPCS3 needs the Windows Vulkan runti");
    // An empty file is enough: its presence is what counts.
    write_text(system / "vulkan-1.dll", "");
    CHECK(profile() == own);
}

TEST_CASE("settings beside a program are made once and then the player's") {
    const Installed library;
    const Path file = library.folder("snes9x") / "snes9x.conf";
    CHECK(library.arguments(library.entry("snes9x")) == "");
    CHECK(text_in(file) == "[Sound\\Win]\nSoundDriver = 8\n");
    const std::string unusable = "Snes9x preferences must be a writable local file smaller than 1 MiB.";
    // The limit is 1 MiB, or 1'048'576 bytes: one byte less is accepted, the limit itself is not.
    // Either way the size stays, so the player's file is not replaced by the default text.
    for (auto& [size, answer] : {std::pair(1'048'575, std::string()), {1'048'576, unusable}}) {
        write_text(file, std::string(size, 'x'));
        CHECK(library.arguments(library.entry("snes9x")) == answer);
        CHECK(std::filesystem::file_size(file) == std::uintmax_t(size));
    }
    CHECK(library.arguments(library.entry("ludusavi")) == "");
    // The first call made this file; without the right to write, it no longer serves for settings.
    std::filesystem::permissions(library.folder("ludusavi") / "ludusavi.portable", std::filesystem::perms(0444));
    CHECK(library.arguments(library.entry("ludusavi")) ==
          "Portable settings must be a writable local file smaller than 1 MiB.");

    auto elsewhere = library.entry("noods");
    elsewhere.now.working_directory = library.path;
    CHECK(library.arguments(elsewhere) == "Portable managed settings require the application working folder. "
                                          "Clear the custom working folder or import this executable manually.");
}

TEST_CASE("arguments for a cartridge belong to one build") {
    const Installed library;
    auto entry = library.entry("game", {"--rom", "x"}, 6);
    // The entry is of build 6 but its arguments were meant for build 5, so they are dropped until
    // the two numbers agree.
    entry.cartridge_arguments_asset = 5;
    CHECK(library.arguments(entry) == "");
    entry.cartridge_arguments_asset = 6;
    CHECK(library.arguments(entry) == "<--rom><x>");
}

TEST_CASE("a cartridge's image is named as the game's runner reads it, and the player's own arguments as they are") {
    const Installed library;
    const std::string image = "/cartridges/lamborghini.z64";
    const auto entry = library.entry("pc-tesmarik-automobililamborghini-raradu", {"--rom", image, "/cartridges"});
    CHECK(library.arguments(entry) == "<--rom><" + image + "></cartridges>");
    const auto command = build_launch_command(library.path, entry, {{"wine"}}).value();
    // Only the value after --rom is respelled. The last argument is a path as well, but the
    // player's own, and stays as it is.
    CHECK(command.arguments == std::vector<std::string>{"--rom", platform::Runner().spell(image), "/cartridges"});
    // Shows that the spelling really differs; otherwise the comparison above would prove nothing.
    CHECK(command.arguments[1] != image);
}

TEST_CASE("switches of a game yield to the player's environment") {
    const Installed library;
    const std::string snow = "pc-quarnetwill-ssx3-raradu";
    // Gives the renderer that the launcher sets, or nothing if it leaves the player's in place,
    // and then the window switch, where "none" stands for an entry without a value.
    const auto renderer = [&](const char* own) {
        if (own) setenv("SSX3_RENDERER", own, 1);
        const auto command = build_launch_command(library.path, library.entry(snow, {}, 656'709'928), runner).value();
        unsetenv("SSX3_RENDERER");
        CHECK(command.environment.at("RARADU_USB") == "1");
        auto own_choice = command.environment.find("SSX3_RENDERER");
        return fmt::format("{} {}", own_choice == command.environment.end() ? "" : own_choice->second.value(),
                           command.environment.at("RARADU_FB_WINDOW").value_or("none"));
    };
    CHECK(renderer(nullptr) == "cpu 1");
    CHECK(renderer("cpu") == "cpu 1");
    // Another renderer than cpu is left to the player's environment, and the window switch that
    // goes with cpu loses its value.
    CHECK(renderer("vulkan") == " none");
    // The same game in another build gets none of these switches.
    const auto other = build_launch_command(library.path, library.entry(snow, {}, 7), runner).value();
    CHECK_FALSE(other.environment.contains("RARADU_USB"));
}

TEST_CASE("games that play from a disc say where its data belongs") {
    const Installed library;
    // Cuts the refusal to its first 43 characters, the part that the games share.
    const auto missing = [&](const library::Entry& entry) {
        const auto checked = check_disc_data(entry, build_launch_command(library.path, entry, runner).value());
        return checked ? "" : checked.error().text.substr(0, 43);
    };
    const std::string told = "Open Manage files and choose Browse files. ";
    const auto put = [&](std::string game, const Path& file) {
        std::filesystem::create_directories((library.folder(game) / file).parent_path());
        write_text(library.folder(game) / file, "");
    };
    const std::string halo = "pc-quorvel-openh3m", snow = "pc-quarnetwill-amped2-raradu",
                      fear = "pc-lindquay-fear360-raradu", sims = "pc-pemberwick-sims1-raradu";
    const std::vector<std::string> usual = {"--game_data_root", "assets", "--user_data_root", "user", "--cache_root",
                                            "cache"};
    for (auto& entry : {library.entry(halo), library.entry(snow), library.entry(fear, usual), library.entry(sims)})
        CHECK(missing(entry) == told);
    // With other arguments than expected the player may keep the data elsewhere, so nothing is
    // asked for. For the third game it is the lack of its usual arguments that differs.
    for (auto& entry : {library.entry(halo, {"x"}), library.entry(snow, {"--settings"}), library.entry(fear),
                        library.entry(sims, {"x"})})
        CHECK(missing(entry) == "");
    // All of these are empty, so the check goes by names and places, and Default.xex and disc.ISO
    // show that case does not matter.
    put(halo, "game/Default.xex"), put(halo, "game/maps/a.map");
    put(snow, "game_files/default.xbe"), put(fear, "assets/default.xex"), put(fear, "assets/game/a"),
        put(sims, "Assets/disc.ISO");
    for (auto& entry : {library.entry(halo), library.entry(snow), library.entry(fear, usual), library.entry(sims)})
        CHECK(missing(entry) == "");
}
