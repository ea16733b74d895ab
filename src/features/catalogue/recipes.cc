/*
 * Looks up how a game is installed and judges release files, companions and launch settings by its
 * recipe. The registry is read once, but a test can put a changed copy in its place, and the
 * lookups by game go through installer_registry to see it. For a download, find_pin first looks
 * for the reviewed file and recipe_accepts_package then weighs name and digest. The later
 * functions rely on the rules that validate_installer_registry enforces, such as a list of
 * includes that is not empty.
 */
#include "catalogue/recipes.h"
#include "base/text.h"
#include "catalogue/documents.h"
#include "catalogue/games.h"
#include "files/guards.h"
#include <algorithm>
#include <atomic>

namespace catalogue {
namespace {

// Null means that the bundled registry is in force. Otherwise it points into a living SupportFor,
// which owns the registry.
std::atomic<const InstallerRegistry*> in_its_place = nullptr;  // by a test

// The colon is barred along with the slashes because on Windows "C:game.exe" names a drive and
// "a.exe:b" a stream.
bool is_bare_file_name(std::string_view name) {
    return !name.empty() && name != "." && name != ".." && name.find_first_of("/\\:") == name.npos;
}

Result<> validate_recipe(const Support& support, const Recipe& recipe) {
    TRY(reviewed_executable_path(recipe));
    for (const Pin& pin : recipe.pins) {
        if (!pin.executable) continue;
        auto path = TRY(files::archive_entry_path(*pin.executable));
        // A pinned executable has to lie at the top of its archive: "play.exe" is one path part
        // and passes, "bin/play.exe" is two and fails. The format "exe" is refused as well, since
        // it has no entries to pick from.
        if (std::distance(path.begin(), path.end()) != 1 || !ascii_lower(*pin.executable).ends_with(".exe") ||
            !is_one_of(recipe.format, {"7z", "zip"}))
            return fail("Invalid pinned archive executable.");
    }
    // Empty includes have to be refused here: all_of over an empty list is true, so
    // recipe_approves_file would then take any file with the right ending. A game in mode "manual"
    // may not have a recipe at all.
    if (support.mode == "manual" || recipe.includes.empty() || !is_one_of(recipe.format, {"zip", "7z", "exe"}) ||
        !is_bare_file_name(recipe.executable))
        return fail("Invalid bundled installer recipe.");
    return {};
}

}

const InstallerRegistry& installer_registry() {
    // Read even while a test's registry is in force, so the bundled document has to be readable in
    // tests too.
    static const auto read_once =
        read_document<InstallerRegistry>("installers.json", "Invalid bundled installer registry");
    const InstallerRegistry* other = in_its_place;
    return other ? *other : read_once;
}

const Support* find_support(std::string_view game) {
    auto found = installer_registry().find(game);
    return found == installer_registry().end() ? nullptr : &found->second;
}

const Recipe* installer_recipe(std::string_view game) {
    const Support* support = find_support(game);
    return support && support->recipe ? &*support->recipe : nullptr;
}

bool is_setup_mode(std::string_view game) {
    const Support* support = find_support(game);
    return support && support->mode == "setup";
}

// Copies the registry in force at this moment, so nested values add up: a second one still
// contains the first one's change. The address of a member is published, which is why the class
// must not be copied.
SupportFor::SupportFor(std::string game, Support support) : usual(in_its_place), changed(installer_registry()) {
    changed.insert_or_assign(std::move(game), std::move(support));
    in_its_place = &changed;
}

// Puts back what the constructor found. Destroyed out of order, a value would bring back a
// registry that is already gone.
SupportFor::~SupportFor() { in_its_place = usual; }

Result<> validate_installer_registry(const InstallerRegistry& registry) {
    for (const auto& [game, support] : registry) {
        TRY(catalogue_game(game));
        if (!is_one_of(support.mode, {"engine", "manual", "setup"}) || support.notes.empty())
            return fail("Invalid bundled installation support.");
        if (support.recipe) TRY(validate_recipe(support, *support.recipe));
    }
    return {};
}

// The name is lowered but the pieces are not, so includes and excludes have to be written in lower
// case. With format "zip" and the include "win64", "Game-Win64.ZIP" is approved. One exclude is
// enough to refuse, while all includes have to occur.
bool recipe_approves_file(const Recipe& recipe, std::string_view name) {
    const std::string lower = ascii_lower(name);
    auto occurs = [&](const std::string& piece) { return lower.find(piece) != lower.npos; };
    if (!lower.ends_with("." + recipe.format) || std::ranges::any_of(recipe.excludes, occurs)) return false;
    // Here the includes do not count: the name has to be that of a pin, apart from case.
    if (recipe.managed_profile == ManagedProfile::playnite)
        return std::ranges::any_of(recipe.pins,
                                   [&](const Pin& pin) { return same_ignoring_ascii_case(pin.name, lower); });
    return std::ranges::all_of(recipe.includes, occurs);
}

Result<std::string> reviewed_executable_path(const Recipe& recipe) {
    if (!recipe.executable_path) return recipe.executable;
    // For the executable "Game.exe", "./bin/game.exe" is checked as "bin/game.exe" and passes, as
    // case does not count. The result is the path as the recipe writes it, with "./" if it has
    // one.
    std::string_view inside = *recipe.executable_path;
    if (inside.starts_with("./")) inside.remove_prefix(2);
    auto path = TRY(files::archive_entry_path(inside));
    if (!is_one_of(recipe.format, {"7z", "zip"}) || inside.find('\\') != inside.npos ||
        !same_ignoring_ascii_case(path.filename().native(), recipe.executable))
        return fail("Invalid reviewed executable path.");
    return *recipe.executable_path;
}

Result<> check_cpu_requirement(const Recipe& recipe) {
    if (recipe.cpu_requirement == CpuRequirement::avx2 && !__builtin_cpu_supports("avx2"))
        return fail("This Ymir build requires an AVX2-capable CPU and operating system. "
                    "Choose a separately reviewed compatible build instead.");
    if (recipe.cpu_requirement == CpuRequirement::ssse3_and_sse4_1 &&
        !(__builtin_cpu_supports("ssse3") && __builtin_cpu_supports("sse4.1")))
        return fail("This Power Dozer build requires a CPU with SSSE3 and SSE4.1.");
    return {};
}

// The first pin that has a tag decides, so the order of the pins matters.
const std::string* reviewed_tag(const Recipe& recipe) {
    auto found = std::ranges::find_if(recipe.pins, [](const Pin& pin) { return pin.tag.has_value(); });
    return found == recipe.pins.end() ? nullptr : &*found->tag;
}

// A pin without a tag fits any release. The digest is not compared here; that is left to
// recipe_accepts_package.
const Pin* find_pin(const Recipe& recipe, std::uint64_t release_id, std::string_view tag, const ReleaseAsset& asset) {
    auto found = std::ranges::find_if(recipe.pins, [&](const Pin& pin) {
        return pin.name == asset.name && (!pin.tag || *pin.tag == tag) &&
               agree(pin.release_id, release_id) && agree(pin.asset_id, asset.id) && agree(pin.bytes, asset.size);
    });
    return found == recipe.pins.end() ? nullptr : &*found;
}

// With a current companion for "v3" and an earlier one for "v1", the tag "v1" gives the earlier
// one, and "v2", which neither names, gives the current one. The result therefore need not carry
// the tag asked for; callers who need that have to ask dependency_tag_matches.
const Dependency* recipe_dependency_for_tag(const Recipe& recipe, std::string_view tag) {
    if (recipe.dependency && recipe.dependency->required_tag == tag) return &*recipe.dependency;
    auto earlier = std::ranges::find(recipe.historical_dependencies, tag, &Dependency::required_tag);
    if (earlier != recipe.historical_dependencies.end()) return &*earlier;
    return recipe.dependency ? &*recipe.dependency : nullptr;
}

bool is_reviewed_companion(const Recipe& recipe, std::string_view game, std::string_view tag,
                           const Dependency& companion) {
    const Dependency* present = recipe_dependency_for_tag(recipe, tag);
    // The lookup above stops at the first earlier companion of a tag. Going through all of them
    // also accepts a second one that is listed for the same tag.
    return (present && is_same_package(companion, *present)) ||
           std::ranges::any_of(recipe.historical_dependencies, [&](const Dependency& earlier) {
               return dependency_tag_matches(earlier.required_tag, game, tag) && is_same_package(companion, earlier);
           });
}

bool dependency_tag_matches(std::string_view required_tag, std::string_view game, std::string_view tag) {
    return required_tag == tag || (required_tag.empty() && is_one_of(game, {"freedoom-1", "freedoom-2"}));
}

// Three cases. An installer payload needs both the pinned digest and an approved name. A pin that
// names an executable goes by the digest alone, whatever the file is called. Anything else goes by
// the name alone.
bool recipe_accepts_package(const Recipe& recipe, std::string_view name, const Pin* pin,
                            const std::optional<std::string>& sha256) {
    const bool is_pinned = pin && sha256 == pin->sha256;
    if (recipe.installer_payload) return is_pinned && recipe_approves_file(recipe, name);
    return pin && pin->executable ? is_pinned : recipe_approves_file(recipe, name);
}

bool starts_setup_runtime(const Recipe& recipe) { return same_ignoring_ascii_case(recipe.executable, "pythonw.exe"); }

bool is_builder_module_launch(const Recipe& recipe) {
    // The number of arguments is tested before they are indexed.
    return starts_setup_runtime(recipe) && recipe.arguments.size() == 2 && recipe.arguments[0] == "-m" &&
           is_one_of(recipe.arguments[1], {"thp8_builder", "installer.gui"});
}

}
