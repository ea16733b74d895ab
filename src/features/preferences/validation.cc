/*
 * Decides which values a preferences document may hold once its types have been read.
 * validate_preferences goes from discovery and the home shelves to collections, games and play
 * history, and stops at the first failure. The collections' ids are gathered early, because
 * shelves and game records are both checked against them. Tags and artwork have public checks,
 * which store_game_preferences also runs before it changes the document.
 */
#include "preferences/validation.h"
#include "base/text.h"
#include "catalogue/achievements.h"
#include "preferences/discovery.h"
#include <algorithm>
#include <ranges>

namespace preferences {
namespace {

using Ids = std::set<std::string_view>;

// The bound of 44 fits the 4 built-in shelves and the 40 collections that a document may have.
bool has_known_shelves(const Settings& settings, const Ids& collections) {
    return settings.home_shelves.size() <= 44 && all_different(settings.home_shelves) &&
           std::ranges::all_of(settings.home_shelves, [&](auto& shelf) {
               return is_built_in_shelf(shelf) || collections.contains(shelf);
           });
}

bool has_supported_size(const PreferencesDocument& document) {
    return document.version == 1 && document.games.size() <= most_games && document.collections.size() <= 40 &&
           document.activity.size() <= most_games;
}

bool is_valid_order(const std::vector<std::string>& wishlist) {
    return wishlist.size() <= 1000 && all_different(wishlist) && std::ranges::all_of(wishlist, is_game_id);
}

bool is_valid_display(const Settings& settings) {
    constexpr std::uint16_t day = 1440;
    // A schedule from 300 to 300 is refused because is_download_window_open would find it open at
    // every minute. While the schedule is off, equal times may stand.
    return is_one_of(settings.view, library_views) &&
           is_one_of(settings.sort, library_orders) &&
           is_one_of(settings.density, densities) && settings.download_start < day &&
           settings.download_end < day && settings.download_limit_kib <= 1'048'576 &&
           !(settings.download_schedule && settings.download_start == settings.download_end);
}

Result<> check_collections(const std::vector<Collection>& collections) {
    const auto invalid = fail("Invalid collection in local data.");
    Ids ids;
    std::set<std::string> names;
    for (auto& [id, name, color, rules] : collections) {
        if (rules && !has_valid_rules(*rules)) return invalid;
        if (!is_game_id(id) || !ids.insert(id).second) return invalid;
        // Names are compared in lower case, so "Arcade" and "arcade" count as a repeat. A text
        // that check_text refuses fails with that function's own message.
        if (TRY(check_text(name, 48)).empty() || !names.insert(lower_case(name)).second) return invalid;
        if (!is_one_of(color, collection_colors)) return invalid;
    }
    return {};
}

bool has_valid_achievements(const std::string& id, const GamePreferences& game) {
    return game.achievements.size() <= 16 && std::ranges::all_of(game.achievements, [&](auto& achievement) {
        return catalogue::has_legacy_achievement(id, achievement.first);
    });
}

// A game may name only collections that exist. Whoever removes a collection must take its id out
// of the games in the same edit, or the document is refused. The tags are normalised just to see
// whether that succeeds; the result is dropped.
bool is_valid(const std::string& id, const GamePreferences& game, const Ids& collections) {
    return is_game_id(id) && game.collections.size() <= 40 &&
           std::ranges::all_of(game.collections, [&](auto& c) { return collections.contains(c); }) &&
           check_text(game.notes, 4000) && normalize_tags(game.tags) && check_text(game.seen_release, 240) &&
           is_one_of(game.backlog, backlog_states) && has_valid_local_artwork(game);
}

bool is_valid(const std::string& id, const Activity& activity) {
    return is_game_id(id) && activity.sessions.size() <= 30 && activity.total_seconds <= longest_play &&
           std::ranges::all_of(activity.sessions, [](auto& session) {
               return session.ended_at >= session.started_at && session.seconds <= longest_play;
           });
}

bool is_picture_name(const std::optional<std::string>& name) {
    // No name is fine. Otherwise 64 characters of hash and the 4 of ".png" make 68, and testing
    // the length first means that substr covers all that stands before the ending.
    return !name || (name->size() == 68 && name->ends_with(".png") && is_sha256_in_any_case(name->substr(0, 64)));
}

// The trim refuses a title of blanks, which would pass by length alone.
bool is_display_title(const std::string& title) { return !trim(title).empty() && text_within(title, 1, 80); }

}

Result<> validate_preferences(const PreferencesDocument& document) {
    TRY(validate_discovery(document.discovery));
    auto ids = document.collections | std::views::transform(&Collection::id);
    // The ids are views into the document's own texts, so the set must not outlive it.
    const Ids collections(ids.begin(), ids.end());
    if (!has_known_shelves(document.settings, collections))
        return fail("Choose existing home shelves without repeating them.");
    if (!has_supported_size(document)) return fail("Unsupported preferences version or size.");
    if (!is_valid_order(document.wishlist_order)) return fail("Invalid wishlist order.");
    if (!is_valid_display(document.settings)) return fail("Unsupported display preference.");
    TRY(check_collections(document.collections));
    for (auto& [id, game] : document.games) {
        if (!has_valid_achievements(id, game)) return fail("Invalid achievement record.");
        if (!is_valid(id, game, collections)) return fail("Invalid game preference.");
    }
    for (auto& [id, activity] : document.activity)
        if (!is_valid(id, activity)) return fail("Invalid play history.");
    return {};
}

bool is_built_in_shelf(std::string_view id) { return is_one_of(id, {"play-next", "featured", "recent", "pinned"}); }

Result<std::vector<std::string>> normalize_tags(const std::vector<std::string>& tags) {
    const auto too_many = fail("Use at most 12 tags per game.");
    if (tags.size() > 13) return too_many;                    // a full list may get one that it already has
    std::vector<std::string> kept;
    for (auto& given : tags) {
        std::string tag = TRY(check_text(given, 24));
        if (tag.empty()) return fail("Tags must have a name.");
        // The first spelling stays: "Co-op" followed by "co-op" keeps "Co-op".
        if (std::ranges::none_of(kept, [&](auto& other) { return same_ignoring_ascii_case(tag, other); }))
            kept.push_back(std::move(tag));
    }
    // Of 13 given tags with one repeat, 12 are left and pass; 13 different ones fail here.
    if (kept.size() > 12) return too_many;
    return kept;
}

bool has_valid_local_artwork(const GamePreferences& game) {
    if (!is_picture_name(game.cover)) return false;
    if (!game.artwork) return true;
    // The names bind by position, so they must follow the order of the fields in GameArtwork. As
    // all four have the same type, a swap there would still compile and check a title as a
    // picture.
    auto& [hero, background, logo, title] = *game.artwork;
    return is_picture_name(hero) && is_picture_name(background) && is_picture_name(logo) &&
           (!title || is_display_title(*title));
}

bool has_valid_rules(const CollectionRules& rules) {
    // Rules that ask for nothing are refused, as they would leave a smart collection without a
    // condition.
    return check_text(rules.platform, 80) && check_text(rules.kind, 80) && check_text(rules.tag, 24) &&
           is_one_of(rules.backlog, backlog_states) && rules != CollectionRules{};
}

}
