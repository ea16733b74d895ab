/*
 * Changes what Play starts for an entry in the library state. The operations on a state take a
 * copy of the stored entry or build a new one, change that, and hand it to `put_library_entry` as
 * their last step. `keep_merged_for` and `swap_setup_targets` work directly on an entry, so that
 * importing and selecting can use them on their copies. A game with a setup wizard has two sides,
 * `now` and `other`, told apart by which of them is managed.
 */
#include "library/launch_target.h"
#include "base/clock.h"
#include "base/text.h"
#include "catalogue/recipes.h"
#include "library/installation.h"
#include <algorithm>

namespace library {
namespace {

// Gives a copy, so that a caller that fails halfway has not touched the stored entry.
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
    // `program` is compared as it stands, so it has to be canonical already. An executable that is
    // gone gives an empty path instead of an exception, and so does not match.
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
    // Has to come before anything is carried over: it drops from the copy what a backup said of a
    // program with another hash, and the lines below then copy what is left.
    if (old) keep_merged_for(program.sha256, *old);
    if (old && is_setup_program(*old, program.path))
        return fail("Choose the game executable created by setup. This file runs the setup wizard.");

    // Starts afresh: what is not carried over below falls back to its initial value. An `added_at`
    // of 0 counts as unknown and becomes the present time.
    Entry entry{.game_id = game,
                .title = std::move(title),
                .added_at = old && old->added_at ? old->added_at : now_unix_ms(),
                .custom = game.starts_with("custom-"),
                .now = {.executable = std::move(program.path), .sha256 = std::move(program.sha256)}};
    if (old) {
        const bool is_setup = catalogue::is_setup_mode(game);
        const bool replaces_wizard = is_setup && old->now.managed;       // which then waits on the other side
        if (!replaces_wizard) {
            // Arguments that name a release's cartridge stay behind, as the new entry does not
            // record that release file.
            if (!old->cartridge_arguments_asset) entry.now.arguments = old->now.arguments;
            entry.now.merged_arguments = old->now.merged_arguments;
            entry.now.version_label = old->now.version_label;
        }
        entry.relocated_roots = old->relocated_roots;
        entry.left_by_repairs = old->left_by_repairs;
        // Stands outside the condition because it also speaks for `relocated_roots`, which are
        // carried over in either case.
        entry.now.merged_folders = old->now.merged_folders;
        // The wizard moves to the other side with its own arguments and folder. If it waits there
        // already, as when a built game is replaced by another, it stays.
        if (replaces_wizard) entry.other = old->now;
        else if (old->other && old->other->managed) entry.other = old->other;
        if (is_setup && installation(*old)) entry.updates = old->updates;
        // A regular installation has no place in the new entry, so it is remembered as
        // uninstalled. That of a wizard stays in `other` and is not.
        if (old->now.managed && !replaces_wizard) TRY(remember_uninstalled_game(state, *old));
    }
    return put_library_entry(state, std::move(entry));
}

// The three belong together: new words no longer come from the cartridge's release file, nor from
// a backup.
void set_arguments(Entry& entry, std::vector<std::string> arguments) {
    entry.now.arguments = std::move(arguments);
    entry.cartridge_arguments_asset.reset();
    entry.now.merged_arguments = false;
}

// With the same hash everything stays. Otherwise each mark is read and cleared in one step, and
// what it stood for is reset: merged arguments become the recipe's for a managed program and none
// for an imported one.
void keep_merged_for(const std::string& sha256, Entry& entry) {
    Target& now = entry.now;
    if (now.sha256 == sha256) return;
    if (std::exchange(now.merged_arguments, false))
        now.arguments = now.managed ? default_arguments(entry.game_id) : std::vector<std::string>();
    if (!std::exchange(now.merged_folders, false)) return;
    now.working_directory.reset();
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
    // Only other words count as the player's own. Saving nothing but a new label thus keeps the
    // link to the cartridge and the mark of merged arguments.
    if (words != entry.now.arguments) set_arguments(entry, std::move(words));
    entry.now.version_label = TRY(check_text(version_label, 80));
    return put_library_entry(state, std::move(entry));
}

Result<> set_working_directory(State& state, std::string_view game, const std::optional<Path>& folder) {
    Entry entry = TRY(entry_of(state, game));
    entry.now.working_directory.reset();
    if (folder) entry.now.working_directory = TRY(files::validate_local_folder(*folder));
    // Relocated roots that came from a backup along with the folder go with it, even when no new
    // folder is given. Roots without that mark stay.
    if (std::exchange(entry.now.merged_folders, false)) entry.relocated_roots.clear();
    return put_library_entry(state, std::move(entry));
}

Result<> select_setup_target(State& state, std::string_view game, bool wizard) {
    Entry entry = TRY(entry_of(state, game));
    if (!entry.other) return fail("Choose a built game first.");
    // The managed side is the wizard, so equal values mean that the wanted side is already in
    // front and nothing has to be stored.
    if (entry.now.managed.has_value() == wizard) return {};
    TRY(swap_setup_targets(entry));
    return put_library_entry(state, std::move(entry));
}

Result<> swap_setup_targets(Entry& entry) {
    auto& other = entry.other;
    if (!other) return fail("Choose a built game first.");
    // Exactly one side must be managed, or nobody could tell afterwards which is the wizard.
    // Arguments, folder and label change sides with their program; what stands in the entry
    // itself, such as `relocated_roots`, does not.
    if (!catalogue::is_setup_mode(entry.game_id) || entry.now.managed.has_value() == other->managed.has_value())
        return fail("This library entry does not have a paired setup wizard and game.");
    std::swap(entry.now, *other);
    return {};
}

}
