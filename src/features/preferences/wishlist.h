#pragma once
#include "preferences/document.h"

// The games that the player wishes for, in an order of their own. A game is on the list by its `wishlist` mark.
namespace preferences {

// Ranks count from 1.
Result<> move_wishlist_game(State& state, const std::string& game, std::uint64_t rank);
// Undoes a removal: the game is back at its rank, with the time at which it was first wished for.
Result<> restore_wishlist_game(State& state, const std::string& game, std::uint64_t rank, std::uint64_t added_at);

// As of now, unless the player wishes for it already.
void wish_for(PreferencesDocument& document, const std::string& game);

// Keep the order in step with a mark that was set or taken away.
void list_on_wishlist(PreferencesDocument& document, const std::string& game);     // last, unless it is there
void drop_from_wishlist(PreferencesDocument& document, const std::string& game);

}
