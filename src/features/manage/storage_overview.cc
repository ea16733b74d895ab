/*
 * Works out the storage figures that pages show: each library's disk space and recorded use, and
 * the size of the download cache. `library_views` adds up the recorded bytes once and then builds
 * one view per location, while `storage_overview` puts the default location and the cache figures
 * on top. Everything is read from `Core` and the disk, and nothing is changed.
 */
#include "manage/storage_overview.h"
#include "core/core.h"
#include "downloads/cache.h"
#include "downloads/queue.h"
#include "files/guards.h"
#include "library/document.h"
#include "storage/state.h"
#include <limits>

namespace manage {

using namespace storage;

using json::required;

constinit const json::Record LibraryView::table = {"StorageLocation", json::strict, {
    required("id", &LibraryView::id),
    required("path", &LibraryView::path),
    required("available", &LibraryView::available),
    required("freeBytes", &LibraryView::free_bytes),
    required("totalBytes", &LibraryView::total_bytes),
    required("recordedBytes", &LibraryView::recorded_bytes)}};

constinit const json::Record Overview::table = {"StorageOverview", json::strict, {
    required("defaultLocation", &Overview::default_location),
    required("locations", &Overview::locations),
    required("downloadCacheBytes", &Overview::download_cache_bytes),
    required("clearableCacheBytes", &Overview::clearable_cache_bytes),
    required("finishedDownloads", &Overview::finished_downloads)}};

namespace {

using Usage = std::map<std::string, std::uint64_t, std::less<>>;

// Sums the bytes noted at installation, not what the folders hold now. All recorded versions of a
// game count, each for the location its own path belongs to.
Usage recorded_usage(const Core& core) {
    Usage usage;
    for (auto& [game, entry] : core.library->stored->entries)
        for (auto* version : library::recorded_versions(*entry)) {
            const auto location = location_of_installation(core.storage->locations, game, *version);
            // A version that belongs to no known location is left out of the sums, and does not
            // fail the overview.
            if (!location) continue;
            std::uint64_t& sum = usage[*location];
            // Stops at the largest value instead of wrapping round to a small one: 10 below the
            // maximum plus 20 gives the maximum.
            if (__builtin_add_overflow(sum, version->bytes, &sum)) sum = std::numeric_limits<std::uint64_t>::max();
        }
    return usage;
}

LibraryView view(const Locations& locations, const Usage& usage, const std::string& id, const Path& root) {
    const auto used = usage.find(id);
    LibraryView view{.id = id,
                     .path = files::strip_verbatim_prefix(root),
                     .available = resolve_location(locations, id).has_value(),
                     .recorded_bytes = used == usage.end() ? 0 : used->second};
    // Without its disk the free and total bytes stay unset, which differs from zero. The recorded
    // bytes are still told.
    if (!view.available) return view;
    const bool is_new = files::kind_of(root) == files::Kind::missing;        // only the main library can be
    // A folder that does not exist yet has no disk figures of its own, so its parent is asked.
    const auto [free, total] = files::disk_space(is_new ? root.parent_path() : root);
    view.free_bytes = free;
    view.total_bytes = total;
    return view;
}

void add_download_cache(const Core& core, Overview& overview) {
    const Path folder = core.data_folder / "downloads";
    // If the folder does not pass, the cache figures all stay zero and the rest of the overview is
    // still given.
    if (!files::check_library_folder(folder)) return;
    // A file that is missing or cannot be opened counts as zero bytes.
    const auto size = [](const Path& path) -> std::uint64_t {
        const auto file = files::open(path);
        return file ? file->size().value_or(0) : 0;
    };
    // The package belongs to no job, so it starts off both sums.
    overview.download_cache_bytes = overview.clearable_cache_bytes = size(folder / downloads::openttd_base_package);
    for (const downloads::Job& job : core.downloads->jobs()) {
        std::uint64_t bytes = 0;
        for (auto& path : downloads::job_cache_paths(core.data_folder, job)) bytes += size(path);
        overview.download_cache_bytes += bytes;
        // Cancelled jobs count as finished too. With a package of 50 bytes, a complete job of 200
        // and a running one of 300, the cache is 550, the clearable part 250 and the finished
        // downloads 1.
        if (job.status != downloads::Status::cancelled && job.status != downloads::Status::complete) continue;
        overview.clearable_cache_bytes += bytes;
        ++overview.finished_downloads;
    }
}

}

Result<std::vector<LibraryView>> library_views(const Core& core) {
    const Locations& locations = core.storage->locations;
    // Fails if the list of locations could not be loaded, so the main library is not shown as if
    // it were the only one.
    if (!locations.stored) return std::unexpected(locations.stored.error());
    const Usage usage = recorded_usage(core);
    std::vector views = {view(locations, usage, std::string(main_library), locations.main_root)};
    for (auto& [id, root] : (*locations.stored)->folders) views.push_back(view(locations, usage, id, root));
    return views;
}

Result<Overview> storage_overview(const Core& core) {
    Overview overview{.locations = TRY(library_views(core))};
    // `stored` can be read without a check here, because `library_views` has already failed if it
    // holds an error.
    overview.default_location = (*core.storage->locations.stored)->default_location;
    add_download_cache(core, overview);
    return overview;
}

}
