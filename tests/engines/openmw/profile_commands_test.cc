/*
 * Drives the mod profile commands as a page would, on a folder that holds a made-up engine and
 * empty game files. Saving returns the same kind of snapshot that asking does, so the two can be
 * compared as texts. Each save names the revision it was based on, which is how a page with an old
 * view is kept from overwriting newer profiles.
 */
#include "engines/openmw/registry.h"
#include "launch/state.h"
#include "library/document.h"
#include "library/launch_target.h"
#include "shell_headless/headless.h"
#include "support/profile.h"
#include "support/program.h"
#include "support/runner.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace engines::openmw;

namespace {

// A player with an engine, the game's data and a profile.
struct Modder : ::Profile {
    ModOperationsLock operations{Rank::feature, "Mod profiles are busy."};
    StubRunner runner{folder.path};
    const Path engine = folder / "engine/openmw.exe", storage = mod_storage_folder(folder.path).value();

    // The lock shared by mod operations has to be in the states before a command can use it. The
    // game and script files are empty, as it is enough here that they exist. The store is locked
    // last and let go when the constructor ends, so the commands can take it afterwards.
    Modder() {
        states.add(operations);
        write_program(engine);
        write_text(folder / "Morrowind.esm", "");
        std::filesystem::create_directories(folder / "engine/resources/vfs");
        write_text(folder / "engine/resources/vfs/builtin.omwscripts", "");
        auto core = store.lock();
        (*core)->launch->configuration_folder = folder.path;
    }
    void add_engine(std::string_view arguments = "", std::string_view version = "0.48.0", const Path& program = {}) {
        auto core = store.lock();
        auto& library = *(*core)->library;
        REQUIRE(import_executable(library, "openmw", "OpenMW",
                                  files::validate_windows_executable(program.empty() ? engine : program).value()));
        REQUIRE(save_launch_options(library, "openmw", arguments, version));
    }
    // The profiles go in as raw JSON, not as a quoted text, and the doubled braces are how fmt
    // writes a single one. The revision is the one the caller last saw.
    std::string save(std::string_view profiles, int revision) const {
        return (*this)("mod_profiles_save", fmt::format(R"({{"profiles":{},"revision":{}}})", profiles, revision));
    }
    void choose_data() {
        Registry registry = load_mod_registry(storage).value();
        registry.data_paths["evening"] = folder.path;
        REQUIRE(write_mod_registry(storage, registry));
    }
    std::string play() const { return (*this)("mod_profile_launch", R"({"profileId":"evening"})"); }
};

constexpr std::string_view evening = R"([{"id":"evening","name":"Evening","gameId":"openmw","mods":[]}])";

}

TEST_CASE("pages see profiles with what keeps them from being played") {
    Modder modder;
    CHECK(modder("mod_profiles_snapshot") ==
          R"({"version":1,"revision":0,"profiles":[],"packages":[],"reviews":{},"pendingImports":[]})");
    const std::string saved = modder.save(evening, 0);
    CHECK(saved.contains(R"("revision":1)"));
    // A profile that cannot be played yet is still saved; what is missing is reported beside it.
    CHECK(saved.contains(R"("evening":{"issues":["Choose your Morrowind Data Files folder first."],"overrides":[]})"));
    // The first save moved the revision from 0 to 1, so another one based on 0 is refused. The
    // snapshot that follows equals the first answer, which shows that the refused save did not
    // empty the list.
    CHECK(modder.save("[]", 0) == "! Profiles changed. Reload them before saving.");
    CHECK(modder("mod_profiles_snapshot") == saved);

    // Held until the test ends, like an operation that is still running. The revision 1 is the
    // right one this time, so the refusal can come only from this lock.
    const auto other = modder.operations.try_lock();
    CHECK(modder.save("[]", 1) == "! Another mod operation is in progress.");
}
