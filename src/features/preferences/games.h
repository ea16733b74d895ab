#pragma once
#include "preferences/document.h"

// What the player decides about single games.
namespace preferences {

// Puts `record` in the place of the game's whole record.
Result<> store_game_preferences(State& state, const std::string& game, GamePreferences record);
// Keeps the game in the player's library, and shows it there.
Result<> save_game_to_library(State& state, const std::string& game);
// One change to all of the games, or to none.
enum class BulkEdit : std::uint8_t { tag, hidden, backlog, favorite, wishlist, collection };
Result<std::uint64_t> apply_bulk_library_edit(State& state, const std::vector<std::string>& games, BulkEdit change,
                                              const std::string& value);

// The game's record, or one that says nothing.
const GamePreferences& game_preferences(const PreferencesDocument& document, std::string_view game);
// Where the name of the role's picture stands. The first touch of the artwork keeps the card picture as the hero.
std::optional<std::string>& picture(GamePreferences& game, ArtworkKind role);
GameArtwork& artwork_of(GamePreferences& game);

}

template <> inline constexpr json::Spelling json::names<preferences::BulkEdit>[] = {
    "tag", "hidden", "backlog", "favorite", "wishlist", "collection"};
