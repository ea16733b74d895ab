/*
 * Starts OpenMW with one profile after checking the files of its enabled mods. The store is locked
 * twice: first to take the library entry and the runner, then, once the long check has run without
 * the lock, to see that the entry still starts the same program and to launch it. In between, the
 * configuration is built and put in place. The claim on mod work is held from the first step to
 * the return.
 */
#include "engines/openmw/profile_launch.h"
#include "base/text.h"
#include "engines/openmw/packages.h"
#include "engines/openmw/profile_config.h"
#include "engines/openmw/profiles.h"
#include "launch/start.h"
#include "launch/state.h"
#include "library/document.h"
#include "storage/busy.h"
#include <tuple>

namespace engines::openmw {
namespace {

Result<> check_engine_entry(const library::Entry& entry) {
    // Judges the file name alone: "openmw" has to match exactly, "openmw.exe" in any case.
    const std::string program = entry.now.executable.filename();
    if (program != "openmw" && !same_ignoring_ascii_case(program, "openmw.exe"))
        return fail("Select the OpenMW engine executable, not the setup program or launcher.");
    if (!entry.now.arguments.empty())
        return fail("Clear custom launch arguments before using an isolated mod profile. Your saved arguments were "
                    "kept.");
    return {};
}

bool starts_the_same(const library::Entry& a, const library::Entry& b) {
    const auto settings = [](const library::Entry& entry) {
        // Ties references and copies nothing. Only what decides how the program starts is
        // compared, so other changes to the entry do not stop a launch.
        return std::tie(entry.now.executable, entry.now.sha256, entry.now.arguments, entry.now.version_label);
    };
    return settings(a) == settings(b);
}

}

Result<> verify_mods(const Path& storage, const Registry& registry, const std::vector<Choice>& mods,
                     const Progress& progress, HashFile& hash) {
    std::uint64_t size = 0;
    // A first pass adds up the bytes, because the progress needs its total before any hashing. A
    // mod that cannot be resolved is left out here and refused by the second loop, which can name
    // it.
    for (const Choice& mod : mods)
        if (const auto package = resolve_saved_package(registry, mod)) size += size_of((*package)->files);
    const files::GoOn go_on = progress(size);
    for (const Choice& mod : mods) {
        const auto package = resolve_saved_package(registry, mod);
        if (!package) return fail(package.error().text, {}, mod.id);
        if (auto verified = verify_imported_package(storage, **package, go_on, hash); !verified) {
            TRY(go_on(0));                                    // that it was stopped is no fault of the mod
            return fail(verified.error().text, {}, mod.id);
        }
    }
    return {};
}

Result<Path> write_profile_config(const Path& storage, const Registry& registry, const Profile& profile,
                                  const Engine& engine, const Progress& progress) {
    // A copy without the disabled mods, so that a damaged mod that is switched off does not keep
    // the profile from starting.
    std::vector<Choice> enabled = profile.mods;
    std::erase_if(enabled, [](const Choice& mod) { return !mod.enabled; });
    TRY(verify_mods(storage, registry, enabled, progress));
    // Also creates the profile's folder, which the file written below needs.
    const ProfileConfig config = TRY(build_profile_config(storage, registry, profile, &engine));
    const Path folder = storage / "profiles" / profile.id, file = folder / "openmw.cfg", fresh = file.native() + ".tmp";
    // Both names are tested because writing through a link would change a file elsewhere. The new
    // text goes to the ".tmp" file first and then takes the old one's place, so a failed write
    // leaves the earlier configuration as it was.
    if (files::is_link(file) || files::is_link(fresh)) return fail("The profile configuration path is a link.");
    if (const auto failed = files::replace(file, config.text, fresh))
        return fail(*failed == files::Step::create   ? "The profile configuration could not be written."
                    : *failed == files::Step::rename ? "The profile configuration could not be activated."
                                                     : "The profile configuration could not be saved.");
    return folder;
}

Result<std::uint32_t> launch_profile(Store& store, ModOperationsLock& operations, shell::Shell& shell,
                                     std::stop_token stop, std::string id) {
    const ModWork operation = TRY(begin_mod_work(store, operations));
    auto core = TRY(store.lock());
    // Held past the release of the lock, as the state to compare with after the check.
    const auto entry = core->library->share("openmw");
    const auto runner = platform::Runner::find(core->launch->configuration_folder);
    core.release();                                           // every file of every mod is read
    if (!entry) return fail("Add OpenMW to your Tolvu library first.");
    TRY(check_engine_entry(*entry));
    const Engine engine = TRY(check_engine(entry->now.executable, entry->now.version_label, runner));
    const Registry registry = TRY(load_mod_registry(operation.storage));
    const Profile* profile = find(registry.profiles, id);
    if (!profile) return fail("The selected profile is unavailable.");
    // An optional, so that the work can be ended by hand before the lock is taken again and not
    // only at the end of the function.
    std::optional work = TRY(begin_long_work(store, shell, std::move(stop), check_stopped));
    const Path folder = TRY(write_profile_config(operation.storage, registry, *profile, engine, work->progress));
    work.reset();                                             // which takes the lock to end
    launch::read_program_ahead(store, "openmw");

    auto core_again = TRY(store.lock());
    // Asked under the same lock that start_entry gets, so the answer still holds when the program
    // starts.
    TRY(storage::ensure_game_not_busy(*core_again, "openmw"));
    // Looked up anew, since the entry may have been removed or altered while the files were read.
    const library::Entry* now = core_again->library->find("openmw");
    if (!now) return fail("The OpenMW library entry changed. Review it before launching.");
    if (!starts_the_same(*now, *entry))
        return fail("The OpenMW installation or launch options changed during verification. Review the profile and "
                    "try again.");
    // `--replace config` makes the engine leave out the player's own configuration folders, and
    // `--config` names the profile's, spelled as the runner needs it.
    return launch::start_entry(*core_again, *now,
                               {.engine_arguments = {"--replace", "config", "--config", runner.spell(folder)}});
}

}
