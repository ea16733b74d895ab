/*
 * Answers the commands that look up releases, open a project's pages and set a game's update
 * policy. The two checks of many games work alike: they make sure of being online, copy the games'
 * ids out of the store, and then ask for one release after another without holding the store. What
 * is found goes into the release cache. The check of installed games then locks the store for each
 * game, to compare it with the library and let its policy queue the update. The table at the end
 * ties these functions to their command names and arguments.
 */
#include "catalogue/browser_editions.h"
#include "catalogue/games.h"
#include "catalogue/project_links.h"
#include "catalogue/releases.h"
#include "downloads/update_policy.h"
#include "downloads/updates.h"
#include "library/document.h"
#include "preferences/document.h"
#include "preferences/online.h"
#include <fmt/format.h>

using namespace commands;
using catalogue::ReleaseInfo;

namespace {

using Wanted = std::optional<bool>;

// Which of a game's pages the player wants: the first that is asked for.
Result<std::string> page_of(const std::string& game, Wanted edition, Wanted game_data, Wanted edition_guide,
                            Wanted setup_guide) {
    // A missing flag and a false one are alike here, as `== true` holds for neither. The order
    // decides when several are set: with both `edition` and `edition_guide` true, the guide is
    // opened.
    if (setup_guide == true) return catalogue::developer_setup_guide(game);
    if (game_data == true) {
        auto page = TRY(catalogue::browser_edition(game)).game_data_page;
        if (!page) return fail("No reviewed game data page for this edition.");
        return *page;
    }
    if (edition_guide == true) return catalogue::browser_setup_guide(game);
    if (edition == true) return catalogue::browser_edition_url(game);
    return catalogue::public_documentation_url(TRY(catalogue::catalogue_game(game))->source);
}

Result<> open_project(shell::Shell& shell, std::string game, Wanted edition, Wanted game_data, Wanted edition_guide,
                      Wanted setup_guide) {
    // The caller gives only an id and flags; the address itself comes from the catalogue. If there
    // is none for the game, nothing is opened.
    const auto page = TRY(page_of(game, edition, game_data, edition_guide, setup_guide));
    if (!shell.open(page)) return fail("Could not open the developer’s site.");
    return {};
}

// The pointer is used after the read has ended, so the cache object must stay where it is while
// commands run.
Result<catalogue::ReleaseCache*> releases_in(Store& store) {
    return store.read([](const Core& core) { return &*core.releases; });
}

Result<ReleaseInfo> check_release(Store& store, net::Client& client, std::string game) {
    TRY(ensure_online(store, "Enable online features in Settings to contact GitHub."));
    auto* releases = TRY(releases_in(store));
    // Copies the release, so that the answer does not hang on the cache's own record.
    return *TRY(releases->record(TRY(catalogue::look_up_release(*releases, client, game))));
}

// What came of checking many games.
struct ReleaseCheckSummary {
    std::uint64_t checked = 0;
    std::uint64_t available = 0;                              // games of the library that have an update
    std::vector<std::string> errors;
    static const json::Record table;
};

constinit const json::Record ReleaseCheckSummary::table = {"ReleaseCheckSummary", json::lenient, {
    json::required("checked", &ReleaseCheckSummary::checked),
    json::required("available", &ReleaseCheckSummary::available),
    json::required("errors", &ReleaseCheckSummary::errors)}};

// Copies the ids, so that the slow look-ups neither hold the store nor walk a map that may change
// meanwhile.
Result<std::vector<std::string>> followed_games(Store& store) {
    return store.read([](const Core& core) {
        std::vector<std::string> followed;
        for (const auto& [game, preferences] : core.preferences->document().games)
            if (preferences.followed) followed.push_back(game);
        return followed;
    });
}

// A look-up that fails costs only its own game: of three games with one failure, `checked` is 2
// and `errors` has one line. A failure of the store or of recording ends the whole check.
// `available` stays 0, as nothing is compared with the library.
Result<ReleaseCheckSummary> check_followed_releases(Store& store, net::Client& client) {
    TRY(ensure_online(store, "Enable online features to check followed projects."));
    ReleaseCheckSummary summary;
    auto* releases = TRY(releases_in(store));
    for (const std::string& game : TRY(followed_games(store))) {
        // Asked anew before each game, because the player may go offline during a look-up. What
        // was checked until then is still answered.
        if (TRY(is_offline(store))) {
            summary.errors.push_back("Stopped: offline mode was enabled.");
            break;
        }
        auto release = catalogue::look_up_release(*releases, client, game);
        if (!release) {
            summary.errors.push_back(fmt::format("{}: {}", game, release.error().text));
            continue;
        }
        TRY(releases->record(std::move(*release)));
        ++summary.checked;
    }
    return summary;
}

Result<std::vector<std::string>> installed_games(Store& store) {
    return store.read([](const Core& core) {
        std::vector<std::string> installed;
        for (const auto& [game, entry] : core.library->stored->entries)
            if (library::installation(*entry)) installed.push_back(game);
        return installed;
    });
}

// Unlike the check of followed games, this one can change the download queue, through each game's
// update policy.
Result<ReleaseCheckSummary> check_all_updates(Store& store, net::Client& client) {
    TRY(ensure_online(store, "Enable online features to check GitHub releases."));
    ReleaseCheckSummary summary;
    auto* releases = TRY(releases_in(store));
    for (const std::string& game : TRY(installed_games(store))) {
        // Going offline ends the loop without an error; the summary then covers the games before
        // it.
        if (TRY(is_offline(store))) break;
        auto release = catalogue::look_up_release(*releases, client, game);
        if (!release) {
            summary.errors.push_back(
                fmt::format("{}: {}", TRY(catalogue::catalogue_game(game))->title, release.error().text));
            continue;
        }
        const auto known = TRY(releases->record(std::move(*release)));
        // Locked only once the network has answered, and until the end of this turn. The entry is
        // looked up now because the game may have left the library since the ids were copied; it
        // then does not count as available.
        auto core = TRY(store.lock());
        const auto* entry = core->library->find(game);
        if (entry && downloads::update_available(*entry, *known)) ++summary.available;
        // A policy that fails adds an error, but the game still counts as checked, so one game can
        // show up in both numbers.
        if (auto queued = downloads::apply_update_policy(*core, game, downloads::Origin::automatic); !queued)
            summary.errors.push_back(fmt::format("{}: {}", game, queued.error().text));
        ++summary.checked;
    }
    return summary;
}

Result<> set_game_update_policy(Core& core, std::string game, library::UpdatePolicy value) {
    const auto* entry = core.library->find(game);
    if (!entry || !library::installation(*entry))
        return fail("Install a managed package before setting its update policy.");
    // Choosing the same policy again writes nothing and leaves paused jobs and the queue alone.
    if (entry->updates == value) return {};
    // The change is made to a copy, so the entry in the library is not touched if it cannot be put
    // back.
    library::Entry changed = *entry;
    changed.updates = value;
    TRY(library::put_library_entry(*core.library, std::move(changed)));
    // Comes after the entry is stored, so that paused jobs are judged by the new policy.
    downloads::reconcile_policy_pauses(core);
    // Nothing is fetched here: the new policy acts at once only on a release that is cached and
    // still fresh. Its result is dropped because the policy itself is already saved by then.
    const auto release = core.releases->find(game);
    if (release && catalogue::is_fresh(*release))
        (void)downloads::apply_update_policy(core, game, downloads::Origin::automatic);
    return {};
}

// The names after the run mode stand for the function's parameters in their order, after the
// store, client, shell or core. Take care with `open_project`: its four flags have the same type,
// so two swapped names would still compile and open the wrong page.
constexpr Command rows[] = {
    command<check_all_updates>("check_all_updates", Run::task).in_chat()
        .when_interrupted("Library update check stopped unexpectedly."),
    command<check_followed_releases>("check_followed_releases", Run::task).in_chat()
        .when_interrupted("Followed release check stopped unexpectedly."),
    command<check_release>("check_release", Run::task, "gameId").in_chat()
        .when_interrupted("Release check stopped unexpectedly."),
    command<open_project>("open_project", Run::task, "gameId", "browserEdition", "browserGameData", "browserGuide",
                          "setupGuide").in_chat(),
    command<set_game_update_policy>("set_game_update_policy", Run::at_once, "gameId", "value")
        .only("main", "Open the main library to change update policy."),
};
}

// A const object at namespace scope is local to its file by default; this declaration makes the
// table visible to others.
extern const std::span<const Command> release_commands;
constinit const std::span<const Command> release_commands = rows;
