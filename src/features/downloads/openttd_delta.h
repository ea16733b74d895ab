#pragma once
#include "downloads/fetch.h"

// Two versions of OpenTTD have most bytes of their packages in common. The older package is kept, and the newer one is
// put together from it and from what only the server has.
namespace downloads {

struct DeltaPlan {
    struct Package {
        std::string version;
        std::uint64_t bytes = 0;
        std::string sha256;
        static const json::Record table;
    };
    struct Reused {                                           // a stretch that both packages have
        std::uint64_t target_offset = 0, base_offset = 0, bytes = 0;
        static const json::Record table;
    };
    Package base, target;
    std::vector<Reused> reused;                               // in the target's order
    static const json::Record table;
};
bool is_usable(const DeltaPlan& plan);
const DeltaPlan* openttd_delta_plan();                        // that was reviewed, if any

// Keeps a job's package where `build_from_kept_package` finds it, if it is the one that the plan begins with.
void keep_base_package(const DeltaPlan* plan, const Job& job, const Path& package);

// The part, when it could be built. Nothing: it is to be fetched like any other, and nothing is left of the attempt.
Result<std::optional<VerifiedFile>> build_from_kept_package(const DeltaPlan* plan, JobRun& run,
                                                            const DownloadPart& part);

}
