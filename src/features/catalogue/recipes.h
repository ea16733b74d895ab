#pragma once
#include "base/result.h"
#include "catalogue/records.h"
#include <string_view>

// How games are installed, and the rules that give a recipe's fields their force.
namespace catalogue {

inline constexpr std::uint64_t largest_package = 1'073'741'824;

const InstallerRegistry& installer_registry();
const Support* find_support(std::string_view game);
const Recipe* installer_recipe(std::string_view game);        // nothing when the launcher does not install the game
bool is_setup_mode(std::string_view game);                    // the playable game comes out of the project's own setup

// For tests: the game is installed in this way until the value is destroyed. The last one made goes first.
class SupportFor {
public:
    SupportFor(std::string game, Support support);
    SupportFor(const SupportFor&) = delete;
    ~SupportFor();

private:
    const InstallerRegistry* const usual;
    InstallerRegistry changed;
};

// Whether every entry fits the catalogue and the rules. The program does not start otherwise.
Result<> validate_installer_registry(const InstallerRegistry& registry = installer_registry());

// Whether a release's file of that name belongs to the recipe.
bool recipe_approves_file(const Recipe& recipe, std::string_view name);
// Where the program lies inside the package, folders separated by "/".
Result<std::string> reviewed_executable_path(const Recipe& recipe);
// Whether this computer can run the build.
Result<> check_cpu_requirement(const Recipe& recipe);

// shadPS4 is installed as its official launcher, with the emulator below it.
inline constexpr std::string_view shadps4_core = "core/shadPS4.exe";

// The release whose files were reviewed last, where the recipe names it.
const std::string* reviewed_tag(const Recipe& recipe);
// The reviewed file that a release's file claims to be, if any.
const Pin* find_pin(const Recipe& recipe, std::uint64_t release_id, std::string_view tag, const ReleaseAsset& asset);
// The companion package that belongs to the game's release of that tag.
const Dependency* recipe_dependency_for_tag(const Recipe& recipe, std::string_view tag);
// Whether that release was ever installed with this companion, which a newer one may have replaced since.
bool is_reviewed_companion(const Recipe& recipe, std::string_view game, std::string_view tag,
                           const Dependency& companion);
// The levels of Freedoom fit every release of their engine.
bool dependency_tag_matches(std::string_view required_tag, std::string_view game, std::string_view tag);
// Whether a package serves the recipe: by its name, or by its digest where that is pinned. `pin` is the reviewed file
// that it claims to be, if any.
bool recipe_accepts_package(const Recipe& recipe, std::string_view name, const Pin* pin,
                            const std::optional<std::string>& sha256);
// Whether the program is the Python that a project's setup brings along. The game is what the setup makes.
bool starts_setup_runtime(const Recipe& recipe);
// The same of those whose module builds the game out of the player's own data.
bool is_builder_module_launch(const Recipe& recipe);

}
