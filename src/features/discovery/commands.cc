/*
 * Lets the pages work through the discovery queue and save what it should suggest. Both commands
 * go through `change`, which hands them a copy of the player's document and stores it only when
 * every step has succeeded. The excluded tags and the projects that carry them are accepted only
 * as a pair, and both commands check them in `exclude_tags`. The steps of the queue itself are
 * left to `apply_action`.
 */
#include "account/session.h"
#include "catalogue/games.h"
#include "core/core.h"
#include "discovery/queue.h"
#include "json/named.h"
#include "library/document.h"
#include "preferences/discovery.h"
#include "preferences/document.h"
#include <algorithm>

namespace discovery {
namespace {

using std::optional, std::string;
using preferences::Discovery, preferences::PreferencesDocument;
using Names = std::vector<string>;

// Changes what discovery remembers for the player, all of it or nothing.
template <class F> Result<> change(Core& core, const optional<string>& expected_owner, F&& edit) {
    const string owner = TRY(account::discovery_account_key(core, expected_owner));
    auto document = preferences_for_account(*core.preferences->stored, owner);
    // The edit may fail halfway, as the copy is then dropped. If new tag exclusions were already
    // entered and `start` then finds the old queue unfinished, neither is stored.
    TRY(edit(document));
    return store_account_discovery(*core.preferences, owner, std::move(document));
}

// Which projects carry a tag is known to the pages only, so both always come together.
Result<> exclude_tags(Discovery& record, Names tags, GameIds projects) {
    // The list itself is not used: it is asked for so that a catalogue that can't be had is
    // reported as such, not as a wrong choice of projects.
    TRY(catalogue::catalogue_list());
    // Tags without projects are fine, since perhaps none carries them; projects without tags are
    // refused, as nothing would explain their exclusion.
    if (!preferences::check_tag_list(tags) || (tags.empty() && !projects.empty()) ||
        !std::ranges::all_of(projects, catalogue::find_game))
        return fail("Choose valid discovery tag exclusions.");
    record.excluded_tags = std::move(tags);
    record.tag_excluded_projects = std::move(projects);
    return normalize_discovery(record);
}

GameIds library_of(const Core& core) {
    GameIds games;
    for (auto& [id, entry] : core.library->stored->entries) games.insert(id);
    return games;
}

// A new queue can bring along which projects carry the excluded tags by now.
Result<> discovery_action(Core& core, json::Named<Action> action, optional<string> game,
                          optional<string> expected_owner, optional<Names> refreshed_tags,
                          optional<GameIds> tag_excluded_projects) {
    return change(core, expected_owner, [&](PreferencesDocument& document) -> Result<> {
        // Fresh projects count only with `start`, and only for the very tags that are stored. If
        // "a" and "b" are stored and the page sends just "a", it worked from old preferences and
        // gets the failure below, as does one that sends half of the pair.
        const bool refreshes = refreshed_tags && tag_excluded_projects && action == Action::start &&
                               refreshed_tags == document.discovery.excluded_tags;
        if (!refreshes && (refreshed_tags || tag_excluded_projects))
            return fail("Discovery tag preferences changed. Reopen the queue.");
        // Comes before the action, so that the new queue is already chosen by the fresh
        // exclusions.
        if (refreshes) TRY(exclude_tags(document.discovery, *refreshed_tags, *tag_excluded_projects));
        // A name that is no action arrives here empty, so it must be caught before `*action` is
        // read.
        if (!action) return fail("Unknown discovery action.");
        return apply_action(document, library_of(core), *action, game);
    });
}

Result<> save_discovery_preferences(Core& core, optional<string> expected_owner, bool include_development,
                                    optional<bool> use_library_interests, bool managed_only, string platform,
                                    Names excluded_genres, optional<Names> excluded_tags,
                                    optional<GameIds> tag_excluded_projects, optional<Names> systems,
                                    optional<Names> genres) {
    return change(core, expected_owner, [&](PreferencesDocument& document) -> Result<> {
        Discovery& record = document.discovery;
        // What the page leaves out stays as it was; the same goes for the tags, systems and genres
        // below.
        record.use_library_interests = use_library_interests.value_or(record.use_library_interests);
        // True only when false was sent: an optional without a value does not equal false.
        if (use_library_interests == false) record.matches.clear();
        record.include_development = include_development;
        record.managed_only = managed_only;
        record.platform = std::move(platform);
        record.excluded_genres = std::move(excluded_genres);
        // One without the other is refused. The fields set above don't matter then, as they are
        // only in the copy.
        if (excluded_tags.has_value() != tag_excluded_projects.has_value())
            return fail("Check the tag selections before saving.");
        // An empty pair clears the exclusions, a missing one keeps them.
        if (excluded_tags) TRY(exclude_tags(record, *excluded_tags, *tag_excluded_projects));
        if (systems) record.systems = std::move(*systems);
        if (genres) record.genres = std::move(*genres);
        return {};
    });
}

using commands::command, commands::Command, commands::Run;

// The names belong to the parameters after `Core&`, in their order. Swapping two of the same type,
// such as "systems" and "genres", would compile and mix up their values.
constexpr Command rows[] = {
    command<discovery_action>("discovery_action", Run::at_once, "action", "gameId", "expectedOwner", "refreshedTags",
                              "tagExcludedProjects").in_chat(),
    command<save_discovery_preferences>("save_discovery_preferences", Run::at_once, "expectedOwner",
                                        "includeDevelopment", "useLibraryInterests", "managedOnly", "platform",
                                        "excludedGenres", "excludedTags", "tagExcludedProjects", "systems", "genres")
        .in_chat(),
};

}
}

// A constant at this level is private to its source file unless it has been declared `extern`
// first.
extern const std::span<const commands::Command> discovery_commands;
constinit const std::span<const commands::Command> discovery_commands = discovery::rows;
