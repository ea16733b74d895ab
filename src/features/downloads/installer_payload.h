#pragma once
#include "downloads/packages.h"

namespace downloads {

// What the package 7zip calls its program: `7zz` on Debian 12, `7z` since.
const char* seven_zip();

// Takes a game's files out of a Windows setup program, which is never run itself: `innoextract` and 7-Zip read it. The
// folder must be new; after a failure it may stay.
Result<StagedInstall> extract_installer_payload(catalogue::InstallerPayload kind, const Path& installer,
                                                const Path& staging, std::string_view executable,
                                                std::string_view version, const archive::Progress& progress = {});

}
