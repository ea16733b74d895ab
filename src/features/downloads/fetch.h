#pragma once
#include "downloads/job_run.h"
#include "downloads/package_stream.h"

namespace downloads {

// A file that arrived whole and unchanged. Its last bytes may still be on their way to the disk.
struct VerifiedFile {
    Path path;
    std::optional<PackageStream> stream;
};

// Brings a file into the download cache, from where an earlier attempt broke off.
Result<VerifiedFile> fetch_part(JobRun& run, DownloadPart part);

// Whether the answer brings the rest of a file of that size, whose first bytes are here.
bool continues(const net::Head& head, std::uint64_t present, std::uint64_t size);

// How its server is asked, and which redirects are followed.
net::Profile download_profile(const Job& job, const DownloadPart& part, std::string_view site);

}
