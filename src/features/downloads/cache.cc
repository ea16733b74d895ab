/*
 * Maps a job to the partial files it may own in the "downloads" folder, and deletes them. The
 * paths come from the job's parts, so writing and clearing agree as long as both go through the
 * same functions.
 */
#include "downloads/cache.h"
#include <fmt/format.h>

namespace downloads {

std::vector<DownloadPart> job_download_parts(const Job& job) {
    const auto& [asset, dependency] = std::tie(job.asset, job.asset.dependency);
    std::vector<DownloadPart> parts = {{asset.url, asset.sha256.value_or(""), asset.id, asset.size}};
    if (dependency) parts.push_back({dependency->url, dependency->sha256, dependency->asset_id, dependency->bytes});
    return parts;
}

Path download_cache_path(const Path& data_folder, std::string_view name) {
    return data_folder / "downloads" / fmt::format("{}.part", name);
}

Path part_path(const Path& data_folder, const Job& job, const DownloadPart& part) {
    // Job "a1" with part 7 gives "downloads/a1-7.part"; the part's id keeps a package and its
    // companion apart.
    return download_cache_path(data_folder, fmt::format("{}-{}", job.id, part.id));
}

std::vector<Path> job_cache_paths(const Path& data_folder, const Job& job) {
    std::vector<Path> paths;
    for (const DownloadPart& part : job_download_parts(job)) paths.push_back(part_path(data_folder, job, part));
    paths.push_back(download_cache_path(data_folder, job.id));          // as they were once named
    return paths;
}

Result<> remove_job_cache_files(const Path& data_folder, const Job& job) {
    if (files::is_link(data_folder / "downloads")) return fail("Linked download cache.");
    for (const Path& path : job_cache_paths(data_folder, job)) {
        const files::Kind kind = files::kind_of(path);
        // Skipping what is gone lets a call that failed halfway be repeated: files already removed
        // are no obstacle the second time.
        if (kind == files::Kind::missing) continue;
        if (kind != files::Kind::file) return fail("Unexpected download cache entry.");
        if (auto failure = files::remove(path)) return fail(files::describe(failure));
    }
    return {};
}

}
