/*
 * Gathers what is known of one game into the record that the overlay shows. The tables pair JSON
 * keys with members. `game_overview` starts from the game's id and looks it up in the unlock
 * journal, the tracker's statuses, the achievement registry and the releases; a source that has
 * nothing on the game leaves its part of the record empty. It changes nothing in the core that it
 * reads.
 */
#include "overlay/overview.h"
#include "achievements/progress.h"
#include "base/text.h"
#include "catalogue/achievements.h"
#include "catalogue/games.h"
#include "catalogue/releases.h"
#include "launch/tracking.h"
#include "library/document.h"
#include <bit>

namespace overlay {

using json::required, json::strict;

constinit const json::Record Overview::PlanGame::table = {"PlanGame", strict, {
    required("id", &PlanGame::id), required("title", &PlanGame::title)}};
constinit const json::Record SaveProgress::table = {"SaveProgress", strict, {
    required("current", &SaveProgress::current), required("target", &SaveProgress::target)}};
constinit const json::Record Achievement::table = {"Achievement", strict, {
    required("id", &Achievement::id), required("title", &Achievement::title),
    required("description", &Achievement::description), required("spoiler", &Achievement::spoiler),
    required("unlocked", &Achievement::unlocked), required("saveProgress", &Achievement::save_progress)}};
constinit const json::Record Overview::Release::table = {"Release", strict, {
    required("name", &Release::name), required("tag", &Release::tag), required("body", &Release::body),
    required("publishedAt", &Release::published_at)}};
constinit const json::Record Overview::table = {"Overview", strict, {
    required("achievements", &Overview::achievements), required("gameId", &Overview::game_id),
    required("planGame", &Overview::plan_game), required("pluginPanels", &Overview::plugin_panels),
    required("progressMessage", &Overview::progress_message), required("release", &Overview::release),
    required("title", &Overview::title), required("unlocked", &Overview::unlocked)}};

namespace {

constexpr std::size_t longest_notes = 6000;                   // characters

// How much progress completes a rule. `at_least` goes first; without it the set bits of `all_bits`
// are counted, so 0b1011 gives 3. A rule with neither gives 0, which `game_overview` takes as
// having no progress to show.
std::uint64_t target_of(const catalogue::Rule& rule) {
    return rule.at_least ? *rule.at_least : std::uint64_t(std::popcount(rule.all_bits.value_or(0)));
}

std::optional<Overview::PlanGame> game_for_friends(const Core& core, const std::string& game) {
    const auto* entry = core.library->find(game);
    const auto* known = catalogue::find_game(game);
    const auto* tracked = launch::running_game(core, game);
    // An entry that is missing from the library passes the first test; one marked custom does not.
    // Besides that the game must be in the catalogue under "Games" and run now from a launch that
    // counts time.
    if ((entry && entry->custom) || !known || known->category != "Games" || !tracked || !tracked->launch.counts_time())
        return std::nullopt;
    return Overview::PlanGame{known->id, known->title};
}

}

Overview game_overview(const Core& core, const GameTarget& game) {
    Overview shown{.game_id = game.game_id, .plan_game = game_for_friends(core, game.game_id), .title = game.title};
    const auto& journal = core.progress->journal->unlocked;
    const auto unlocked = journal.find(game.game_id);
    const auto status = core.progress->statuses->find(game.game_id);
    const bool was_checked = status != core.progress->statuses->end();
    // Counts what the journal holds, even an id that the registry does not list, so it can differ
    // from the number of unlocked rows below.
    if (unlocked != journal.end()) shown.unlocked = unlocked->second.size();
    if (was_checked && !status->second.message.empty()) shown.progress_message = status->second.message;

    if (const auto* series = catalogue::achievement_registry().find(game.game_id))
        for (auto& [id, title, description, rule, spoiler] : series->achievements) {
            auto& row = shown.achievements.emplace_back(id, title, description, spoiler);
            row.unlocked = unlocked != journal.end() && unlocked->second.contains(id);
            const auto target = target_of(rule);
            // Without a status the iterator is the end one, so this has to come before
            // `status->second` is read.
            if (!was_checked || !target) continue;
            // The saved value is capped at the target: 12 of 10 becomes 10 of 10. A goal without a
            // saved value keeps `save_progress` empty, which differs from 0 of 10.
            if (const auto value = status->second.goal_progress.find(id); value != status->second.goal_progress.end())
                row.save_progress = {std::min(value->second, target), target};
        }
    if (const auto release = core.releases->find(game.game_id))
        shown.release = {release->name, release->tag, std::string(first_characters(release->body, longest_notes)),
                         release->published_at};
    return shown;
}

}
