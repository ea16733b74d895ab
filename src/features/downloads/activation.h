#pragma once
#include "downloads/fetch.h"
#include "downloads/packages.h"
#include "library/records.h"

namespace downloads {

// Makes an installed version of the game out of the files that were fetched: it is built in a private folder, gets the
// player's own files, and then takes its place by one rename. The version before it stays untouched, and counts until
// the library has the new one.
Result<> activate_download(JobRun& run, std::vector<VerifiedFile> packages);

// The record of what the job's packages brought into the folder `staging`, once that is `root`.
library::InstalledVersion installed_version(const Job& job, const Path& root, const Path& staging,
                                            const StagedInstall& staged);

}
