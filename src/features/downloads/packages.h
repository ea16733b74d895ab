#pragma once
#include "archive/package.h"
#include "downloads/records.h"

// From the packages of a job to the files of a game.
namespace downloads {

using files::OwnedFile, files::Path;

struct StagedInstall {
    Path executable;                                          // inside the staging folder
    std::vector<OwnedFile> files;                             // all that was written
    Path version_note = {};                                   // the launcher wrote this one: which release it is
};

// Unpacks the job's package, and its companion where it has one, into the new folder, as the game's recipe tells. After
// a failure the folder may stay.
Result<StagedInstall> stage_install(const Job& job, const std::vector<Path>& packages, const Path& staging,
                                    const archive::Progress& progress = {});

// Unpacks a package that must have exactly one file of the executable's name. `executable` is a name or,
// with "/", a path.
Result<StagedInstall> extract_managed_package(const Path& package, const Path& staging, std::string_view executable,
                                              std::string_view format, std::string_view game,
                                              const archive::Progress& progress = {});

}
