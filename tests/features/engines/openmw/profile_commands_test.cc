/*
 * Drives OpenMW mod profiles from the commands down to the files on disk. Commands are called by
 * name with JSON and answer in text, where a leading "! " marks a refusal. Each test makes its own
 * Modder, so nothing carries over from one to the next. The usual order is to save a profile
 * first, since the helpers that choose data or import a mod load the registry from storage, change
 * its entry for that profile and write it back. Later tests call the functions beneath the
 * commands, to stop them at each step and compare the folders that are left.
 */
#include "engines/openmw/preparation.h"
#include "engines/openmw/profile_launch.h"
#include "engines/openmw/profiles.h"
#include "engines/openmw/zip_import.h"
#include "launch/state.h"
#include "library/document.h"
#include "library/launch_target.h"
#include "support/desktop.h"
#include "support/killed.h"
#include "support/plugins.h"
#include "support/profile.h"
#include "support/program.h"
#include "support/runner.h"
#include "support/zip.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace engines::openmw;

namespace {

// A player with an engine, the game's data and a profile.
struct Modder : ::Profile {
    Desktop desktop;
    // Registered with the states below, so a test that takes this lock makes the commands find it
    // busy.
    ModOperationsLock operations{Rank::feature, "Mod profiles are busy."};
    StubRunner runner{folder.path};
    const Path engine = folder / "engine/openmw.exe", storage = mod_storage_folder(folder.path).value();

    // The temporary folder plays several parts: it holds the engine, is the game's data folder and
    // is where configurations are looked for. Morrowind.esm may be empty, because a plugin that
    // names it as its master is still accepted. The shell and the lock are added to the states
    // before any command runs.
    Modder() {
        states.add(operations);
        states.add(*desktop.shell);
        write_program(engine);
        write_text(folder / "Morrowind.esm", "");
        std::filesystem::create_directories(folder / "engine/resources/vfs");
        write_text(folder / "engine/resources/vfs/builtin.omwscripts", "");
        auto core = store.lock();
        (*core)->launch->configuration_folder = folder.path;
    }
    // May be called again: the latest program, arguments and version are what the next launch
    // looks at. An empty program stands for the engine that the constructor wrote.
    void add_engine(std::string_view arguments = "", std::string_view version = "0.48.0", const Path& program = {}) {
        auto core = store.lock();
        auto& library = *(*core)->library;
        REQUIRE(import_executable(library, "openmw", "OpenMW",
                                  files::validate_windows_executable(program.empty() ? engine : program).value()));
        REQUIRE(save_launch_options(library, "openmw", arguments, version));
    }
    // Takes the profiles as a raw JSON array, and the revision that the caller last saw. An
    // outdated revision is refused, and success answers with the whole new snapshot.
    std::string save(std::string_view profiles, int revision) const {
        return (*this)("mod_profiles_save", fmt::format(R"({{"profiles":{},"revision":{}}})", profiles, revision));
    }
    // Writes the registry directly instead of going through a command. The key must be the
    // profile's id, as the folder is looked up by it.
    void choose_data() {
        Registry registry = load_mod_registry(storage).value();
        registry.data_paths["evening"] = folder.path;
        REQUIRE(write_mod_registry(storage, registry));
    }
    // With one file that replaces the game's.
    Package import_lanterns() {
        // Needs a saved profile, as it fills profiles[0], and replaces that profile's mods instead
        // of adding to them. The files are unpacked before the registry that names them is
        // written, so a stop in between leaves files that no registry knows.
        write_text(folder / "Lanterns.zip", make_zip({{"Lanterns.esp", make_plugin({"Morrowind.esm"})},
                                                      {"Textures/lantern.dds", "a light"}}));
        Registry registry = load_mod_registry(storage).value();
        Package package = import_mod_zip(storage, folder / "Lanterns.zip").value();
        registry.profiles[0].mods = {{package.id, package.version, true}};
        REQUIRE(record_package_version(registry, package));
        REQUIRE(write_mod_registry(storage, registry));
        return package;
    }
    // Answers with the process id as text, or with a refusal.
    std::string play() const { return (*this)("mod_profile_launch", R"({"profileId":"evening"})"); }
};

constexpr std::string_view evening = R"([{"id":"evening","name":"Evening","gameId":"openmw","mods":[]}])";

}

TEST_CASE("pages see profiles with what keeps them from being played") {
    Modder modder;
    CHECK(modder("mod_profiles_snapshot") ==
          R"({"version":1,"revision":0,"profiles":[],"packages":[],"reviews":{},"pendingImports":[]})");
    // The first save takes revision 0 to 1. It succeeds although no data folder is chosen, because
    // that is only listed as an issue of the profile.
    const std::string saved = modder.save(evening, 0);
    CHECK(saved.contains(R"("revision":1)"));
    CHECK(saved.contains(R"("evening":{"issues":["Choose your Morrowind Data Files folder first."],)"
                         R"("overrides":[]})"));
    // Revision 0 is outdated by now. The snapshot after it equals the earlier answer, so the
    // refused save has changed nothing.
    CHECK(modder.save("[]", 0) == "! Profiles changed. Reload them before saving.");
    CHECK(modder("mod_profiles_snapshot") == saved);
    // With no mods there are no files to fail the check, and the answer is the same snapshot as
    // before.
    CHECK(modder("mod_profile_verify_files", R"({"profileId":"evening"})") == saved);
    CHECK(modder("mod_profile_verify_files", R"({"profileId":"gone"})") == "! Choose a profile first.");

    // Held until the test ends, so commands that need the lock can no longer succeed after this
    // line.
    const auto other = modder.operations.try_lock();
    for (auto* command : {"mod_profile_verify_files", "mod_profile_launch"})
        CHECK(modder(command, R"({"profileId":"evening"})") == "! Another mod operation is in progress.");
}

TEST_CASE("a mod folder that cannot be used is told each time, and serves again once it is in order") {
    Modder modder;
    std::filesystem::remove_all(modder.storage);
    // A plain file where the folder belongs keeps the folder from being created.
    write_text(modder.storage, "");
    // Asked twice, because the second answer must be the same refusal and not depend on what the
    // first attempt left behind.
    for (int i = 0; i < 2; ++i) CHECK(modder.save(evening, 0) == "! The mod storage folder could not be created.");
    std::filesystem::remove(modder.storage);
    // The same Modder goes on without a restart, and revision 0 is still right since neither
    // refused save counted.
    CHECK(modder.save(evening, 0).contains(R"("revision":1)"));
}

TEST_CASE("the engine starts with the profile's configuration in place of the player's own") {
    Modder modder;
    // From here each step removes one obstacle and expects the next refusal, so the order of the
    // calls is also the order in which a launch checks things.
    modder.save(evening, 0);
    CHECK(modder.play() == "! Add OpenMW to your Tolvu library first.");
    // The launcher is a valid program for the library, so it is refused only when the profile is
    // played.
    modder.add_engine("", "0.48.0", write_program(modder.folder / "engine/openmw-launcher.exe"));
    CHECK(modder.play() == "! Select the OpenMW engine executable, not the setup program or launcher.");
    modder.add_engine("--new-game");
    CHECK(modder.play() == "! Clear custom launch arguments before using an isolated mod profile. Your saved arguments "
                           "were kept.");
    modder.add_engine("", "nightly");
    CHECK(modder.play().starts_with("! This profile needs OpenMW 0.48 or later."));
    modder.add_engine();
    // The engine is in order now, but no data folder is chosen. An unknown profile is therefore
    // noticed before its data is asked for.
    CHECK(modder("mod_profile_launch", R"({"profileId":"gone"})") == "! The selected profile is unavailable.");
    CHECK(modder.play() == "! Choose your Morrowind Data Files folder first.");

    modder.choose_data();
    const std::string process = modder.play(), folder = modder.storage / "profiles/evening";
    // A refusal starts with "!", on which std::stoi throws, so this also fails if the game was not
    // started.
    CHECK(std::stoi(process) > 0);
    // One argument per line after the program. Replacing "config" makes the engine drop the
    // configurations it would otherwise read, which leaves the profile's folder as the one that
    // counts.
    const std::string command = modder.engine.native() + "\n--replace\nconfig\n--config\n" + folder + "\n\n";
    CHECK(modder.runner.started().contains(command));
    CHECK(text_in(folder + "/openmw.cfg").contains("content=builtin.omwscripts\n"));
    // While the game runs, neither a second launch nor a save may touch files that it could be
    // reading.
    CHECK(modder.play() == "! Close the tracked game before changing its files.");
    CHECK(modder.save("[]", 2) == "! Close the tracked game before changing its files.");
    modder.runner.end();
}

// Both the check and the launch compare the unpacked files with what was recorded at import. A new
// import of the same archive goes to the same folder, named by the archive's digest, and repairs
// it.
TEST_CASE("a file that was changed by hand is told and never played, until its archive is imported again") {
    Modder modder;
    modder.add_engine();
    modder.save(evening, 0);
    modder.choose_data();
    const Package package = modder.import_lanterns();
    const auto verify = [&] { return modder("mod_profile_verify_files", R"({"profileId":"evening"})"); };
    CHECK(verify().starts_with(R"({"version":1,)"));

    const Path configuration = modder.storage / "profiles/evening/openmw.cfg";
    const Path file = modder.storage / "packages" / package.archive_sha256 / "Textures/lantern.dds";
    // "A light" has 7 bytes like "a light", so the size gives nothing away and the content itself
    // has to be compared.
    write_text(file, "A light");
    const std::string damaged = "! Lanterns has changed or is damaged. Reimport its original ZIP; your current files "
                                "are preserved.";
    CHECK(verify() == damaged);
    CHECK(modder.play() == damaged);
    // The launch checks the mods before it writes the configuration, so a refused one leaves no
    // file here.
    CHECK_FALSE(std::filesystem::exists(configuration));
    const Registry registry = load_mod_registry(modder.storage).value();
    // The error also carries the id of the mod, so that a caller need not search the sentence for
    // it.
    CHECK(verify_mods(modder.storage, registry, registry.profiles[0].mods).error().about == package.id);

    modder.import_lanterns();
    CHECK(text_in(file) == "a light");
    CHECK(std::stoi(modder.play()) > 0);
    modder.runner.started();
    // The game's master comes before the plugin that depends on it.
    CHECK(text_in(configuration).contains("content=Morrowind.esm\ncontent=Lanterns.esp\n"));
    modder.runner.end();
}

TEST_CASE("whoever checks a profile's files hears how far he is, and may stop") {
    Modder modder;
    modder.save(evening, 0);
    modder.import_lanterns();
    const Registry registry = load_mod_registry(modder.storage).value();
    std::uint64_t total = 0;
    std::atomic<std::uint64_t> done = 0;
    // The function given to verify_mods hears the total number of bytes and returns the one that
    // is then called with each further amount. The total is thus known before progress is counted.
    const auto check = [&](const files::GoOn& go_on) {
        return verify_mods(modder.storage, registry, registry.profiles[0].mods, [&](std::uint64_t bytes) {
            total = bytes;
            return go_on;
        });
    };
    // The comma adds the amount and then returns an empty success, which means to go on. The
    // counter is atomic, so it also adds up if several threads report.
    CHECK(check([&](std::uint64_t more) { return done += more, Result<>(); }));
    // The texture alone has 7 bytes, so a larger total shows that the plugin is counted too. The
    // amounts must add up to exactly that total.
    CHECK(total > 7);
    CHECK(done == total);
    // The caller's own error comes back unchanged and is not turned into a message about damaged
    // files.
    CHECK(check([](std::uint64_t) { return fail("Stopped."); }).error() == Error("Stopped."));
}

TEST_CASE("files that the registry has no room for do not stay") {
    Modder modder;
    modder.save(evening, 0);
    const Package package = modder.import_lanterns();
    Registry registry = load_mod_registry(modder.storage).value();
    // Fills the history with versions "0" to "7" beside the current one, which leaves no room for
    // another. They all share one digest, so one folder serves them.
    for (int i = 0; i < 8; ++i)
        registry.history[package.id].emplace_back(package).version = std::to_string(i);
    REQUIRE(write_mod_registry(modder.storage, registry));

    write_text(modder.folder / "Newer.zip", make_zip({{"Lanterns.esp", make_plugin()}}));
    // Unpacks the archive and gives a token for it. The limit is met only when the import is
    // finished with that token.
    const std::string token = prepare_pending_import(modder.storage, modder.folder / "Newer.zip",
                                                     {"evening", package.id, registry.revision}).value().token;
    CHECK(modder("mod_profile_finish_import", fmt::format(
              R"({{"profileId":"evening","modId":"{}","token":"{}","components":["component-0"]}})", package.id,
              token)).starts_with("! This mod has reached its retained-version limit."));
    // The newer archive has different contents and so another digest. Anything left of it would
    // show up here under a different name.
    for (const char* folder : {"packages", "choices"})
        for (auto& left : std::filesystem::directory_iterator(modder.storage / folder))
            CHECK(left.path().filename() == package.archive_sha256);
}

// Writing a registry that has grown too big drops packages that no profile chose, then their
// folders. The test kills that write at every step and checks that the registry never names a
// folder that is gone.
TEST_CASE("mods that no profile chose make room for new ones, whenever that is cut short") {
    Modder modder;
    modder.save(evening, 0);
    const Package lanterns = modder.import_lanterns();
    const auto unneeded = [&](const std::string& id, char digit) {                // until somebody chooses it
        // Titles of six million letters make the registry's file big: two such packages come to 12
        // million, and the third, added below, to 18 million. The digit makes a digest of the
        // usual 64 characters and so a folder of its own.
        Package package{.id = id, .title = std::string(6'000'000, 'a'), .game_id = "openmw", .version = id,
                        .archive_sha256 = std::string(64, digit)};
        std::filesystem::create_directories(package_folder(modder.storage, package) / "Textures");
        return package;
    };
    const auto names = [&] {
        std::set<std::string> all;
        for (auto& one : std::filesystem::directory_iterator(modder.storage / "packages"))
            all.insert(one.path().filename());
        return all;
    };
    Registry registry = load_mod_registry(modder.storage).value();
    registry.packages["maps"] = unneeded("maps", '1');
    registry.packages[lanterns.id] = unneeded(lanterns.id, '2');                  // newer than the one that is chosen
    // The profile still names the older version, which now sits in the history. The newer one
    // counts as not chosen, though it has the same id.
    registry.history[lanterns.id] = {lanterns};
    REQUIRE(write_mod_registry(modder.storage, registry));
    CHECK(names().size() == 3);

    const Path saved = modder.folder / "saved";
    copy_folder(modder.storage, saved);
    Package fresh = unneeded("fresh", '3');
    // The profile chooses the new package as well, so it may not be given up to make room for
    // itself.
    registry.profiles[0].mods.push_back({fresh.id, fresh.version, true});
    registry.packages["fresh"] = fresh;
    const std::set<std::string> needed = {lanterns.archive_sha256, fresh.archive_sha256};
    // Step 1 kills the write at its first step, step 2 at its second, and so on until one run gets
    // to its end.
    for (int step = 1;; ++step) {
        CAPTURE(step);
        copy_folder(saved, modder.storage);
        // The copy was taken before this package had a folder, so it is made anew for each run.
        std::filesystem::create_directories(package_folder(modder.storage, fresh));
        const bool was_killed = killed_at(step, [&] { (void)write_mod_registry(modder.storage, registry); });
        const Registry now = load_mod_registry(modder.storage).value();
        // Holds for the old registry and for the new one. It requires that the new registry is in
        // place before a folder is removed, or a kill in between would leave a name without files.
        for (auto& [id, package] : now.packages) CHECK(names().contains(package.archive_sha256));
        // The chosen version is found in the history of the old registry or among the packages of
        // the new one.
        CHECK(resolve_saved_package(now, now.profiles[0].mods[0]));
        remove_unneeded(modder.storage);                      // as the next import does
        // If the kill came before the new registry was in place, nothing names the fresh package
        // yet, and its folder need not survive the cleanup.
        if (now.packages.contains("fresh")) CHECK(names() == needed);
        if (!was_killed) break;
    }
    CHECK(names() == needed);
    const Registry last = load_mod_registry(modder.storage).value();
    // The chosen older version has moved from the history to the place of the newer one that was
    // dropped.
    CHECK(last.packages.at(lanterns.id) == lanterns);
    CHECK(last.history.empty());
}

TEST_CASE("mods that no profile chose make room for new ones, however small they are") {
    Modder modder;
    modder.save(evening, 0);
    Registry registry = load_mod_registry(modder.storage).value();
    // Counts up to and including the limit, so there is one package too many.
    for (std::size_t i = 0; i <= most_packages; ++i) {
        const std::string id = fmt::format("mod-{}", i);
        registry.packages[id] = {.id = id, .game_id = "openmw", .version = "1", .archive_sha256 = std::string(64, '0')};
    }
    registry.profiles[0].mods = {{"mod-7", "1", true}};
    REQUIRE(write_mod_registry(modder.storage, registry));
    const Registry now = load_mod_registry(modder.storage).value();
    // Going over by one drops all that are not chosen, not just the surplus one.
    REQUIRE(now.packages.size() == 1);
    CHECK(now.packages.contains("mod-7"));
}

TEST_CASE("an import that is killed leaves nothing behind once there is another") {
    Modder modder;
    modder.save(evening, 0);
    const Path saved = modder.folder / "saved";
    copy_folder(modder.storage, saved);
    int step = 1;
    // The loop ends with the first import that is not killed. Beginning another import is what
    // clears the leftovers; its result is dropped at once, before the folders are counted.
    for (; killed_at(step, [&] { modder.import_lanterns(); }); ++step) {
        CAPTURE(step);
        (void)PackageStaging::begin(modder.storage).value();
        const std::filesystem::directory_iterator left(modder.storage / "packages");
        // Zero folders if the kill came before the registry was written, one if it came after.
        CHECK(std::size_t(std::distance(left, {})) == load_mod_registry(modder.storage).value().packages.size());
        copy_folder(saved, modder.storage);
    }
    // Shows that the import really was stopped at many points. Had no kill taken place, step would
    // still be 1.
    CHECK(step > 10);
}

TEST_CASE("a configuration is replaced whole, and nothing else in the profile's folder is touched") {
    Modder modder;
    modder.save(evening, 0);
    modder.choose_data();
    const Registry registry = load_mod_registry(modder.storage).value();
    const auto write = [&] {
        return write_profile_config(modder.storage, registry, registry.profiles[0], {"/engine/resources", {}, {}});
    };
    const Path folder = write().value();
    // The new text goes to the second name first and then takes the place of the first, so the
    // second must be gone after a successful write.
    const Path file = folder / "openmw.cfg", fresh = folder / "openmw.cfg.tmp";
    const std::string text = text_in(file);
    write_text(folder / "settings.cfg", "[Video]");
    REQUIRE(write());
    CHECK(text_in(file) == text);
    CHECK_FALSE(std::filesystem::exists(fresh));
    CHECK(text_in(folder / "settings.cfg") == "[Video]");

    write_text(modder.folder / "own.cfg", "the player's own");
    // Each name is tried alone as a link to the player's own file. A write that followed the link
    // would overwrite that file, so it has to be refused for both.
    for (auto& path : {fresh, file}) {
        std::filesystem::remove(path);
        std::filesystem::create_symlink(modder.folder / "own.cfg", path);
        const auto refused = write();
        REQUIRE_FALSE(refused);
        CHECK(refused.error().text == "The profile configuration path is a link.");
        // Removes the link and not the file it points to, so the next round meets only its own
        // link.
        std::filesystem::remove(path);
    }
    CHECK(text_in(modder.folder / "own.cfg") == "the player's own");
}
