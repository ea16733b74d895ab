#pragma once
#include "downloads/packages.h"

namespace downloads {

// Takes a game's files out of a Windows setup program, which is never run itself: `innoextract` and `7zz` read it. The
// folder must be new; after a failure it may stay.
Result<StagedInstall> extract_installer_payload(catalogue::InstallerPayload kind, const Path& installer,
                                                const Path& staging, std::string_view executable,
                                                std::string_view version, const archive::Progress& progress = {});

}
