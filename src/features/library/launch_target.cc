#include "library/launch_target.h"
#include "base/clock.h"
#include "base/text.h"
#include "catalogue/recipes.h"
#include "library/installation.h"
#include <algorithm>
#include <tuple>

namespace library {
namespace {

// What both sides of a setup pair have.
auto side(auto& target) {
    return std::tie(target.executable, target.sha256, target.arguments, target.working_directory, target.version_label,
                    target.managed, target.merged_arguments, target.merged_folders);
}

Result<Entry> entry_of(const State& state, std::string_view game) {
    const Entry* entry = state.find(game);
    if (!entry) return fail("Add this game first.");
    return *entry;
}

// Some projects install as scripts that build the game: the program that runs these is not the game.
bool is_setup_program(const Entry& entry, const Path& program) {
    const auto* recipe = catalogue::installer_recipe(entry.game_id);
    const auto* installed = installation(entry);
    if (!installed || !recipe || !catalogue::starts_setup_runtime(*recipe)) return false;
    auto starts = [&](const InstalledVersion& version) {
        files::Failure missing;
        return std::filesystem::canonical(version.executable, missing) == program;
    };
    return starts(installed->current) || std::ranges::any_of(installed->previous, starts);
}

}

Result<> import_executable(State& state, const std::string& game, std::string_view given_title,
                           files::Executable program) {
    if (!is_game_id(game)) return fail("Unknown game identifier.");
    std::string title = TRY(check_text(given_title, 120));
    if (title.empty()) return fail("Give this game a title.");
    const Entry* stored = state.find(game);
    std::optional<Entry> old = stored ? std::optional(*stored) : std::nullopt;
    if (old) keep_merged_for(program.sha256, *old);
    if (old && is_setup_program(*old, program.path))
        return fail("Choose the game executable created by setup. This file runs the setup wizard.");

    Entry entry;
    entry.game_id = game;
    entry.title = std::move(title);
    entry.executable = std::move(program.path);
    entry.sha256 = std::move(program.sha256);
    entry.added_at = old && old->added_at ? old->added_at : now_unix_ms();
    entry.custom = game.starts_with("custom-");
    if (old) {
        const bool is_setup = catalogue::is_setup_mode(game);
        const bool replaces_wizard = is_setup && old->managed;           // which then waits on the other side
        if (!replaces_wizard) {
            if (!old->cartridge_arguments_asset) entry.arguments = old->arguments;
            entry.merged_arguments = old->merged_arguments;
            entry.version_label = old->version_label;
        }
        entry.relocated_roots = old->relocated_roots;
        entry.left_by_repairs = old->left_by_repairs;
        entry.merged_folders = old->merged_folders;
        if (replaces_wizard) entry.other_setup_target = setup_target_from_entry(*old);
        else if (old->other_setup_target && old->other_setup_target->managed)
            entry.other_setup_target = old->other_setup_target;
        if (is_setup && installation(*old)) entry.updates = old->updates;
        if (old->managed && !replaces_wizard) TRY(remember_uninstalled_game(state, *old));
    }
    return put_library_entry(state, std::move(entry));
}

void set_arguments(Entry& entry, std::vector<std::string> arguments) {
    entry.arguments = std::move(arguments);
    entry.cartridge_arguments_asset.reset();
    entry.merged_arguments = false;
}

void keep_merged_for(const std::string& sha256, Entry& entry) {
    if (entry.sha256 == sha256) return;
    if (std::exchange(entry.merged_arguments, false))
        entry.arguments = entry.managed ? default_arguments(entry.game_id) : std::vector<std::string>();
    if (!std::exchange(entry.merged_folders, false)) return;
    entry.working_directory.reset();
    entry.relocated_roots.clear();
}

std::vector<std::string> default_arguments(std::string_view game) {
    const auto* recipe = catalogue::installer_recipe(game);
    return recipe ? recipe->arguments : std::vector<std::string>();
}

Result<> save_launch_options(State& state, std::string_view game, std::string_view arguments,
                             std::string_view version_label) {
    Entry entry = TRY(entry_of(state, game));
    auto words = TRY(files::parse_launch_arguments(arguments));
    if (words != entry.arguments) set_arguments(entry, std::move(words));
    entry.version_label = TRY(check_text(version_label, 80));
    return put_library_entry(state, std::move(entry));
}

Result<> set_working_directory(State& state, std::string_view game, const std::optional<Path>& folder) {
    Entry entry = TRY(entry_of(state, game));
    entry.working_directory.reset();
    if (folder) entry.working_directory = TRY(files::validate_local_folder(*folder));
    if (std::exchange(entry.merged_folders, false)) entry.relocated_roots.clear();
    return put_library_entry(state, std::move(entry));
}

Result<> select_setup_target(State& state, std::string_view game, bool wizard) {
    Entry entry = TRY(entry_of(state, game));
    if (!entry.other_setup_target) return fail("Choose a built game first.");
    if (entry.managed.has_value() == wizard) return {};
    TRY(swap_setup_targets(entry));
    return put_library_entry(state, std::move(entry));
}

SetupTarget setup_target_from_entry(const Entry& entry) {
    SetupTarget target;
    side(target) = side(entry);
    return target;
}

void exchange_setup_targets(Entry& entry) {
    auto other = side(*entry.other_setup_target);
    side(entry).swap(other);
}

Result<> swap_setup_targets(Entry& entry) {
    const auto& other = entry.other_setup_target;
    if (!other) return fail("Choose a built game first.");
    if (!catalogue::is_setup_mode(entry.game_id) || entry.managed.has_value() == other->managed.has_value())
        return fail("This library entry does not have a paired setup wizard and game.");
    exchange_setup_targets(entry);
    return {};
}

}
