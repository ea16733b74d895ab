/*
 * Loads, checks, extends and saves the notification history. `seen` holds the ids of what was told
 * and `items` the notices to show; a candidate can enter the second only if it is new to the
 * first. Changes are made to a copy, which then replaces the stored document. Once `failure` is
 * set, saving is refused and merging does nothing.
 */
#include "notifications/history.h"
#include "base/clock.h"
#include "base/text.h"
#include "store/state_files.h"
#include <algorithm>
#include <tuple>
#include <unordered_set>

namespace notifications {
namespace {

constexpr std::size_t most_notices = 200, most_seen = 4000;

bool is_valid(const Notice& notice) {
    return is_sha256_in_any_case(notice.id) && is_one_of(notice.category, categories) &&
           is_game_id(notice.game_id) && check_text(notice.title, longest_title) &&
           check_text(notice.message, longest_message);
}

bool is_valid(const History& history) {
    std::vector<std::string> ids;
    for (const Notice& notice : history.items) ids.push_back(notice.id);
    const auto& enabled = history.enabled;
    // The right size and the presence of every category together mean that the map has no other
    // key.
    return history.version == 1 && history.items.size() <= most_notices && history.seen.size() <= most_seen &&
           enabled.size() == std::size(categories) &&
           std::ranges::all_of(categories, [&](auto name) { return enabled.contains(name); }) &&
           all_different(history.seen) &&
           std::ranges::all_of(history.seen, is_sha256_in_any_case) && all_different(ids) &&
           std::ranges::all_of(history.items, [](const Notice& notice) { return is_valid(notice); });
}

Result<> check(const History& history) {
    if (is_valid(history)) return {};
    return fail("Notification history is invalid. Keep a copy before repairing it.");
}

Result<History> read(const files::Path& file) {
    if (files::is_link(file)) return fail("The local data file exceeds its size limit.");
    History history = TRY(store::load_state_file<History>(file, store::notifications_file.limit));
    TRY(check(history));
    return history;
}

// What still happens is never forgotten, or it would be told a second time.
void forget_oldest(std::vector<std::string>& seen, const std::vector<Candidate>& candidates) {
    if (seen.size() <= most_seen) return;
    std::unordered_set<std::string_view> current;
    for (const Candidate& candidate : candidates) current.insert(candidate.notice.id);
    std::size_t too_many = seen.size() - most_seen;
    // With 4003 ids three have to go, the oldest that no candidate has any more. The count is
    // lowered last, so that an id which is kept does not use it up.
    std::erase_if(seen, [&](const std::string& id) { return too_many > 0 && !current.contains(id) && too_many--; });
}

}

Owned<State> load_notification_history(const files::Path& data_folder) {
    const auto& [name, limit] = store::notifications_file;
    const files::Path file = data_folder / name;
    auto history = read(file);
    if (history) return Owned<State>::make(store::Document<History>(file, limit, check, std::move(*history)));
    return Owned<State>::make(
        store::Document<History>(file, limit, check, History{.initialized = true}),
        "Notification history could not be opened. The original file was kept. " + history.error().text);
}

Result<> save_notification_history(State& state, History next) {
    if (state.failure) return fail(*state.failure);
    return state.stored.replace(std::move(next));
}

Result<> merge_notification_candidates(State& state, const std::vector<Candidate>& candidates) {
    // No error, because `refresh_notification_history` would put its own message in the place of
    // the first reason.
    if (state.failure) return {};
    History next = *state.stored;
    const bool is_first = !next.initialized;
    // The views point into the stored history and not into `next.seen`, which grows in the loop
    // and may move its strings.
    std::unordered_set<std::string_view> seen(state.stored->seen.begin(), state.stored->seen.end());
    for (const auto& [notice, concerns_player] : candidates) {
        // The insertion also catches an id that occurs twice among the candidates.
        if (!seen.insert(notice.id).second) continue;
        // Marked even when the candidate does not concern the player, so that adding the game
        // later does not bring up its old releases.
        next.seen.push_back(notice.id);
        if (!is_first && concerns_player) next.items.push_back(notice);
    }
    // Nothing new, so nothing is written. The first run goes on even without candidates, to store
    // `initialized`.
    if (!is_first && next.seen.size() == state.stored->seen.size()) return {};

    next.initialized = true;
    // A time in the future counts as now, or its notice would stay on top: at 100, the times 500
    // and 90 sort as 100 and 90. Equal times go by id. The clock is read once, so that all
    // comparisons agree.
    std::ranges::sort(next.items, [now = now_unix_ms()](const Notice& a, const Notice& b) {
        return std::tie(std::min(b.created_at, now), a.id) < std::tie(std::min(a.created_at, now), b.id);
    });
    // Only after sorting, so that the oldest notices go. Their ids stay behind in `seen`.
    if (next.items.size() > most_notices) next.items.resize(most_notices);
    forget_oldest(next.seen, candidates);
    return save_notification_history(state, std::move(next));
}

}
