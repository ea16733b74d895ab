/*
 * Loads the player's library and the list of uninstalled games, checks both, and offers the
 * lookups and changes that work on them in memory and on disk. Loading validates first, then turns
 * old restore marks into dates, and only then wraps the lists in store documents. Entries are
 * shared and constant, so each change puts a new pointer into the next document instead of editing
 * an entry in place.
 */
#include "library/document.h"
#include "base/text.h"
#include "library/relocation.h"
#include "store/state_files.h"
#include <algorithm>

namespace library {
namespace {

constexpr std::size_t most_entries = 500;

constexpr const char* too_many = "The local library limit is 500 executable shortcuts.";

bool is_startable(const Target& target) {
    return is_sha256_in_any_case(target.sha256) && are_launch_arguments(target.arguments);
}

// An entry has at most two targets, and exactly one of them is managed when both exist: two
// managed or two unmanaged ones are refused. The key in the list must equal the entry's own game
// id.
bool is_valid(const std::string& game, const Entry& entry) {
    const auto& now = entry.now;
    const auto& other = entry.other;
    return is_game_id(game) && entry.game_id == game && is_startable(now) && (!entry.testing || game == "openttd") &&
           (!other || (now.managed.has_value() != other->managed.has_value() && is_startable(*other)));
}

bool has_version_in(const auto& entry, const files::Path& folder) {
    return std::ranges::any_of(recorded_versions(entry),
                               [&](auto* version) { return files::path_inside(folder, version->root).has_value(); });
}

bool is_valid(const std::string& game, const UninstalledGame& left) { return is_valid(game, left.entry); }

// Serves both lists, with the element type choosing the matching is_valid. It also refuses null
// entries, which the rest of the code relies on when it dereferences them.
template <class T> Result<> validate(const Games<T>& games) {
    if (games.version != 1 || games.entries.size() > most_entries) return fail("Unsupported library version or size.");
    for (auto& [game, entry] : games.entries)
        if (!entry || !is_valid(game, *entry)) return fail("The local library contains an invalid entry.");
    return {};
}

Entry& entry_of(Entry& entry) { return entry; }
Entry& entry_of(UninstalledGame& game) { return game.entry; }

// Older launchers noted only that a version has files of its own, as from a backup. Any date that no other one has says
// the same.
template <class T> void date_restored(Games<T>& games) {
    for (auto& [id, stored] : games.entries) {
        if (std::ranges::none_of(recorded_versions(*stored), &InstalledVersion::restored)) continue;
        // Others may share the stored entry, so a copy is changed and then takes its place.
        auto game = std::make_shared<T>(*stored);
        std::uint64_t date = 0;
        const auto read = [&](InstalledVersion& version) {
            // Counts every version, marked or not, so marked ones get different dates within a
            // game. With the current version marked, the first previous one not and the second
            // marked, the dates are 1 and 3.
            ++date;
            if (std::exchange(version.restored, false)) version.restored_at = date;
        };
        if (auto& managed = entry_of(*game).now.managed) {
            read(managed->current);
            std::ranges::for_each(managed->previous, read);
        }
        stored = std::move(game);
    }
}

}

// Allows up to 32 words of up to 1024 bytes each. A zero byte is refused because it would end the
// word early wherever it is passed on as a C string.
bool are_launch_arguments(const std::vector<std::string>& words) {
    return words.size() <= 32 &&
           std::ranges::all_of(words, [](auto& word) { return word.size() <= 1024 && !word.contains('\0'); });
}

// The pointer is good only while the entry stays in the list or is shared: replacing or removing
// the game can free it.
const Entry* State::find(std::string_view game) const {
    auto found = stored->entries.find(game);
    return found == stored->entries.end() ? nullptr : found->second.get();
}

std::shared_ptr<const Entry> State::share(std::string_view game) const {
    auto found = stored->entries.find(game);
    return found == stored->entries.end() ? nullptr : found->second;
}

const ManagedInstallation* State::installation(std::string_view game) const {
    const Entry* entry = find(game);
    // The namespace must be named, because the member function of the same name hides the free
    // one.
    return entry ? library::installation(*entry) : nullptr;
}

// Looks at the target in use and the other one alike, since a folder needed by either is still
// needed.
bool is_named(const State& state, const files::Path& folder, std::string_view leaving) {
    const auto is_inside = [&](const files::Path& path) { return files::path_inside(folder, path).has_value(); };
    const auto starts_there = [&](const Target& target) {
        return is_inside(target.executable) || (target.working_directory && is_inside(*target.working_directory)) ||
               is_named(target.arguments, folder);
    };
    return std::ranges::any_of(state.stored->entries, [&](auto& stored) {
        const Entry& entry = *stored.second;
        return stored.first != leaving &&
               (starts_there(entry.now) || (entry.other && starts_there(*entry.other)) ||
                has_version_in(entry, folder));
    });
}

bool is_remembered(const State& state, const files::Path& folder) {
    // With the list out of reach nobody can tell, so the answer is yes and the folder counts as
    // still remembered.
    return !state.uninstalled || std::ranges::any_of((*state.uninstalled)->entries, [&](auto& stored) {
        return has_version_in(*stored.second, folder);
    });
}

Result<Owned<State>> load_local_library(const files::Path& data_folder) {
    const auto& [name, limit] = store::library_file;
    auto document = TRY(store::load_state_file<Document>(data_folder / name, limit));
    // Must come before date_restored, which dereferences every entry.
    TRY(validate(document));
    date_restored(document);
    const auto& [uninstalled_name, uninstalled_limit] = store::uninstalled_games_file;
    auto uninstalled =
        store::load_or_begin_anew<UninstalledGames>(data_folder / uninstalled_name, uninstalled_limit, validate);
    auto state = Owned<State>::make(store::Document<Document>(data_folder / name, limit, validate, std::move(document)));
    // An unreadable list of uninstalled games does not stop the library from loading, whereas a
    // failure of the library file above does.
    if (uninstalled) {
        date_restored(*uninstalled);
        state->uninstalled = store::Document<UninstalledGames>(data_folder / uninstalled_name, uninstalled_limit, validate,
                                                               std::move(*uninstalled));
    }
    return state;
}

Result<> put_library_entry(State& state, Entry entry) {
    // At 500 entries a game that is already there can still be replaced; only a new one is
    // refused.
    if (state.stored->entries.size() >= most_entries && !state.find(entry.game_id)) return fail(too_many);
    return state.stored.change([&](Document& next) {
        // The right side of an assignment is evaluated first and moves the entry away, so its id
        // is copied out beforehand.
        std::string game = entry.game_id;
        next.entries[std::move(game)] = std::make_shared<const Entry>(std::move(entry));
    });
}

Result<std::size_t> add_library_entries(State& state, std::span<const std::shared_ptr<const Entry>> entries) {
    const std::size_t before = state.stored->entries.size();
    bool is_full = false;
    TRY(state.stored.change([&](Document& next) {
        for (auto& entry : entries) {
            // With 499 games stored and a known one, a new one and another new one given, the
            // first is skipped, the second becomes number 500 and the third ends the loop.
            // Returning at once keeps the flag from being reset by a later entry.
            is_full = next.entries.size() >= most_entries && !next.entries.contains(entry->game_id);
            if (is_full) return;
            // Leaves a game that is already there untouched, unlike put_library_entry.
            next.entries.emplace(entry->game_id, entry);
        }
    }));
    if (is_full) return fail(too_many);
    return state.stored->entries.size() - before;
}

Result<> remove_game(State& state, std::string_view game) {
    return state.stored.change([&](Document& next) {
        if (auto found = next.entries.find(game); found != next.entries.end()) next.entries.erase(found);
    });
}

// Compares the written JSON. An entry that cannot be written equals nothing, not even itself.
bool entries_equal(const Entry& a, const Entry& b) {
    const auto one = json::write(a), other = json::write(b);
    return one && other && *one == *other;
}

}
