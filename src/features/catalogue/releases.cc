/*
 * Keeps the newest known release of each game in memory and in one state file, and lets a reviewed
 * release stand in where the newest has no package. The stored releases are read through a future
 * and joined with the bundled ones; after the first record, a complete new map takes their place,
 * so readers keep the map they hold. look_up_release only asks, and its result must go to record
 * to be remembered. record takes the file's lock first and the pointer's mutex briefly inside it.
 */
#include "catalogue/releases.h"
#include "base/clock.h"
#include "base/parallel.h"
#include "catalogue/documents.h"
#include "catalogue/games.h"
#include "catalogue/official.h"
#include "catalogue/recipes.h"
#include "catalogue/release_feed.h"
#include "catalogue/review.h"
#include "store/state_files.h"
#include <algorithm>

namespace catalogue {
namespace {

struct ReleaseCacheDocument {
    std::uint32_t version = 1;
    Releases releases;
    static const json::Record table;
};

constinit const json::Record ReleaseCacheDocument::table = {"ReleaseCacheDocument", json::lenient, {
    json::required("version", &ReleaseCacheDocument::version),
    json::required("releases", &ReleaseCacheDocument::releases)}};

// An unreadable file or another version gives an empty map; the next write then replaces that file
// with a document of version 1.
Releases stored_releases(const files::Path& file) {
    auto document = store::read_state_file<ReleaseCacheDocument>(file, store::releases_file.limit);
    return document && document->version == 1 ? std::move(document->releases) : Releases();
}

// A package is a file marked `managed`. A release with nothing but other files counts as having
// none.
bool has_package(const ReleaseInfo& release) { return std::ranges::any_of(release.assets, &ReleaseAsset::managed); }

// Cave Story's engine was once installed without the game's data.
bool lacks_its_game(const ReleaseInfo& stored, const ReleaseInfo& reviewed) {
    return stored.game_id == "doukutsu-rs" && stored.release_id == reviewed.release_id &&
           std::ranges::any_of(stored.assets, [](auto& asset) { return asset.managed && !asset.dependency; });
}

// Takes from the assets what today's recipes no longer stand for.
void withdraw_old_promises(ReleaseInfo& release) {
    normalize_release_assets(release);
    // Without a recipe nothing tells how to install, so the files lose their mark and dependency
    // but stay in the list.
    const bool has_recipe = installer_recipe(release.game_id);
    for (ReleaseAsset& asset : release.assets) {
        if (!has_recipe) asset.dependency.reset();
        if (!has_recipe || (release.game_id == "doukutsu-rs" && !asset.dependency)) asset.managed = false;
    }
}

// Empties the notes of the releases that were checked longest ago until the document is well within its file's limit.
void shorten_notes(ReleaseCacheDocument& document, std::string_view newest) {
    // Going below the limit by an eighth leaves room, so that the next records need not shorten
    // notes again.
    constexpr std::size_t enough = store::releases_file.limit / 8 * 7;
    std::size_t size = json::indented(document).size();
    std::vector<ReleaseInfo*> by_age;
    for (auto& [game, release] : document.releases) if (game != newest) by_age.push_back(&release);
    std::ranges::stable_sort(by_age, {}, &ReleaseInfo::checked_at);
    for (ReleaseInfo* release : by_age) {
        if (size <= enough) return;
        // Subtracts what the notes take up in JSON, escapes included, without writing the whole
        // document again. The two quotes remain: `a"b` is written with six characters and frees
        // four.
        size -= json::compact(release->body).size() - 2;
        release->body.clear();
    }
}

Result<> write(const files::Path& file, ReleaseCacheDocument& document, std::string_view newest) {
    const std::uint64_t limit = store::releases_file.limit;
    auto written = store::write_state_file(file, document, limit);
    // Only a document that is too large is worth a second attempt; other failures are returned as
    // they are. The shortened notes stay in `document`, which record then publishes, so memory and
    // file agree.
    if (written || json::indented(document).size() <= limit) return written;
    shorten_notes(document, newest);
    return store::write_state_file(file, document, limit);
}

// What the player is offered while the host's newest release holds no package: an older one that does.
ReleaseInfo in_place_of(const ReleaseInfo& newest, ReleaseInfo offered) {
    offered.checked_at = newest.checked_at;
    // The dates are compared as text, which works while both are written alike with the year
    // first. If the offered release is the same or not older, a `newer_tag` from an earlier look
    // is cleared.
    const bool is_older = offered.release_id != newest.release_id && offered.published_at < newest.published_at;
    offered.newer_tag = is_older ? std::optional(newest.tag) : std::nullopt;
    return offered;
}

// Whether nothing is new but the date of the look.
bool is_same_release(ReleaseInfo known, const ReleaseInfo& found) {
    // `known` is a copy, so its date can be levelled before the two are compared in written form.
    known.checked_at = found.checked_at;
    return json::compact(known) == json::compact(found);
}

// Whether a stored release has no package (any more), though this build knows a release that has.
bool is_outdone(const ReleaseInfo& stored) {
    const Recipe* recipe = installer_recipe(stored.game_id);
    return recipe && reviewed_tag(*recipe) && !has_package(stored);
}

std::shared_ptr<const Releases> read_releases(const files::Path& file) {
    Releases releases = stored_releases(file),
             reviewed = read_document<Releases>("reviewed-releases.json", "Invalid reviewed release snapshot");
    // Has to come before the withdrawal below, which clears the very marks that lacks_its_game
    // looks for.
    std::erase_if(releases, [&](const auto& stored) {
        auto known = reviewed.find(stored.first);
        return known != reviewed.end() && lacks_its_game(stored.second, known->second);
    });
    for (Releases* known : {&releases, &reviewed})
        for (auto& [game, release] : *known) withdraw_old_promises(release);
    // Comes after the withdrawal, which may have taken a release's last package, and before the
    // merge, which does not replace entries that are still there.
    std::erase_if(releases, [](const auto& stored) { return is_outdone(stored.second); });
    releases.merge(reviewed);                                 // what was stored stays
    // Official releases replace even stored ones. Where none can be made, the earlier entry stays.
    for (const auto& [name, pins] : official_distributions())
        if (auto release = reviewed_official_release(name)) releases.insert_or_assign(name, std::move(*release));
    return std::make_shared<const Releases>(std::move(releases));
}

}

void read_documents() {
    (void)in_parallel(2, [](std::size_t which) -> Result<> {
        if (which == 0) catalogue_list();
        else installer_registry();
        return {};
    });
}

// Nothing holds the file's lock during this reading. Still, no write can overtake it, because
// record asks for the known releases, and so waits for `stored`, before it writes.
ReleaseCache::ReleaseCache(files::Path path)
    : file(Rank::feature, "Library busy.", File{path}), stored(std::async(read_releases, path).share()) {}

std::shared_ptr<const Releases> ReleaseCache::releases() const {
    {
        std::lock_guard lock(moment);
        if (newer) return newer;
    }
    // Waits outside the mutex, so a slow read does not block those who only need the pointer.
    return stored.get();
}

KnownRelease ReleaseCache::find(std::string_view game) const {
    const auto known = releases();
    const auto found = known->find(game);
    // Shares ownership of the whole map while pointing at one entry. The entry stays valid after a
    // newer map is published, and the old map lives as long as somebody holds it.
    return found == known->end() ? nullptr : KnownRelease(known, &found->second);
}

Result<KnownRelease> ReleaseCache::record(ReleaseInfo release) {
    normalize_release_assets(release);
    const std::string game = release.game_id;
    {
        // Held from reading the known releases until the new map is published; otherwise two
        // recorders could start from the same map and one would lose the other's release.
        const auto on_disk = TRY(file.lock());
        const KnownRelease known = find(game);
        if (known && has_package(*known) && !has_package(release)) release = in_place_of(release, *known);
        // Remembers the date in the file at the first unwritten look; try_emplace leaves it alone
        // at later ones, so the day is counted from the last write and not from the last look.
        const auto written = on_disk->older_dates.try_emplace(game, known ? known->checked_at : 0).first->second;
        constexpr std::uint64_t day = 86'400'000;             // ms; a date of a clock that ran ahead goes at once
        // The same release five minutes later stays in memory, and after 24 hours it is written.
        // If `checked_at` lies before `written`, the unsigned difference wraps to a huge number
        // and the write is due.
        const bool is_due = !known || !is_same_release(*known, release) || release.checked_at - written >= day;
        ReleaseCacheDocument document{.releases = *releases()};
        document.releases.insert_or_assign(game, std::move(release));
        if (is_due) {
            // A failed write returns before memory changes, so readers keep the previous releases.
            // A successful one holds the latest dates of all games, which makes the remembered
            // ones obsolete.
            TRY(write(on_disk->path, document, game));
            on_disk->older_dates.clear();
        }
        auto recorded = std::make_shared<const Releases>(std::move(document.releases));
        std::lock_guard lock(moment);
        // The previous map ends up in `recorded`, which was declared before the lock and is
        // destroyed after it, so freeing a large map does not keep readers waiting.
        newer.swap(recorded);
    }
    return find(game);
}

Result<ReleaseInfo> look_up_release(const ReleaseCache& cache, net::Client& client, std::string_view game,
                                    Deadline end) {
    auto newest = fetch_latest_release(client, game, end);
    if (newest) normalize_release_assets(*newest);
    else if (!is_missing_release(newest.error())) return newest;
    const KnownRelease known = cache.find(game);
    const Recipe* recipe = installer_recipe(game);
    const std::string* tag = recipe ? reviewed_tag(*recipe) : nullptr;
    // A second question is pointless if the newest release has a package or is the reviewed one
    // itself, if the cache has a package that record will keep, or if no tag is known. `newest`
    // may be the missing-release error here.
    if ((newest && (has_package(*newest) || (tag && *tag == newest->tag))) || (known && has_package(*known)) || !tag)
        return newest;

    auto reviewed = fetch_tagged_release(client, game, *tag, end);
    if (reviewed) normalize_release_assets(*reviewed);
    // If the reviewed release fails or has no package either, the first answer is returned, not
    // this failure.
    if (!reviewed || !has_package(*reviewed)) return newest;
    return newest ? in_place_of(*newest, std::move(*reviewed)) : std::move(*reviewed);
}

bool is_fresh(const ReleaseInfo& release) {
    // A release checked at 1'000'000 ms counts as fresh until 1'300'000 ms.
    constexpr std::chrono::milliseconds life{300'000};
    return wait_left(release.checked_at + life.count(), life) > 0;
}

}
