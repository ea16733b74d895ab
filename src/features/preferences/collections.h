#pragma once
#include "preferences/document.h"
#include <span>

// The player's named shelves: either the games are picked by hand, and each game lists the collections it is in, or the
// collection has rules and fills itself.
namespace preferences {

using Names = std::vector<std::string>;

Result<Collection> add_collection(State& state, const std::string& name, const std::string& color);
// Replaces the collection `id`, or makes a new one, and puts the games into it.
Result<Collection> store_collection(State& state, const std::optional<std::string>& id, const std::string& name,
                                    const std::string& color, const std::optional<CollectionRules>& rules,
                                    const Names& games = {});
Result<Collection> import_hand_picked_collection(State& state, const std::string& name, const std::string& color,
                                                 const Names& games);
// `expected` is the order that the player saw.
Result<> reorder_collection_list(State& state, const Names& expected, const Names& order);
Result<> remove_collection(State& state, const std::string& id);

// The collection `id` of the document, or nothing.
const Collection* find_collection(const PreferencesDocument& document, std::string_view id);

}
