/*
 * Changes the player's records of single games, either one whole record or one field of up to 500
 * games. Input that can be checked early is refused before the edit starts. The edit then runs on
 * the copy that State::change hands over, so a failure halfway leaves the stored document as it
 * was. The wishlist flag in a record and the separate wishlist order change within the same edit.
 */
#include "preferences/games.h"
#include "base/clock.h"
#include "base/text.h"
#include "preferences/collections.h"
#include "preferences/validation.h"
#include "preferences/wishlist.h"
#include <algorithm>

namespace preferences {
namespace {

Result<bool> read_switch(std::string_view value, const char* refusal) {
    if (value != "true" && value != "false") return fail(refusal);
    return value == "true";
}

Result<> edit(PreferencesDocument& document, const std::string& id, BulkEdit change, const std::string& value) {
    // Adds an empty record for a game that has none yet.
    GamePreferences& game = document.games[id];
    switch (change) {
        case BulkEdit::tag:
            game.tags.push_back(value);
            // Drops a repeat again, so a full list of 12 may hold 13 for a moment.
            game.tags = TRY(normalize_tags(game.tags));
            return {};
        case BulkEdit::hidden:
            game.hidden = TRY(read_switch(value, "Choose a shelf visibility."));
            return {};
        case BulkEdit::backlog:
            game.backlog = value;
            return {};
        case BulkEdit::favorite:
            game.favorite = TRY(read_switch(value, "Choose a favourite state."));
            return {};
        case BulkEdit::wishlist:
            if (TRY(read_switch(value, "Choose a wishlist state."))) return wish_for(document, id), Result<>();
            game.wishlist = false;
            drop_from_wishlist(document, id);
            return {};
        case BulkEdit::collection:
            if (std::ranges::find(game.collections, value) == game.collections.end()) game.collections.push_back(value);
    }
    return {};
}

}

Result<> store_game_preferences(State& state, const std::string& id, GamePreferences record) {
    if (!is_game_id(id)) return fail("Unknown game identifier.");
    record.notes = TRY(check_text(record.notes, 4000));
    record.tags = TRY(normalize_tags(record.tags));
    if (!is_one_of(record.backlog, backlog_states)) return fail("Choose a known backlog state.");
    // Sorting comes first because unique drops only neighbours: b, a, b becomes a, b, b and then
    // a, b.
    std::ranges::sort(record.collections);
    record.collections.erase(std::ranges::unique(record.collections).begin(), record.collections.end());
    for (auto& collection : record.collections)
        if (!find_collection(state.document(), collection)) return fail("Choose an existing collection.");
    if (!has_valid_local_artwork(record)) return fail("Invalid local artwork or display title.");

    return state.change([&](PreferencesDocument& next) {
        auto& stored = next.games[id];
        // A wish that was already there keeps its time, a new one gets the present, and no wish
        // gets 0. This reads the old record, so it must run before the move below.
        record.wishlist_added_at = !record.wishlist ? 0 : stored.wishlist ? stored.wishlist_added_at : now_unix_ms();
        (record.wishlist ? list_on_wishlist : drop_from_wishlist)(next, id);
        stored = std::move(record);
    });
}

Result<std::uint64_t> apply_bulk_library_edit(State& state, const std::vector<std::string>& games, BulkEdit change,
                                              const std::string& value) {
    if (games.empty() || games.size() > 500) return fail("Select between 1 and 500 games.");
    if (change == BulkEdit::collection) {
        auto* collection = find_collection(state.document(), value);
        if (!collection || collection->rules)
            return fail("Choose a manual collection. Smart collections fill themselves.");
    }
    return state.change([&](PreferencesDocument& next) -> Result<std::uint64_t> {
        // Holds views into `games`, which outlives the edit. A repeat fails the whole edit, also
        // for the games before it.
        std::set<std::string_view> met;
        for (auto& id : games) {
            if (!is_game_id(id) || !met.insert(id).second) return fail("Invalid or repeated game identifier.");
            TRY(edit(next, id, change, value));
        }
        return games.size();
    });
}

Result<> save_game_to_library(State& state, const std::string& id) {
    GamePreferences game = game_preferences(state.document(), id);
    // Already kept and shown: nothing is written.
    if (game.library_saved && !game.hidden) return {};
    game.library_saved = true;
    game.hidden = false;
    return store_game_preferences(state, id, std::move(game));
}

const GamePreferences& game_preferences(const PreferencesDocument& document, std::string_view id) {
    // Static, so that the returned reference stays valid for a game without a record.
    static const GamePreferences says_nothing;
    auto game = document.games.find(id);
    return game == document.games.end() ? says_nothing : game->second;
}

GameArtwork& artwork_of(GamePreferences& game) {
    // With cover A and no artwork, even a first look at the logo creates an artwork whose hero is
    // A. A caller that only reads passes a copy of the record, as find_picture does.
    if (!game.artwork) game.artwork = {.hero = game.cover};
    return *game.artwork;
}

std::optional<std::string>& picture(GamePreferences& game, ArtworkKind role) {
    switch (role) {
        case ArtworkKind::card: return game.cover;
        case ArtworkKind::hero: return artwork_of(game).hero;
        case ArtworkKind::background: return artwork_of(game).background;
        default: return artwork_of(game).logo;
    }
}

}
