/*
 * Adds, replaces, reorders and removes collections, each time inside one change of the
 * preferences. A collection itself holds its id, name, colour and rules, but not its games: each
 * game's record lists the ids of the collections it is in. Storing and removing therefore touch
 * both sides. Where input can be refused, that happens before the first edit of the document.
 */
#include "preferences/collections.h"
#include "base/clock.h"
#include "base/text.h"
#include "catalogue/games.h"
#include "preferences/validation.h"
#include <algorithm>
#include <fmt/format.h>

namespace preferences {
namespace {

// Starts at the present time in milliseconds and counts up to the first free id. If
// collection-5000 is taken, the next one tried is collection-5001.
std::string fresh_id(const PreferencesDocument& document) {
    for (std::uint64_t number = now_unix_ms();; ++number)
        if (auto id = fmt::format("collection-{}", number); !find_collection(document, id)) return id;
}

}

const Collection* find_collection(const PreferencesDocument& document, std::string_view id) {
    auto found = std::ranges::find(document.collections, id, &Collection::id);
    return found == document.collections.end() ? nullptr : &*found;
}

Result<Collection> add_collection(State& state, const std::string& given, const std::string& color) {
    return state.change([&](PreferencesDocument& next) -> Result<Collection> {
        const auto name = TRY(check_text(given, 48));
        if (name.empty()) return fail("Give the collection a name.");
        // With 39 collections the fortieth is still accepted.
        if (next.collections.size() >= 40) return fail("The collection limit is 40.");
        for (auto& other : next.collections)
            if (same_ignoring_ascii_case(other.name, name)) return fail("A collection already uses that name.");
        if (!is_one_of(color, collection_colors)) return fail("Choose a collection colour.");
        return next.collections.emplace_back(fresh_id(next), name, color);
    });
}

Result<Collection> store_collection(State& state, const std::optional<std::string>& id, const std::string& given,
                                    const std::string& color, const std::optional<CollectionRules>& rules,
                                    const Names& games) {
    return state.change([&](PreferencesDocument& next) -> Result<Collection> {
        const auto name = TRY(check_text(given, 48));
        if (id && !find_collection(next, *id)) return fail("Collection not found.");
        // The reference stays valid because nothing is added to the list of collections after this
        // line.
        auto& collection = id ? *std::ranges::find(next.collections, *id, &Collection::id)
                              : next.collections.emplace_back(fresh_id(next));
        // The id is copied into the new value before the old one is overwritten. The rest is
        // replaced as a whole, so a call without rules also removes the old rules.
        collection = {collection.id, name, color, rules};
        // Creates a record for a game that has none. The id is appended without looking for it,
        // and games that are in the collection but not in this list stay in it.
        for (auto& game : games) next.games[game].collections.push_back(collection.id);
        return collection;
    });
}

Result<Collection> import_hand_picked_collection(State& state, const std::string& name, const std::string& color,
                                                 const Names& games) {
    // A game named twice would get the collection's id twice from store_collection(), hence the
    // check for distinct names.
    if (games.size() > 1000 || !all_different(games) || !std::ranges::all_of(games, catalogue::find_game))
        return fail("Choose up to 1,000 distinct Tolvu catalogue games.");
    return store_collection(state, std::nullopt, name, color, std::nullopt, games);
}

Result<> reorder_collection_list(State& state, const Names& expected, const Names& order) {
    return state.change([&](PreferencesDocument& next) -> Result<> {
        // Compares ids and their order, so a collection that was added, removed or moved since the
        // player looked stops the change.
        if (!std::ranges::equal(next.collections, expected, {}, &Collection::id))
            return fail("Your collections changed. Reopen the editor before reordering.");
        // With a, b and c expected, the order c, a, b passes, while a, a, c does not.
        if (order.size() != expected.size() || !std::ranges::is_permutation(order, expected))
            return fail("Include each collection once.");
        // Sorts by each id's position in the new order: for c, a, b these are 0, 1 and 2. The
        // check above makes sure that each id is found there.
        std::ranges::sort(next.collections, {},
                          [&](auto& collection) { return std::ranges::find(order, collection.id) - order.begin(); });
        return {};
    });
}

Result<> remove_collection(State& state, const std::string& id) {
    // The id also leaves the home shelves and the games' records, so that nothing refers to a
    // collection that is gone. An unknown id is no error.
    return state.change([&](PreferencesDocument& next) {
        std::erase(next.settings.home_shelves, id);
        std::erase_if(next.collections, [&](auto& collection) { return collection.id == id; });
        for (auto& [game, preferences] : next.games) std::erase(preferences.collections, id);
    });
}

}
