/*
 * Turns finished downloads, checked releases and unlocked achievements into candidates for
 * notices. `events_of` takes a snapshot from the core, and `build_notification_feed` works from it
 * without the core. Every kind of event has a function that composes a key and the texts, which
 * `Feed::add` makes into a notice. Nothing here asks what was told before: the merge into the
 * history finds that out by the id.
 */
#include "notifications/feed.h"
#include "achievements/progress.h"
#include "base/clock.h"
#include "base/digest.h"
#include "base/text.h"
#include "catalogue/games.h"
#include "core/core.h"
#include "downloads/queue.h"
#include <algorithm>
#include <fmt/format.h>

namespace notifications {
namespace {

class Feed {
public:
    void add(std::string_view event, std::string_view category, const std::string& game, std::string_view title,
             std::string_view message, std::uint64_t created_at, bool concerns_player = true) {
        // Dropped without an error, since a single notice with a bad game id would make the whole
        // history invalid.
        if (!is_game_id(game)) return;
        // The id is the digest of the key alone. Whatever goes into the key decides when an event
        // counts as new; title, message and time may change without a second notice.
        candidates.push_back({{.id = sha256_hex(event),
                               .category = std::string(category),
                               .game_id = game,
                               .title = printable(title, longest_title),
                               .message = printable(message, longest_message),
                               .created_at = no_later_than_now(created_at)},
                              concerns_player});
    }
    std::vector<Candidate> candidates;
};

// A job that fails and later completes has two keys, such as `download:7:failed` and
// `download:7:complete`, and is told both times. An ending carries no time, so the present one is
// used; it differs at each build but is not part of the key.
void add_ending(Feed& feed, const Ending& ending) {
    const auto& [job, game, title, tag, error] = ending;
    feed.add(fmt::format("download:{}:{}", job, error ? "failed" : "complete"), "downloads", game,
             fmt::format("{} {}", title, error ? "download needs attention" : "installed"),
             error ? *error
                   : tag + " was installed and verified. Original game data may still need preparation.",
             now_unix_ms());
}

void add_release(Feed& feed, const std::string& game, const catalogue::ReleaseInfo& release, bool concerns_player) {
    // The first managed asset goes into the key with its id and digest, so a file replaced under
    // the same release id is news again. Without such an asset, release 5 of a game ends in
    // `:5:0:`.
    const auto asset = std::ranges::find_if(release.assets, &catalogue::ReleaseAsset::managed);
    const bool has_asset = asset != release.assets.end();
    const auto* known = catalogue::find_game(game);
    feed.add(fmt::format("release:{}:{}:{}:{}", game, release.release_id, has_asset ? asset->id : 0,
                         has_asset ? asset->sha256.value_or("") : ""),
             "updates", game, "Release checked: " + (known ? known->title : game),
             fmt::format("{} · {}. Open the project to read the developer's release notes.", release.tag, release.name),
             release.checked_at, concerns_player);
}

void add_unlock(Feed& feed, const catalogue::AchievementRegistry& registry, const std::string& game,
                const std::string& id, std::uint64_t detected_at) {
    const catalogue::Series* series = registry.find(game);
    const auto* achievement = series ? series->find(id) : nullptr;
    // Without a candidate the id is not marked as seen either, so the unlock can still be told
    // once the registry knows it.
    if (!achievement) return;
    feed.add(fmt::format("achievement:{}:{}", game, id), "achievements", game,
             "Achievement unlocked: " + achievement->title.value_or("Game progress"),
             fmt::format("{} · {}", series->title.value_or(game),
                         achievement->description.value_or("Saved game progress detected.")),
             detected_at);
}

}

Events events_of(const Core& core) {
    Events events{.releases = core.releases->releases(), .journal = core.progress->journal.share()};
    for (const downloads::Job& job : core.downloads->jobs()) {
        const bool has_failed = job.status == downloads::Status::failed;
        // Only these two states make an ending. The error is passed on for a failed job alone,
        // because `add_ending` takes its presence as the sign of failure.
        if (!has_failed && job.status != downloads::Status::complete) continue;
        events.endings.push_back({job.id, job.game_id, job.title, job.release.tag,
                                  has_failed ? std::optional(job.error) : std::nullopt});
    }
    return events;
}

std::vector<Candidate> build_notification_feed(const Events& events, const library::Document& library,
                                               const preferences::PreferencesDocument& preferences,
                                               const catalogue::AchievementRegistry& registry) {
    // Asked for releases only. Downloads and achievements always concern the player, by the
    // default in `Feed::add`.
    const auto concerns_player = [&](const std::string& game) {
        const auto choices = preferences.games.find(game);
        return library.entries.contains(game) ||
               (choices != preferences.games.end() &&
                (choices->second.favorite || choices->second.wishlist || choices->second.followed));
    };
    Feed feed;
    for (const Ending& ending : events.endings) add_ending(feed, ending);
    for (const auto& [game, release] : *events.releases) add_release(feed, game, release, concerns_player(game));
    for (const auto& [game, unlocked] : events.journal->unlocked)
        for (const auto& [id, unlock] : unlocked) add_unlock(feed, registry, game, id, unlock.detected_at);
    // A member is not moved implicitly on return; without the move the list would be copied.
    return std::move(feed.candidates);
}

}
