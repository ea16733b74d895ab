/*
 * Carries out one action on the discovery queue, within a document that the caller stores. The
 * games before the cursor have been passed, the one at it is current, and a cursor equal to the
 * length means that the queue is complete. `start` needs a complete or empty queue and fills it
 * anew; the other steps move the cursor or change what is remembered of games. In each action the
 * checks come before the first change.
 */
#include "discovery/queue.h"
#include "base/clock.h"
#include "catalogue/games.h"
#include "preferences/discovery.h"
#include "preferences/games.h"
#include "preferences/wishlist.h"
#include <algorithm>
#include <fmt/format.h>

namespace discovery {
namespace {

using preferences::Discovery, preferences::PreferencesDocument;

constexpr std::size_t queue_length = 12;
constexpr std::uint32_t most_queues = 1'000'000;

// Another one for every queue and every day.
std::string seed_of(std::uint32_t batch) {
    // Years count from 1900 and months from 0, so a `tm_mon` of 2 is written as 03. The same batch
    // on the same day gives the same seed.
    const std::tm day = local_time();
    return fmt::format("{:04}-{:02}-{:02}:{}", day.tm_year + 1900, day.tm_mon + 1, day.tm_mday, batch);
}

Result<> start(PreferencesDocument& document, const GameIds& library) {
    Discovery& record = document.discovery;
    if (record.cursor < record.queue.size()) return fail("Finish your current queue before starting another.");
    if (record.batch >= most_queues) return fail("Discovery queue limit reached.");
    // Uses the number that the new queue will have, but counts it only after success, so a failed
    // start uses up none.
    auto found = TRY(suggest_games(document, library, seed_of(record.batch + 1)));
    if (found.empty())
        return fail("No unseen projects match your preferences. Adjust them or reset viewed history.");

    // Keeps the first twelve as suggested; fewer are fine.
    if (found.size() > queue_length) found.resize(queue_length);
    record.queue.clear();
    record.matches.clear();
    for (auto& [game, match] : found) {
        // Has to come before the move below, which empties `game`. A suggestion without a genre or
        // system gets no match.
        if (match.genre || match.system) record.matches[game] = match;
        record.queue.push_back(std::move(game));
    }
    record.cursor = 0;
    ++record.batch;
    record.started_at = now_unix_ms();
    return {};
}

Result<> go_back(Discovery& record) {
    if (record.cursor == 0) return fail("You are at the beginning of this queue.");
    // Only the cursor moves: choices and visits stay. At the end of twelve games it goes from 12
    // to 11, which reopens the last.
    --record.cursor;
    return {};
}

// Leaves the current game, which the page must name unless it only goes on.
Result<> go_on(PreferencesDocument& document, Action action, const std::optional<std::string>& game) {
    Discovery& record = document.discovery;
    if (record.cursor >= record.queue.size()) return fail("This discovery queue is complete.");
    const std::string& current = record.queue[record.cursor];
    // A name must fit whatever the action is. If the page still shows A while the cursor is at B,
    // "ignore" for A fails instead of hitting B.
    if (game ? *game != current : action != Action::next)
        return fail("The discovery queue has moved. Open the current game to continue.");

    if (action == Action::ignore) document.games[current].ignored = true;
    if (action == Action::follow) document.games[current].followed = true;
    if (action == Action::wishlist) preferences::wish_for(document, current);
    // After going back a game is passed a second time, but it is listed once.
    if (std::ranges::find(record.visited, current) == record.visited.end()) record.visited.push_back(current);
    ++record.cursor;
    return {};
}

// A game that was not wanted may be suggested again, and so may the other editions of its title.
Result<> restore(PreferencesDocument& document, const std::optional<std::string>& id) {
    if (!id) return fail("Choose an ignored project.");
    const auto& title = title_group(*TRY(catalogue::catalogue_game(*id)));
    // Asks about the named edition only; its siblings need not have been ignored.
    if (!game_preferences(document, *id).ignored) return fail("This project is no longer ignored.");
    for (const auto& game : *TRY(catalogue::catalogue_list())) {
        if (title_group(game) != title) continue;
        // Searches instead of using `[]`, which would add an empty entry for each edition without
        // choices.
        if (auto choices = document.games.find(game.id); choices != document.games.end())
            choices->second.ignored = false;
        // Being visited would keep a game from being suggested just as well, so this goes for
        // every edition, ignored or not.
        std::erase(document.discovery.visited, game.id);
    }
    return {};
}

// The batch number stays, so the next queue gets a new seed even on the same day. Ignored and
// followed games stay as they are too.
void clear_history(Discovery& record) {
    record.visited.clear();
    record.queue.clear();
    record.matches.clear();
    record.cursor = 0;
}

}

Result<> apply_action(PreferencesDocument& document, const GameIds& library, Action action,
                      const std::optional<std::string>& game) {
    switch (action) {
        case Action::start: return start(document, library);
        case Action::back: return go_back(document.discovery);
        case Action::next:
        case Action::ignore:
        case Action::follow:
        case Action::wishlist: return go_on(document, action, game);
        case Action::restore: return restore(document, game);
        case Action::clear_history: break;
    }
    // Whatever leaves the switch clears the history, so a new action needs a case that returns.
    return clear_history(document.discovery), Result<>();
}

}
