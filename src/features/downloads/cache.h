#pragma once
#include "downloads/records.h"
#include "files/files.h"

// Where packages lie while they arrive: the folder "downloads" beside the state files.
namespace downloads {

using files::Path;

// One file that a job fetches.
struct DownloadPart {
    std::string url, sha256;
    std::uint64_t id = 0, size = 0;                           // 0: only its server knows
};
// The package, then its companion where it has one.
std::vector<DownloadPart> job_download_parts(const Job& job);

Path download_cache_path(const Path& data_folder, std::string_view name);
Path part_path(const Path& data_folder, const Job& job, const DownloadPart& part);
// Every file that the job may have there.
std::vector<Path> job_cache_paths(const Path& data_folder, const Job& job);
// Of a finished job. Fails when something else lies in their place or they cannot go.
Result<> remove_job_cache_files(const Path& data_folder, const Job& job);

// The package that stays, because later versions of OpenTTD can be built from it.
inline constexpr std::string_view openttd_base_package = "openttd-publisher-base-15.2.zip";

}
