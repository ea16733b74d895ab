/*
 * Builds the command that starts a library entry. The program is checked first against the digest
 * kept in the entry; then the working folder is settled, managed installations get their settings,
 * environment and profile, and the entry's own arguments are added last. Each helper changes the
 * same command in place, so the order of the steps matters: several read the folder that an
 * earlier one has set. The first failing step ends the build, and no command is returned.
 */
#include "launch/launch_command.h"
#include "base/text.h"
#include "catalogue/cartridges.h"
#include "catalogue/recipes.h"
#include "files/guards.h"
#include "launch/application_profile.h"
#include <cstdlib>

namespace launch {
namespace {

// Compared with the installed asset's id, because the two builds of this game take different
// switches.
constexpr std::uint64_t first_ssx3_build = 656'709'928, second_ssx3_build = 678'472'357;

// Switches of single games. The player's own environment may say otherwise.
struct Switches {
    std::string_view game;
    std::uint64_t asset_id;                                   // of the build; 0 is any
    std::vector<const char*> names;
};
// Matching builds exactly means that a third build of the same game would get no switches until it
// has a row here.
const Switches switches[] = {
    {"pc-quarnetwill-amped2-raradu", 0,
     {"RARADU_WIN_PLACEHOLDER", "RARADU_TITLE_KEVENTS", "RARADU_VBLANK", "RARADU_AC97_READY", "RARADU_HEAP_RECLAIM",
      "RARADU_FLIP_VSYNC", "RARADU_PB_EXEC", "RARADU_FB_WINDOW", "RARADU_USB", "RARADU_KEYBOARD", "AMPED2_SKIP_LOGOS"}},
    {"pc-quarnetwill-ssx3-raradu", first_ssx3_build,
     {"RARADU_TITLE_KEVENTS", "RARADU_VBLANK", "RARADU_AC97_READY", "RARADU_PB_EXEC", "RARADU_USB", "RARADU_KEYBOARD",
      "SSX3_SKIP_LOGOS"}},
    {"pc-quarnetwill-ssx3-raradu", second_ssx3_build,
     {"RARADU_TITLE_KEVENTS", "RARADU_VBLANK", "RARADU_AC97_READY", "RARADU_PB_EXEC", "RARADU_USB"}},
};

// A variable that is unset and one that is empty look the same to the callers. The view points
// into the process's environment, so it must not be kept across a change of it.
std::string_view own_variable(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "";
}

void set_switches(platform::Command& command, std::string_view game, std::uint64_t asset_id) {
    // A value that the player has set stands: with RARADU_USB=0 in the launcher's environment,
    // nothing is written for that name.
    const auto turn_on = [&](const char* name) { if (own_variable(name).empty()) command.environment[name] = "1"; };
    for (auto& [switched, build, names] : switches)
        if (switched == game && (!build || build == asset_id)) for (auto* name : names) turn_on(name);

    if (game != "pc-quarnetwill-ssx3-raradu" || asset_id != first_ssx3_build) return;
    // No choice, or "cpu", leads to the processor's renderer with the frame buffer window switched
    // on. Another choice of the player's is left alone, and the window's entry is set to nullopt,
    // which also replaces a "1" written by the loop above.
    const auto renderer = own_variable("SSX3_RENDERER");
    if (!renderer.empty() && renderer != "cpu") {
        command.environment["RARADU_FB_WINDOW"] = std::nullopt;
        return;
    }
    command.environment["SSX3_RENDERER"] = "cpu";
    turn_on("RARADU_FB_WINDOW");
}

// The engine finds the game that was installed along with it.
void add_cave_story(platform::Command& command, const platform::Runner& runner) {
    // Data in the working folder comes first, and so does the player's variable, here even when it
    // is empty, unlike in own_variable.
    if (files::kind_of(command.folder / "data") != files::Kind::missing || std::getenv("CAVESTORY_DATA_DIR")) return;
    // The folder has to change before the next line, which builds the data path from it.
    command.folder /= "doukutsu";
    command.environment["CAVESTORY_DATA_DIR"] = runner.spell(command.folder / "data");
}

// Those of the entry. The cartridge's image that the player chose is one of our paths.
void add_arguments(platform::Command& command, const library::Entry& entry, const platform::Runner& runner) {
    const auto port = catalogue::cartridge_port(entry.game_id);
    for (auto& argument : entry.now.arguments) {
        // Only games with a cartridge port have arguments respelled for the runner; the others
        // pass through as they are.
        const bool is_image = port && catalogue::has_cartridge_extension(*port, argument);
        command.arguments.push_back(is_image ? runner.spell(argument) : argument);
    }
}

// A setup wizard in Python works in its package's folder, above that of its interpreter.
Result<Path> setup_package_folder(const Path& interpreter_folder) {
    // For ".../package/python" the answer is ".../package". Another folder name is refused, since
    // its parent could be anything.
    if (!same_ignoring_ascii_case(interpreter_folder.filename().native(), "python"))
        return fail("The setup runtime is outside its expected Python folder.");
    return interpreter_folder.parent_path();
}

}

Result<platform::Command> build_launch_command(const Path& data_folder, const library::Entry& entry,
                                               const platform::Runner& runner) {
    // Stays null for a program that is not managed, which switches off the steps below that depend
    // on a recipe.
    const auto* recipe = entry.now.managed ? catalogue::installer_recipe(entry.game_id) : nullptr;
    if (recipe) TRY(catalogue::check_cpu_requirement(*recipe));
    const auto program = TRY(files::validate_windows_executable(entry.now.executable));
    // The code "other_program" lets a caller tell this refusal from the others.
    if (program.sha256 != entry.now.sha256)
        return fail("This executable changed since import. Use Review executable to inspect and accept this version.",
                    "other_program");

    const Path program_folder = program.path.parent_path();
    platform::Command command{program.path};
    command.folder = TRY(files::validate_local_folder(entry.now.working_directory.value_or(program_folder)));
    // Has to follow the line above, because it starts from the interpreter's folder. A working
    // folder that the player chose is never moved.
    if (recipe && !entry.now.working_directory && catalogue::starts_setup_runtime(*recipe))
        command.folder = TRY(setup_package_folder(command.folder));

    if (entry.now.managed) {
        const auto& installed = entry.now.managed->current;
        TRY(ensure_portable_settings(entry, program_folder));
        if (entry.game_id == "doukutsu-rs" && !entry.now.working_directory && installed.dependency)
            add_cave_story(command, runner);
        set_switches(command, entry.game_id, installed.asset_id);
    }
    // When the player's arguments already choose a profile, none is added beside it.
    if (recipe && recipe->managed_profile && !chooses_profile(*recipe->managed_profile, entry.now.arguments))
        TRY(add_application_profile(command, entry, *recipe->managed_profile, data_folder, runner));

    const auto& cartridge_build = entry.cartridge_arguments_asset;            // the arguments may be for another one
    // Arguments tied to a build are used with that build alone. If they were recorded for asset
    // 100 and 200 is installed, or the program is not managed, they are all left out.
    if (!cartridge_build || (entry.now.managed && entry.now.managed->current.asset_id == *cartridge_build))
        add_arguments(command, entry, runner);
    return command;
}

}
