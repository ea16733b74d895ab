/*
 * Repairs, checks and stores the records of what is suggested to the player, one for each account.
 * normalize_discovery() drops values that the catalogue lacks, and validate_discovery() then
 * refuses what is still wrong; both use the catalogue's values that known() gathers once. As long
 * as no account has a record of its own, the one in the document applies to all of them. Once one
 * is stored, an account without its own starts from an empty record.
 */
#include "preferences/discovery.h"
#include "base/text.h"
#include "catalogue/games.h"
#include "preferences/document.h"
#include "preferences/validation.h"
#include <algorithm>
#include <unordered_set>

namespace preferences {
namespace {

// What the catalogue says about all of its games together.
struct Known {
    // These are views, not copies: the texts behind them must outlive this record, which known()
    // keeps until the program ends.
    std::unordered_set<std::string_view> genres, systems, platforms;
    std::size_t games = 0;
};

Result<const Known*> known() {
    // Stands outside the static's initialiser, so a catalogue that fails to load is reported and
    // the next call tries again.
    const auto& games = *TRY(catalogue::catalogue_list());
    static const Known gathered = [&] {
        Known all{.games = games.size()};
        for (auto& game : games)
            all.genres.insert(game.genre), all.systems.insert(system_of(game)), all.platforms.insert(game.original);
        return all;
    }();
    return &gathered;
}

bool is_valid_project(const std::string& id) { return is_game_id(id) && catalogue::find_game(id); }

bool are_listed(const std::vector<std::string>& values, const std::unordered_set<std::string_view>& list) {
    return std::ranges::all_of(values, [&](auto& value) { return list.contains(value); });
}

// The cursor is a position in the queue and may equal its size, so a queue of 12 allows 0 to 12.
// Projects may be excluded by tag only if tags are given. An empty platform is allowed, but an
// empty genre or system is refused even if the catalogue has it.
bool has_valid_values(const Discovery& discovery, const Known& known) {
    auto in_queue = [&](auto& match) {
        return std::ranges::find(discovery.queue, match.first) != discovery.queue.end();
    };
    return std::ranges::all_of(discovery.matches, in_queue) && check_tag_list(discovery.excluded_tags) &&
           (discovery.tag_excluded_projects.empty() || !discovery.excluded_tags.empty()) &&
           discovery.queue.size() <= 12 && discovery.cursor <= discovery.queue.size() &&
           discovery.visited.size() <= known.games && discovery.batch <= 1'000'000 &&
           discovery.excluded_genres.size() <= 100 &&
           discovery.genres.size() <= 100 && discovery.systems.size() <= 500 &&
           are_listed(discovery.systems, known.systems) && !std::ranges::count(discovery.systems, "") &&
           (discovery.platform.empty() || known.platforms.contains(discovery.platform)) &&
           are_listed(discovery.excluded_genres, known.genres) && are_listed(discovery.genres, known.genres) &&
           !std::ranges::count(discovery.genres, "");
}

// Rebuilds the queue with known entries of the category "Games", one for each title group, and
// moves the cursor along.
void filter_queue(Discovery& discovery) {
    std::unordered_set<std::string_view> met;                 // title groups that are excluded or already in the queue
    // The pointer is used without a check, so unknown ids must have been removed before, as
    // normalize_discovery() does.
    for (auto& id : discovery.tag_excluded_projects) met.insert(title_group(*catalogue::find_game(id)));
    std::vector<std::string> queue;
    std::uint64_t cursor = 0;
    for (std::size_t i = 0; i < discovery.queue.size(); ++i) {
        const auto* game = catalogue::find_game(discovery.queue[i]);
        // The title group is entered last, so an entry that is dropped for another reason does not
        // keep out a later one of its group. Of several in one group the first stays.
        if (!game || game->category != "Games" || !met.insert(title_group(*game)).second) continue;
        queue.push_back(game->id);
        // Counts the kept entries before the old cursor. With A, B, C, D and cursor 3, losing B
        // gives cursor 2, which still points at D.
        cursor += i < discovery.cursor;
    }
    discovery.queue = std::move(queue);
    discovery.cursor = cursor;
}

}

Result<> normalize_discovery(Discovery& discovery) {
    // The namespace is needed, since plain known already means the variable that is being
    // declared.
    const Known& known = *TRY(preferences::known());
    auto is_unknown = [](auto& id) { return !catalogue::find_game(id); };
    std::erase_if(discovery.tag_excluded_projects, is_unknown);
    filter_queue(discovery);
    // Comes after filter_queue(), because validation demands that each match is in the queue.
    // Without library interests all matches go.
    std::erase_if(discovery.matches, [&](auto& match) {
        return !discovery.use_library_interests ||
               std::ranges::find(discovery.queue, match.first) == discovery.queue.end();
    });
    std::erase_if(discovery.visited, is_unknown);
    std::erase_if(discovery.genres, [&](auto& genre) { return !known.genres.contains(genre); });
    std::erase_if(discovery.excluded_genres, [&](auto& genre) { return !known.genres.contains(genre); });
    std::erase_if(discovery.systems, [&](auto& system) { return !known.systems.contains(system); });
    if (!known.platforms.contains(discovery.platform)) discovery.platform.clear();
    return {};
}

Result<> validate_discovery(const Discovery& discovery) {
    const Known& known = *TRY(preferences::known());
    if (!has_valid_values(discovery, known)) return fail("Invalid discovery preferences.");
    // Each list must be free of repeats by itself; the same project may be in both.
    for (auto* projects : {&discovery.queue, &discovery.visited})
        if (!all_different(*projects) || !std::ranges::all_of(*projects, is_valid_project))
            return fail("Discovery contains an unknown or repeated project.");
    for (auto* filters : {&discovery.excluded_genres, &discovery.genres, &discovery.systems})
        if (!all_different(*filters)) return fail("Discovery filters must be unique.");
    return {};
}

// A tag must come trimmed already, and tags that differ only in case count as repeated: "Puzzle"
// and "puzzle" together fail.
bool check_tag_list(std::span<const std::string> tags) {
    std::set<std::string> names;
    return std::ranges::all_of(tags, [&](auto& tag) {
        return tag == trim(tag) && text_within(tag, 1, 64) && has_letter_or_digit(tag) &&
               names.insert(lower_case(tag)).second;
    });
}

const Discovery& discovery_for_account(const StoredPreferences& stored, std::string_view account) {
    // Static, because the function answers a reference.
    static const Discovery untouched;
    if (stored.discovery_accounts.empty()) return stored.document.discovery;
    const auto own = stored.discovery_accounts.find(account);
    return own == stored.discovery_accounts.end() ? untouched : own->second;
}

PreferencesDocument preferences_for_account(const StoredPreferences& stored, std::string_view account) {
    PreferencesDocument document = stored.document;
    document.discovery = discovery_for_account(stored, account);
    return document;
}

Result<> store_account_discovery(State& state, const std::string& account, PreferencesDocument document) {
    if (!is_account_key(account)) return fail("Invalid Discovery account.");
    // Checks the document while the account's record is still in it, before the two are parted
    // below.
    TRY(validate_preferences(document));
    return state.change_stored([&](StoredPreferences& next) {
        // Takes the record out and leaves an empty one in the document. Both it and the document
        // are moved away, so this function can run only once.
        next.discovery_accounts[account] = std::exchange(document.discovery, {});
        next.document = std::move(document);
    });
}

}
