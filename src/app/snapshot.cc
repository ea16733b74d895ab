#include "account/session.h"
#include "achievements/progress.h"
#include "catalogue/releases.h"
#include "core/core.h"
#include "downloads/waits.h"
#include "launch/original_data.h"
#include "launch/tracking.h"
#include "library/document.h"
#include "library/entry_view.h"
#include "manage/web_gaming_view.h"
#include "notifications/history.h"
#include "notifications/refresh.h"
#include "preferences/discovery.h"
#include "preferences/document.h"
#include "storage/state.h"
#include <algorithm>
#include <fmt/ranges.h>

using namespace commands;
using json::defaulted, json::required;
using upscaler::Upscaler;

// The library can be shown without one.
template <> struct commands::Supply<Upscaler*> {
    Upscaler* upscaler = nullptr;
    bool find(Invocation& call) { return upscaler = call.states.find<Upscaler>(), true; }
    Result<> hold() { return {}; }
    Upscaler* give() { return upscaler; }
};

namespace {

using Jobs = std::vector<downloads::Job>;

// How often each large part has changed. A page that names what it has gets null for a part that is still the same, and
// of the preferences only those games that changed since.
struct Revisions {
    std::string discovery_owner;                              // none: the page has nothing yet
    std::uint64_t notifications = 0, entries = 0, preferences = 0, downloads = 0;
    static const json::Record table;
};

constinit const json::Record Revisions::table = {"LibraryRevisions", json::lenient, {
    defaulted("discoveryOwner", &Revisions::discovery_owner),
    defaulted("notifications", &Revisions::notifications),
    defaulted("entries", &Revisions::entries),
    defaulted("preferences", &Revisions::preferences),
    defaulted("downloads", &Revisions::downloads)}};

// Everything that the main window shows of the player's library. Its pages ask for it again and again, so what is large
// is shared with the features, not copied. What no feature fills yet is empty.
struct Snapshot {
    std::string discovery_owner;                              // the account whose discovery record `preferences` holds
    std::shared_ptr<const notifications::History> notifications;                 // none, as below: the page has it
    std::optional<std::string> notification_warning;
    achievements::ProgressSnapshot automatic_progress;
    std::optional<std::vector<library::EntryView>> entries;
    std::shared_ptr<const preferences::PreferencesDocument> preferences;
    std::vector<launch::RunningGame> running;
    std::shared_ptr<const Jobs> downloads;
    std::shared_ptr<const catalogue::Releases> releases;      // none: not wanted
    std::optional<std::string> warning;
    files::Path storage;                                      // the main library's folder
    std::vector<launch::PreparationStatus> preparations;
    manage::WebGamingView web_gaming;
    std::optional<Revisions> revisions;                       // for a page that names those that it has; as below
    std::optional<downloads::Wait> downloads_wait;            // for what nothing comes now
    static const json::Record table;
};

constinit const json::Record Snapshot::table = {"LauncherSnapshot", json::strict, {
    required("discoveryOwner", &Snapshot::discovery_owner),
    required("notifications", &Snapshot::notifications),
    required("notificationWarning", &Snapshot::notification_warning),
    required("automaticProgress", &Snapshot::automatic_progress),
    required("entries", &Snapshot::entries),
    required("preferences", &Snapshot::preferences),
    required("running", &Snapshot::running),
    required("downloads", &Snapshot::downloads),
    required("releases", &Snapshot::releases),
    required("warning", &Snapshot::warning),
    required("storage", &Snapshot::storage),
    required("preparations", &Snapshot::preparations),
    required("webGaming", &Snapshot::web_gaming),
    required("revisions", &Snapshot::revisions).unless_empty(),
    required("downloadsWait", &Snapshot::downloads_wait).unless_empty()}};

// Which folder a job takes over is between the player's choice and the download worker.
std::shared_ptr<const Jobs> without_folders(std::shared_ptr<const Jobs> jobs) {
    if (!jobs || std::ranges::none_of(*jobs, [](auto& job) { return job.adoption_source.has_value(); })) return jobs;
    Jobs shown = *jobs;
    for (auto& job : shown) job.adoption_source.reset();
    return std::make_shared<const Jobs>(std::move(shown));
}

std::shared_ptr<const preferences::PreferencesDocument> preferences_of(
    std::shared_ptr<const preferences::StoredPreferences> stored, const std::string& owner) {
    if (stored->discovery_accounts.empty()) return {stored, &stored->document};
    return std::make_shared<const preferences::PreferencesDocument>(preferences_for_account(*stored, owner));
}

// What went wrong in the background and still is so. Several features may have failed for one reason.
std::optional<std::string> warning_of(const Core& core) {
    auto all = launch::failures(core);
    for (auto* failure : {&core.notifications->failure, &core.progress->failure})
        if (*failure) all.insert(**failure);
    return all.empty() ? std::nullopt : std::optional(fmt::format("{}", fmt::join(all, " ")));
}

Result<Snapshot> snapshot(Store& store, Upscaler* upscaler, std::optional<bool> include_releases,
                          std::optional<Revisions> known) {
    notifications::refresh_notification_history(store);
    auto core = TRY(store.lock());
    Snapshot now{.discovery_owner = TRY(account::discovery_account_key(*core))};
    const Revisions latest{now.discovery_owner, core->notifications->stored.revision(),
                           core->library->stored.revision(), core->preferences->stored.revision(),
                           core->downloads->stored.revision()};
    const bool has_all = known && known->discovery_owner == now.discovery_owner;
    const auto lacks = [&](auto part) { return !has_all || (*known).*part != latest.*part; };
    if (known) now.revisions = latest, now.downloads_wait = downloads::why_nothing_comes(*core);

    const auto library = lacks(&Revisions::entries) ? core->library->stored.share() : nullptr;
    const auto preferences = has_all ? nullptr : core->preferences->stored.share();
    if (has_all && lacks(&Revisions::preferences))
        now.preferences = std::make_shared<const preferences::PreferencesDocument>(
            changes_since(*core->preferences, known->preferences, now.discovery_owner));
    if (lacks(&Revisions::notifications)) now.notifications = core->notifications->stored.share();
    if (lacks(&Revisions::downloads)) now.downloads = {core->downloads->stored.share(), &core->downloads->jobs()};
    if (include_releases.value_or(true)) now.releases = core->releases->releases();
    now.notification_warning = core->notifications->failure;
    now.automatic_progress = achievements::progress_snapshot(*core->progress);
    now.running = launch::running_games(*core);
    now.preparations = launch::preparations(*core);
    now.warning = warning_of(*core);
    now.web_gaming = manage::build_web_gaming_snapshot(*core, upscaler);
    now.storage = core->storage->locations.main_root;
    core.release();

    now.downloads = without_folders(std::move(now.downloads));
    if (library) now.entries = library_entry_views(*library);
    if (preferences) now.preferences = preferences_of(preferences, now.discovery_owner);
    return now;
}

constexpr Command rows[] = {
    command<snapshot>("snapshot", Run::at_once, "includeReleases", "revisions").in_chat(),
};

}

extern const std::span<const Command> snapshot_commands;
constinit const std::span<const Command> snapshot_commands = rows;
