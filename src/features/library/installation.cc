#include "library/installation.h"
#include "base/clock.h"
#include "base/text.h"
#include "catalogue/recipes.h"
#include "library/launch_target.h"
#include "library/relocation.h"
#include <algorithm>
#include <functional>

namespace library {
namespace {

constexpr std::size_t most_retained = 3;

// An uninstall that was broken off leaves versions without their program. One whose disk is away is none of them.
bool is_broken(const InstalledVersion& version) {
    return files::kind_of(version.executable) == files::Kind::missing &&
           files::kind_of(version.root.parent_path()) == files::Kind::folder;
}

// Who tries one backup after another goes back to what he had before them, and that outlasts them.
void put_tried_behind(std::vector<InstalledVersion>& earlier, const InstalledVersion& next) {
    constexpr std::uint64_t a_try = 10 * 60 * 1000;           // in ms; longer than that, he played on from it
    std::set<std::uint64_t> dates = {next.restored_at};
    for (auto& version : earlier) dates.insert(version.restored_at);
    const auto before = std::ranges::find_if(earlier, [&](const InstalledVersion& version) {
        const auto replaced = dates.upper_bound(version.restored_at);
        return !version.restored_at || replaced == dates.end() || *replaced - version.restored_at > a_try;
    });
    if (before != earlier.end()) std::rotate(earlier.begin(), before, before + 1);
}

// The current version and those before it, as they stand behind the next one.
std::vector<InstalledVersion> earlier_versions(const ManagedInstallation& installed, const InstalledVersion& next) {
    std::vector<InstalledVersion> earlier = {installed.current};
    earlier.insert(earlier.end(), installed.previous.begin(), installed.previous.end());
    if (next.restored_at) {
        put_tried_behind(earlier, next);
        return earlier;
    }
    // The next one takes over what the player has in copies of it, so they come last. Those from before a backup was
    // restored keep theirs. After the first update they come first, or else nobody could go back to them.
    const bool is_repair = is_same_version(installed.current, next);
    std::ranges::stable_sort(earlier, {}, [&](const InstalledVersion& version) {
        if (!is_same_version(version, next)) return 1;
        if (version.restored_at == installed.current.restored_at) return 2;
        return is_repair ? 1 : 0;
    });
    return earlier;
}

// Keeps those to which the player can go back, and answers the others.
std::vector<InstalledVersion> take_forgotten(std::vector<InstalledVersion>& earlier) {
    const auto broken = std::ranges::stable_partition(earlier, std::not_fn(is_broken));
    const auto retained = std::min<std::ptrdiff_t>(most_retained, broken.begin() - earlier.begin());
    std::vector<InstalledVersion> forgotten(std::make_move_iterator(earlier.begin() + retained),
                                            std::make_move_iterator(earlier.end()));
    earlier.resize(retained);
    return forgotten;
}

// Earlier launchers remembered of a version that was moved only its own folder.
void add_folders_of_moved(files::RelocatedRoots& roots, const InstalledVersion& moved) {
    for (auto& [old, present] : files::RelocatedRoots(roots)) {
        const std::string inside = old + '/';
        const auto next = roots.lower_bound(inside);
        const bool is_copy = Path(old).filename().native().starts_with(folder_name_start(moved));
        const bool has_folders = next != roots.end() && next->first.starts_with(inside);
        if (present != moved.root || !is_copy || has_folders) continue;
        roots.merge(folders_of_next({.root = old, .executable = old / program_in(moved)}, moved));
    }
}

// What names the version that was played so far, or an earlier copy of the one that is played now, means the latter from
// now on: the player's files went there. A working folder is there even if it was empty.
Result<> follow_played_version(Entry& entry, const InstalledVersion* replaced,
                               std::span<const InstalledVersion> earlier) {
    const InstalledVersion& current = installation(entry)->current;
    files::RelocatedRoots folders;
    if (replaced) {
        add_folders_of_moved(entry.relocated_roots, *replaced);
        folders = folders_of_next(*replaced, current);
    }
    for (auto& version : earlier)
        if (is_same_version(version, current)) folders.merge(folders_of_next(version, current));
    const auto folder = entry.now.working_directory;
    follow_files(entry, std::move(folders));
    std::erase_if(entry.relocated_roots, [&](auto& root) { return files::path_inside(current.root, root.first); });
    if (entry.now.working_directory != folder && files::make_folders(*entry.now.working_directory))
        return fail("Could not retain the custom working folder in the new version.");
    return {};
}

bool has_version_at(const Entry& entry, const Path& root) {
    return std::ranges::any_of(recorded_versions(entry), [&](auto* version) { return version->root == root; });
}

// As the player had set it before he uninstalled the game. What a library backup said holds for the same program only.
void start_as_before(Entry left, Entry& entry) {
    keep_merged_for(entry.now.sha256, left);
    entry.now.arguments = std::move(left.now.arguments);
    entry.now.working_directory = std::move(left.now.working_directory);
    entry.now.merged_arguments = left.now.merged_arguments;
    entry.now.merged_folders = left.now.merged_folders;
    entry.cartridge_arguments_asset = left.cartridge_arguments_asset;
}

// Where the player may have files since earlier uninstalls, newest first: the disk or the list of these games was away
// when the game came back. After a kill the last one may be the very copy that leaves now.
std::vector<InstalledVersion> still_left_behind(const UninstalledGame& older, const Entry& leaving) {
    std::vector<InstalledVersion> left;
    for (auto* version : left_by_uninstalls(older)) {
        const bool has_library = files::kind_of(version->root.parent_path().parent_path()) == files::Kind::folder;
        const bool is_gone = has_library && files::kind_of(version->root) == files::Kind::missing;
        if (!is_gone && !has_version_at(leaving, version->root)) left.push_back(*version);
    }
    return left;
}

}

std::vector<InstalledVersion> versions_to_forget(const Entry& entry, const InstalledVersion& next) {
    const auto* installed = installation(entry);
    if (!installed) return {};
    auto earlier = earlier_versions(*installed, next);
    return take_forgotten(earlier);
}

Result<> record_managed_installation(State& state, const std::string& game, const std::string& title,
                                     InstalledVersion installed, const std::vector<Path>& left_by_repair,
                                     const std::optional<std::vector<std::string>>& taken_over) {
    const Entry* stored = state.find(game);
    std::optional<Entry> old = stored ? std::optional(*stored) : std::nullopt;
    const bool plays_built_game = old && !old->now.managed && old->other;
    if (plays_built_game) TRY(swap_setup_targets(*old));

    auto program = TRY(files::validate_windows_executable(installed.executable));
    const bool is_setup = catalogue::is_setup_mode(game);
    const bool was_managed = old && old->now.managed;
    const bool is_fresh = !was_managed && (!old || is_setup); // beside that, the built game stays
    if (!is_fresh) keep_merged_for(program.sha256, *old);

    Entry entry{.game_id = game, .title = title, .added_at = old ? old->added_at : now_unix_ms()};
    if (!is_fresh) {
        entry.now = old->now;
        entry.cartridge_arguments_asset = old->cartridge_arguments_asset;
    }
    if (!was_managed && entry.now.arguments.empty()) entry.now.arguments = default_arguments(game);
    if (taken_over) entry.now.arguments.insert(entry.now.arguments.begin(), taken_over->begin(), taken_over->end());
    if (old) {
        entry.testing = old->testing;
        entry.left_by_repairs = old->left_by_repairs;
        if (!is_fresh || !old->now.merged_folders) entry.relocated_roots = old->relocated_roots;
        if (was_managed) entry.other = old->other;
        else if (is_setup) entry.other = old->now;
        if (was_managed) entry.updates = old->updates;
    }
    std::vector<InstalledVersion> retained;
    if (was_managed) {
        retained = earlier_versions(*old->now.managed, installed);
        if (!installed.restored_at) installed.restored_at = old->now.managed->current.restored_at;
    }
    entry.now.executable = std::move(program.path);
    entry.now.sha256 = std::move(program.sha256);
    entry.now.version_label = installed.version;
    entry.now.managed = {std::move(installed), {}};
    const bool comes_back = !was_managed && (!old || !is_setup);
    if (const auto left = comes_back ? uninstalled_game(state, game) : nullptr) {
        // Its launch profiles outlived the uninstall, and a program of the player's own that took its place since.
        entry.relocated_roots = left->entry.relocated_roots;
        entry.left_by_repairs = left->entry.left_by_repairs;
        auto& current = entry.now.managed->current;
        if (!current.restored_at) current.restored_at = version_to_replace(left->entry)->restored_at;
        if (!old && !taken_over && left->entry.now.managed) start_as_before(left->entry, entry);
        if (const auto* before = installation(left->entry)) {
            auto followed = follow_played_version(entry, &before->current, before->previous);
            if (!followed && old) return followed;
        }
        auto& folder = entry.now.working_directory;           // without one that cannot be there the game has to start
        if (!old && folder && !files::validate_local_folder(*folder)) folder.reset();
    }
    TRY(follow_played_version(entry, was_managed ? &old->now.managed->current : nullptr, retained));
    for (const Path& root : left_by_repair)
        if (std::ranges::find(entry.left_by_repairs, root) == entry.left_by_repairs.end())
            entry.left_by_repairs.push_back(root);
    take_forgotten(retained);
    entry.now.managed->previous = std::move(retained);
    if (plays_built_game) TRY(swap_setup_targets(entry));
    return put_library_entry(state, std::move(entry));
}

const InstalledVersion* version_to_go_back_to(const ManagedInstallation& installed) {
    const auto& [current, previous] = installed;
    const auto found = std::ranges::find_if(previous, [&](auto& version) {
        return !is_same_version(version, current) || version.restored_at != current.restored_at;
    });
    return found == previous.end() ? nullptr : &*found;
}

Result<> rollback_game(State& state, std::string_view game) {
    const Entry* stored = state.find(game);
    if (!stored) return fail("This game is not installed.");
    if (stored->updates.hold) return fail(std::string(hold_reason));
    if (!stored->now.managed) return fail("This copy is managed outside Tolvu.");

    Entry entry = *stored;
    auto& [current, previous] = *entry.now.managed;
    const auto* found = version_to_go_back_to(*entry.now.managed);
    if (!found) return fail("There is no different retained version to roll back to.");
    InstalledVersion target = *found;
    previous.erase(previous.begin() + (found - previous.data()));

    auto program = TRY(files::validate_windows_executable(target.executable));
    const auto inside = files::path_inside(target.root, target.executable);
    if (!inside || inside->empty()) return fail("Invalid retained executable path.");
    const bool is_unchanged = std::ranges::any_of(target.files, [&](const OwnedFile& file) {
        return same_ignoring_ascii_case(file.path, inside->native()) && file.sha256 == program.sha256;
    });
    if (!is_unchanged) return fail("The retained executable changed. Reinstall a clean version before rolling back.");

    keep_merged_for(program.sha256, entry);
    entry.now.executable = std::move(program.path);
    entry.now.sha256 = std::move(program.sha256);
    entry.now.version_label = target.version;
    if (entry.testing) entry.testing->selected = false;
    previous.insert(previous.begin(), std::exchange(current, std::move(target)));
    TRY(follow_played_version(entry, &previous.front(), previous));
    return put_library_entry(state, std::move(entry));
}

Result<> remember_uninstalled_game(State& state, Entry entry) {
    // A list that is out of reach keeps no game in the library: its folders keep what the player has. On a full disk he
    // can make room first. Without the list the next install might find an older save, which a move has left.
    if (!state.uninstalled) return {};
    const auto& entries = (*state.uninstalled)->entries;
    UninstalledGame left;
    if (const auto older = entries.find(entry.game_id); older != entries.end()) {
        left.left_behind = still_left_behind(*older->second, entry);
        for (auto& version : left.left_behind)
            if (older->second->settled.contains(version.root)) left.settled.insert(version.root);
    }
    left.entry = std::move(entry);
    auto listed = state.uninstalled->change([&](UninstalledGames& next) {
        std::string game = left.entry.game_id;
        next.entries[std::move(game)] = std::make_shared<const UninstalledGame>(std::move(left));
    });
    return !listed && listed.error().code == store::not_written ? listed : Result<>();
}

void settle_uninstalled_game(State& state, const std::string& game, const std::set<Path>& came_back) {
    if (!state.uninstalled || !(*state.uninstalled)->entries.contains(game)) return;
    (void)state.uninstalled->change([&](UninstalledGames& next) {
        auto& known = next.entries[game];
        auto settled = std::make_shared<UninstalledGame>(*known);
        for (auto* version : recorded_versions(*known))
            if (came_back.contains(version->root)) settled->settled.insert(version->root);
        known = std::move(settled);
    });
}

void forget_uninstalled_game(State& state, const std::string& game) {
    if (state.uninstalled && (*state.uninstalled)->entries.contains(game))
        (void)state.uninstalled->change([&](UninstalledGames& next) { next.entries.erase(game); });
}

std::shared_ptr<const UninstalledGame> uninstalled_game(const State& state, std::string_view game) {
    if (!state.uninstalled) return nullptr;
    const auto& entries = (*state.uninstalled)->entries;
    const auto found = entries.find(game);
    const auto* last = found == entries.end() ? nullptr : version_to_replace(found->second->entry);
    const Entry* present = state.find(game);                  // after a kill the game may be in both lists
    const bool is_there = present && last && has_version_at(*present, last->root);
    return last && !is_there ? found->second : nullptr;
}

Result<> release_managed_installation(State& state, std::string_view game) {
    const Entry* stored = state.find(game);
    if (!stored || !stored->other) return remove_game(state, game);
    Entry entry = *stored;
    if (entry.now.managed) entry.now = std::move(*entry.other);
    entry.other.reset();
    entry.updates = {};
    return put_library_entry(state, std::move(entry));
}

}
