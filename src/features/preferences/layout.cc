/*
 * Turns the preferences into a layout that can travel between computers, and puts such a layout
 * back into a document. A game's record names its collections, while a layout's collection lists
 * its games, so both directions turn that relation round. Games that this catalogue does not know
 * pass from `base` into the built layout, so that building one here does not lose them.
 */
#include "preferences/layout.h"
#include "base/text.h"
#include "catalogue/games.h"
#include "preferences/validation.h"
#include <algorithm>

namespace preferences {
namespace {

using Games = std::set<std::string>;

bool is_supported(const PortableCollection& collection) {
    return !is_built_in_shelf(collection.id) && all_different(collection.games) &&
           std::ranges::all_of(collection.games, is_game_id);
}

// What stays of a game's collections before those of the new layout are added.
void leave_collections(const std::string& id, GamePreferences& game, const Layout& layout) {
    // A known game gets its places anew from the layout. An unknown one keeps those whose
    // collection is still there, as validation refuses names of others.
    if (catalogue::find_game(id)) return game.collections.clear();
    std::erase_if(game.collections, [&](auto& collection) {
        return std::ranges::find(layout.collections, collection, &PortableCollection::id) == layout.collections.end();
    });
}

}

Result<Layout> build_portable_layout(const PreferencesDocument& document, const Layout* base) {
    // Sets sort the ids, so equal memberships build equal lists.
    std::map<std::string, Games> members;
    for (auto& [id, game] : document.games)
        if (catalogue::find_game(id))
            for (auto& collection : game.collections) members[collection].insert(id);
    for (auto& collection : base ? base->collections : std::vector<PortableCollection>())
        for (auto& id : collection.games)
            if (!catalogue::find_game(id)) members[collection.id].insert(id);

    const Settings& settings = document.settings;
    Layout layout{settings.view, settings.sort, settings.density, settings.home_shelves, {}};
    for (auto& [id, name, color, rules] : document.collections) {
        if (is_built_in_shelf(id))
            return fail("Rename the identifier of the collection that shares a built-in shelf before syncing.");
        // A collection without games gets an empty set here. Games of a `base` collection that is
        // gone from the document are left behind.
        const Games& games = members[id];
        layout.collections.push_back({id, std::string(trim(name)), color, rules, {games.begin(), games.end()}});
    }
    return layout;
}

Result<PreferencesDocument> apply_portable_layout(PreferencesDocument document, const Layout& layout) {
    Games all;
    for (auto& collection : layout.collections) {
        if (!is_supported(collection)) return fail("The synced collection contains unsupported entries.");
        all.insert(collection.games.begin(), collection.games.end());
    }
    // Distinct games count: two collections that share the same 600 games make 600.
    if (all.size() > 1000) return fail("The synced library contains too many games.");

    Settings& settings = document.settings;
    settings.view = layout.view;
    settings.sort = layout.sort;
    settings.density = layout.density;
    settings.home_shelves = layout.home_shelves;
    // Must come before the loop below, which adds the new places.
    for (auto& [id, game] : document.games) leave_collections(id, game, layout);
    document.collections.clear();
    for (auto& [id, name, color, rules, games] : layout.collections) {
        document.collections.push_back({id, name, color, rules});
        for (auto& game : games)
            if (catalogue::find_game(game)) document.games[game].collections.push_back(id);
    }
    TRY(validate_preferences(document));
    return document;
}

}
