/*
 * Loads the preferences and keeps account of which game changed at which revision, so that a
 * caller can get only what is new to it. load() repairs and checks the stored data before a State
 * is made from it. After a change, note_changed_games() writes revisions into the changed map, and
 * changes_since() selects games by them. make_room() keeps the records of games that are gone from
 * growing without end.
 */
#include "preferences/document.h"
#include "base/text.h"
#include "catalogue/games.h"
#include "library/document.h"
#include "preferences/activity.h"
#include "preferences/artwork.h"
#include "preferences/discovery.h"
#include "preferences/games.h"
#include "preferences/validation.h"
#include "preferences/wishlist.h"
#include "store/state_files.h"
#include <algorithm>

namespace preferences {
namespace {

template <class T>
void note(const ByGame<T>& before, const ByGame<T>& now, std::uint64_t revision, ByGame<std::uint64_t>& changed) {
    // A new or different record gets the revision; an equal one keeps the number it had.
    for (auto& [game, record] : now)
        if (auto old = before.find(game); old == before.end() || old->second != record) changed[game] = revision;
}

}

// What is kept of the player's own games and web games outlasts them, and each new one brings more. Those that he has
// not played for longest go first.
void State::make_room(PreferencesDocument& next) const {
    // Uses library without a check, which holds because fit() returns before calling it when there
    // is none.
    const auto is_there = [&](const std::string& game) {
        return catalogue::find_game(game) || library->find(game) || game_preferences(next, game).library_saved;
    };
    const auto fit = [&](auto& records) {
        // Without a library nobody can tell which games are gone, so nothing is removed.
        if (records.size() <= most_games || !library) return;
        std::vector<std::pair<std::uint64_t, std::string>> gone;
        for (auto& [game, record] : records)
            if (!is_there(game)) gone.emplace_back(game_activity(next, game).last_played, game);
        // Sorts by the time last played, then by name. A game without recorded play counts as 0
        // and goes first.
        std::ranges::sort(gone);
        // With a limit of 100, 103 records and 5 games gone, 3 are removed. With only 2 gone both
        // are removed and 101 stay, since games that are still there are not given up.
        gone.resize(std::min(gone.size(), records.size() - most_games));
        for (auto& [played, game] : gone) records.erase(game);
    };
    // The games come first, as their order of removal is read from the activity, which the next
    // line may shorten.
    fit(next.games);
    fit(next.activity);
}

// To be called after the change: document() must already be the new one, and before the old.
void State::note_changed_games(const PreferencesDocument& before) {
    note(before.games, document().games, stored.revision(), changed);
    note(before.activity, document().activity, stored.revision(), changed);
}

PreferencesDocument changes_since(const State& state, std::uint64_t revision, std::string_view account) {
    const auto only_changed = [&]<class T>(const ByGame<T>& games) {
        ByGame<T> some;
        // A caller at revision 7 gets the games noted at 8 or later. A game that has only one of
        // the two records is left out of the other list.
        for (auto& [game, changed_at] : state.changed)
            if (auto found = games.find(game); changed_at > revision && found != games.end()) some.insert(*found);
        return some;
    };
    const auto& now = state.document();
    // Only games and activity are narrowed down; the other parts are given whole each time.
    return {.games = only_changed(now.games),
            .collections = now.collections,
            .activity = only_changed(now.activity),
            .settings = now.settings,
            .wishlist_order = now.wishlist_order,
            .discovery = discovery_for_account(*state.stored, account)};
}

Result<Owned<State>> load(const files::Path& data_folder) {
    const auto& [name, limit] = store::preferences_file;
    const auto path = data_folder / name;
    auto stored = TRY(store::load_state_file<StoredPreferences>(path, limit));
    // One account record that cannot be repaired makes the whole load fail.
    for (auto& [account, discovery] : stored.discovery_accounts) {
        if (!is_account_key(account)) return fail("Invalid saved Discovery account.");
        TRY(normalize_discovery(discovery));
        TRY(validate_discovery(discovery));
    }
    TRY(normalize_discovery(stored.document.discovery));
    TRY(validate_preferences(stored.document));
    for (auto& [id, game] : stored.document.games)
        if (game.wishlist) list_on_wishlist(stored.document, id);

    // A file that was lost may come back, and names them again.
    if (files::kind_of(path) != files::Kind::missing) clear_artwork(data_folder / "covers", stored.document);
    // Looks at the document only, not at the accounts' discovery records;
    // store_account_discovery() checks before it stores one.
    auto check = [](const StoredPreferences& next) { return validate_preferences(next.document); };
    return Owned<State>::make(store::Document<StoredPreferences>(path, limit, check, std::move(stored)));
}

}
