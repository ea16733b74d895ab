/*
 * Keeps the wishlist order in step with the `wishlist` marks, which decide what is on the list.
 * The two ranked requests work inside `state.change`: they drop ids whose mark is gone, check the
 * rank against the cleaned order and then edit it. The other functions edit the document that they
 * are given.
 */
#include "preferences/wishlist.h"
#include "base/clock.h"
#include <algorithm>

namespace preferences {
namespace {

bool is_wished(const PreferencesDocument& document, const std::string& id) {
    auto game = document.games.find(id);
    return game != document.games.end() && game->second.wishlist;
}

void drop_unwished(PreferencesDocument& document) {
    std::erase_if(document.wishlist_order, [&](auto& id) { return !is_wished(document, id); });
}

}

void wish_for(PreferencesDocument& document, const std::string& id) {
    auto& game = document.games[id];
    // `exchange` hands back the old mark, so wishing again for a wished game keeps its first time.
    if (!std::exchange(game.wishlist, true)) game.wishlist_added_at = now_unix_ms();
    list_on_wishlist(document, id);
}

void list_on_wishlist(PreferencesDocument& document, const std::string& game) {
    auto& order = document.wishlist_order;
    if (std::ranges::find(order, game) == order.end()) order.push_back(game);
}

void drop_from_wishlist(PreferencesDocument& document, const std::string& game) {
    std::erase(document.wishlist_order, game);
}

Result<> move_wishlist_game(State& state, const std::string& game, std::uint64_t rank) {
    return state.change([&](PreferencesDocument& next) -> Result<> {
        drop_unwished(next);
        // Marked games that the order lacks go to its end, so that the rank is checked against the
        // whole list.
        for (auto& [id, preferences] : next.games)
            if (preferences.wishlist) list_on_wishlist(next, id);
        auto& order = next.wishlist_order;
        if (rank < 1 || rank > order.size() || !is_wished(next, game))
            return fail("Choose a wishlisted game and a rank within your wishlist.");
        std::erase(order, game);
        // The game is out of the order by now: with a, b, c, moving a to rank 3 leaves b, c and
        // inserts at offset 2, which gives b, c, a.
        order.insert(order.begin() + (rank - 1), game);
        return {};
    });
}

Result<> restore_wishlist_game(State& state, const std::string& game, std::uint64_t rank, std::uint64_t added_at) {
    return state.change([&](PreferencesDocument& next) -> Result<> {
        auto found = next.games.find(game);
        if (!is_credible_time(added_at) || found == next.games.end() || found->second.wishlist)
            return fail("This wishlist removal can no longer be restored.");
        drop_unwished(next);
        auto& order = next.wishlist_order;
        // The game is not in the order yet, so one more rank is allowed: with two games left, rank
        // 3 puts it last.
        if (rank < 1 || rank > order.size() + 1) return fail("Choose a rank within the restored wishlist.");
        found->second.wishlist = true;
        found->second.wishlist_added_at = added_at;
        order.insert(order.begin() + (rank - 1), game);
        return {};
    });
}

}
