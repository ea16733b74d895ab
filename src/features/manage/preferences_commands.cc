/*
 * Carries out the commands that change preferences: settings, collections, the wishlist, and the
 * titles and pictures of games. Where a command names games, their ids are checked against the
 * known ones before anything is stored. Changes to one part of a game's preferences take a copy of
 * all of them, alter that part and store the whole, so the rest survives. Only choosing a cover
 * and reading the covers deal with image files, and both keep that work outside the lock.
 */
#include "base/base64.h"
#include "base/text.h"
#include "core/core.h"
#include "json/named.h"
#include "manage/known_games.h"
#include "media/running_copies.h"
#include "preferences/artwork.h"
#include "preferences/collections.h"
#include "preferences/games.h"
#include "preferences/wishlist.h"

namespace manage {
namespace {

using namespace preferences;
using std::optional, std::string;

// Replaces all preferences of the game with the given ones, except the achievements, which are
// taken from what is stored.
Result<> set_game_preferences(Core& core, string id, GamePreferences value) {
    TRY(ensure_known_game(core, id));
    value.achievements = game_preferences(core.preferences->document(), id).achievements; // pages never change them
    return store_game_preferences(*core.preferences, id, std::move(value));
}

Result<std::uint64_t> bulk_library_edit(Core& core, Names ids, json::Named<BulkEdit> action, string value) {
    // Every id is checked before the edit begins, so one unknown game rejects the whole list and
    // nothing is changed. An unknown action is reported only after that.
    for (auto& id : ids) TRY(ensure_known_game(core, id));
    if (!action) return fail("Unknown bulk library action.");
    return apply_bulk_library_edit(*core.preferences, ids, *action, value);
}

Result<Collection> create_collection(Core& core, string name, string color) {
    return add_collection(*core.preferences, name, color);
}

Result<Collection> save_collection(Core& core, optional<string> id, string name, string color,
                                   optional<CollectionRules> rules, optional<Names> games) {
    // Three cases: without games, a collection is stored with its optional id and rules; games
    // together with an id or rules are refused; games alone make a new collection. An empty list
    // still counts as given, so it takes the import path.
    if (!games) return store_collection(*core.preferences, id, name, color, rules);
    if (id || rules) return fail("Import into a new hand-picked collection.");
    return import_hand_picked_collection(*core.preferences, name, color, *games);
}

Result<> reorder_collections(Core& core, Names expected, Names order) {
    return reorder_collection_list(*core.preferences, expected, order);
}
Result<> delete_collection(Core& core, string id) { return remove_collection(*core.preferences, id); }

Result<> rank_wishlist(Core& core, string game, std::uint64_t rank) {
    TRY(ensure_known_game(core, game));
    return move_wishlist_game(*core.preferences, game, rank);
}

Result<> restore_wishlist(Core& core, string game, std::uint64_t rank, std::uint64_t added_at) {
    TRY(ensure_known_game(core, game));
    return restore_wishlist_game(*core.preferences, game, rank, added_at);
}

Result<> save_settings(Core& core, Settings value) {
    // Asking whether the launcher is offline must come after the change, so that the answer
    // reflects the new settings. If the change fails, the function returns here and running copies
    // go on.
    TRY(core.preferences->change([&](PreferencesDocument& next) { next.settings = std::move(value); }));
    if (core.preferences->is_offline()) core.media_copies->stop_all();
    return {};
}

Result<> choose_cover(shell::Shell& shell, Store& store, string id, optional<ArtworkKind> given_role) {
    const auto chosen = TRY(shell.pick({.title = "Choose local game artwork",
                                        .filters = {{"Artwork", {"png", "jpg", "jpeg", "webp"}}},
                                        .not_local = "Choose a local image."}));
    // Closing the dialog is a success that changes nothing.
    if (!chosen) return {};
    const auto role = given_role.value_or(ArtworkKind::card);
    // The picture is prepared before the lock is taken, so other commands need not wait for it.
    // The game is checked later, because that needs the core.
    const string png = TRY(prepare_artwork(*chosen, role));
    auto core = TRY(store.lock());
    TRY(ensure_known_game(*core, id));
    auto game = game_preferences(core->preferences->document(), id);
    // The picture is stored first and its name entered afterwards. If keeping it fails, the
    // preferences still name the former one.
    picture(game, role) = TRY(keep_artwork(core->data_folder / "covers", png));
    return store_game_preferences(*core->preferences, id, std::move(game));
}

Result<> reset_local_artwork(Core& core, string id, ArtworkKind role) {
    TRY(ensure_known_game(core, id));
    auto game = game_preferences(core.preferences->document(), id);
    artwork_of(game);
    // Clears the reference for this role alone; the other pictures and the title stay. Nothing
    // here deletes the image file.
    picture(game, role).reset();
    return store_game_preferences(*core.preferences, id, std::move(game));
}

Result<> set_local_game_title(Core& core, string id, string given) {
    TRY(ensure_known_game(core, id));
    auto title = TRY(check_text(given, 80));
    auto game = game_preferences(core.preferences->document(), id);
    // An empty title removes the player's own one instead of storing an empty text, so places that
    // prefer it, such as new shortcuts, fall back to the entry's title.
    artwork_of(game).title = title.empty() ? std::nullopt : optional(std::move(title));
    return store_game_preferences(*core.preferences, id, std::move(game));
}

// The pictures as data addresses, by game and role; what is no picture or too large is left out.
using Covers = ByGame<std::map<ArtworkKind, string>>;

Result<Covers> local_covers(Store& store) {
    // Under the lock only the folder's path and a share of the document are taken. The pictures
    // are read afterwards from that snapshot, so a change made meanwhile does not show in the
    // result.
    auto [folder, stored] = TRY(store.read(
        [](const Core& core) { return std::pair(core.data_folder / "covers", core.preferences->stored.share()); }));
    Covers covers;
    // A covers folder that is a link is not followed: the result is empty, without an error.
    if (files::is_link(folder)) return covers;
    for (auto& [id, preferences] : stored->document.games) {
        // A copy, so that the shared document is not touched through the reference that `picture`
        // gives.
        GamePreferences game = preferences;
        for (auto role : {ArtworkKind::card, ArtworkKind::hero, ArtworkKind::background, ArtworkKind::logo}) {
            auto& name = picture(game, role);
            // A role without a name is skipped without reading. The game's entry comes into being
            // with its first readable picture, so games without one are absent from the result.
            // Base64 turns three bytes into four characters: 300,000 bytes of image become 400,000
            // characters, all held in memory at once.
            if (auto content = name ? read_artwork(folder, *name) : std::nullopt)
                covers[id][role] = "data:image/png;base64," + base64(*content);
        }
    }
    return covers;
}

using commands::command, commands::Command, commands::Run;

// The two tasks are the functions that take the store and lock it themselves; all others are
// handed the core and run at once. Argument names follow the order of the parameters, so "gameIds"
// fills `games` in `save_collection`.
constexpr Command rows[] = {
    command<bulk_library_edit>("bulk_library_edit", Run::at_once, "ids", "action", "value").in_chat(),
    command<choose_cover>("choose_cover", Run::task, "gameId", "role").in_chat(),
    command<create_collection>("create_collection", Run::at_once, "name", "color").in_chat(),
    command<delete_collection>("delete_collection", Run::at_once, "id").in_chat(),
    command<local_covers>("local_covers", Run::task).in_chat(),               // reads every picture
    command<rank_wishlist>("rank_wishlist", Run::at_once, "gameId", "rank").in_chat(),
    command<reorder_collections>("reorder_collections", Run::at_once, "expected", "order").in_chat(),
    command<reset_local_artwork>("reset_local_artwork", Run::at_once, "gameId", "role").in_chat(),
    command<restore_wishlist>("restore_wishlist", Run::at_once, "gameId", "rank", "addedAt").in_chat(),
    command<save_collection>("save_collection", Run::at_once, "id", "name", "color", "rules", "gameIds").in_chat(),
    command<save_settings>("save_settings", Run::at_once, "value").in_chat(),
    command<set_game_preferences>("set_game_preferences", Run::at_once, "gameId", "value").in_chat(),
    command<set_local_game_title>("set_local_game_title", Run::at_once, "gameId", "title").in_chat(),
};

}
}

// Declared `extern` first, since a const at namespace scope would otherwise stay local to this
// source file.
extern const std::span<const commands::Command> preferences_commands;
constinit const std::span<const commands::Command> preferences_commands = manage::rows;
