/*
 * Merges the stored file, the reviewed snapshot and the official distributions into one map of
 * releases by game, held behind a shared future that lookups wait for. Recording a release copies
 * that map, writes the copy to disk and only then puts it in place of the old one, so a failed
 * write leaves memory as it was. Assets pass the review both when they are loaded and when they
 * are recorded.
 */
#include "catalogue/releases.h"
#include "base/clock.h"
#include "base/parallel.h"
#include "catalogue/documents.h"
#include "catalogue/games.h"
#include "catalogue/official.h"
#include "catalogue/recipes.h"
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

// A document of another version than 1 counts as empty too, so its releases are not read in the
// wrong form.
Releases stored_releases(const files::Path& file) {
    auto document = store::read_state_file<ReleaseCacheDocument>(file, store::releases_file.limit);
    return document && document->version == 1 ? std::move(document->releases) : Releases();
}

bool is_installable(const ReleaseAsset& asset) { return asset.managed; }

// Cave Story's engine was once installed without the game's data.
bool lacks_its_game(const ReleaseInfo& stored, const ReleaseInfo& reviewed) {
    // The release must be the same one as in the snapshot, since the snapshot's entry takes its
    // place once this one is erased.
    return stored.game_id == "doukutsu-rs" && stored.release_id == reviewed.release_id &&
           std::ranges::any_of(stored.assets, [](auto& asset) { return asset.managed && !asset.dependency; });
}

// Takes from the assets what today's recipes no longer stand for.
void withdraw_old_promises(ReleaseInfo& release) {
    // Comes before the dependencies are reset: the review compares them, and an asset reviewed
    // with a dependency would no longer match without it.
    normalize_release_assets(release);
    const bool has_recipe = installer_recipe(release.game_id);
    for (ReleaseAsset& asset : release.assets) {
        if (!has_recipe) asset.dependency.reset();
        if (!has_recipe || (release.game_id == "doukutsu-rs" && !asset.dependency)) asset.managed = false;
    }
}

// Empties the notes of the releases that were checked longest ago until the document fits into its file.
void shorten_notes(ReleaseCacheDocument& document, std::string_view newest) {
    std::size_t size = json::indented(document).size();
    std::vector<ReleaseInfo*> by_age;
    // The game just recorded keeps its notes, even when the others cannot make enough room.
    for (auto& [game, release] : document.releases) if (game != newest) by_age.push_back(&release);
    std::ranges::stable_sort(by_age, {}, &ReleaseInfo::checked_at);
    for (ReleaseInfo* release : by_age) {
        if (size <= store::releases_file.limit) return;
        // Subtracts the escaped text without its two quotes, which an empty text still needs.
        // Notes of ten plain letters take 12 bytes, so 10 are saved.
        size -= json::compact(release->body).size() - 2;
        release->body.clear();
    }
}

Result<> write(const files::Path& file, const ReleaseCacheDocument& document, std::string_view newest) {
    const std::uint64_t limit = store::releases_file.limit;
    auto written = store::write_state_file(file, document, limit);
    // A failure of a document that is within the limit has another cause than its size, and
    // shorter notes would not help.
    if (written || json::indented(document).size() <= limit) return written;
    // Only this copy loses its notes. The map in memory keeps them until the next start.
    ReleaseCacheDocument shorter = document;
    shorten_notes(shorter, newest);
    return store::write_state_file(file, shorter, limit);
}

ReleaseCache::Known read_releases(const files::Path& file) {
    Releases releases = stored_releases(file),
             reviewed = read_document<Releases>("reviewed-releases.json", "Invalid reviewed release snapshot");
    std::erase_if(releases, [&](const auto& stored) {
        auto known = reviewed.find(stored.first);
        return known != reviewed.end() && lacks_its_game(stored.second, known->second);
    });
    releases.merge(reviewed);                                 // what was stored stays
    // Unlike the merge above, these replace what was stored or reviewed.
    for (const auto& [name, pins] : official_distributions())
        if (auto release = reviewed_official_release(name)) releases.insert_or_assign(name, std::move(*release));
    for (auto& [game, release] : releases) withdraw_old_promises(release);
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

const ReleaseInfo* ReleaseCache::find(std::string_view game) const {
    // Waits until loading has ended. The pointer leads into the current map, so it may dangle once
    // record_release replaces that map, unless the caller shares ownership of it.
    auto found = releases()->find(game);
    return found == releases()->end() ? nullptr : &found->second;
}

ReleaseCache load_release_cache(files::Path file) {
    // The call takes its own copy of the path, so the path can be moved on the next line.
    auto known = std::async(read_releases, file);
    return {std::move(file), known.share()};
}

// Times are in milliseconds: a release checked at 1'000'000 is fresh at 1'299'999 and stale at
// 1'300'000.
bool is_fresh(const ReleaseInfo& release) { return now_unix_ms() < release.checked_at + 300'000; }

Result<> record_release(ReleaseCache& cache, ReleaseInfo release) {
    normalize_release_assets(release);
    const ReleaseInfo* known = cache.find(release.game_id);
    // Answers success though nothing is stored, so the known release keeps its old checked_at as
    // well.
    if (known && std::ranges::any_of(known->assets, is_installable) &&
        std::ranges::none_of(release.assets, is_installable))
        return {};

    // Copied now, because the id leaves with the release when that is moved into the map.
    const std::string game = release.game_id;
    ReleaseCacheDocument document{.releases = *cache.releases()};
    document.releases.insert_or_assign(game, std::move(release));
    TRY(write(cache.file, document, game));
    // A promise that is already fulfilled gives the new map the same future type as the one from
    // loading, and readers need not tell them apart.
    std::promise<ReleaseCache::Known> changed;
    changed.set_value(std::make_shared<const Releases>(std::move(document.releases)));
    cache.known = changed.get_future().share();
    return {};
}

}
