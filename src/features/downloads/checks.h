#pragma once
#include "downloads/records.h"
#include "library/records.h"

// Only packages that somebody has reviewed are installed. These checks hold a job, or the record of an installed
// version, against what the launcher knows today.
namespace downloads {

Result<> validate_managed_job(const Job& job);
// Whether the file of a release may be offered at all.
Result<> check_distribution(std::string_view game, std::string_view tag, const catalogue::ReleaseAsset& asset);
// The package that a version was installed from, if it may be installed again on this computer.
Result<catalogue::ReleaseAsset> check_recorded_package(std::string_view game, const library::InstalledVersion& version);

// The install from which an installed version can be repeated elsewhere; it is never queued. Only exact builds that
// somebody has reviewed have one.
Result<Job> portable_reference_job(const std::string& game, const library::InstalledVersion& version);

// The companion package of these two games' files, which older records lack.
std::optional<catalogue::Dependency> missing_dependency(std::string_view game, std::string_view tag);
// The file of a release as it was recorded with the version.
catalogue::ReleaseAsset recorded_asset(const library::InstalledVersion& version);

}
