/*
 * Ties the fields of the preview records to their JSON keys, one table for each record, so a key
 * changes with its string here and not with the field's name. The tables are constinit, so code
 * that runs during start-up may use them whatever the order of the source files. Records nest
 * through their fields: an Installation holds a Recipe, which holds OriginalData, and a History
 * holds Releases. Enum fields have their spellings in the json::names lists of the header.
 */
#include "marketplace/previews/records.h"

namespace previews {

using json::lenient, json::required, json::strict;

constinit const json::Record Target::table = {"Target", strict, {
    required("accountKey", &Target::account_key),
    required("listingId", &Target::listing_id),
    required("publicationId", &Target::publication_id),
    required("architecture", &Target::architecture),
    required("archiveBytes", &Target::archive_bytes),
    required("version", &Target::version),
    required("originalDataRequired", &Target::original_data_required)}};

constinit const json::Record OriginalData::table = {"OriginalData", lenient, {
    required("required", &OriginalData::is_required),
    required("instructions", &OriginalData::instructions),
    required("sourceUrl", &OriginalData::source_url)}};

// Recipes are compared as wholes by the defaulted ==, so a field added to the struct counts there
// at once, but has no JSON key until it gets a line here.
constinit const json::Record Recipe::table = {"Recipe", lenient, {
    required("accountKey", &Recipe::account_key),
    required("listingId", &Recipe::listing_id),
    required("publicationId", &Recipe::publication_id),
    required("buildId", &Recipe::build_id),
    required("architecture", &Recipe::architecture),
    required("version", &Recipe::version),
    required("archiveBytes", &Recipe::archive_bytes),
    required("archiveSha256", &Recipe::archive_sha256),
    required("launchPath", &Recipe::launch_path),
    required("launchSha256", &Recipe::launch_sha256),
    required("fileCount", &Recipe::file_count),
    required("expandedBytes", &Recipe::expanded_bytes),
    required("originalData", &Recipe::original_data)}};

constinit const json::Record Installation::table = {"Installation", lenient, {
    required("recipe", &Installation::recipe),
    required("files", &Installation::files)}};

// The spellings of phase stand in the order of the enumerators: preparing_repair has the value 3
// and the fourth entry, "preparing-repair". A new phase needs the same place in both lists.
constinit const json::Record Progress::table = {"PreviewProgress", strict, {
    required("publicationId", &Progress::publication_id),
    required("phase", &Progress::phase),
    required("done", &Progress::done),
    required("total", &Progress::total)}};

// backup_folder is the one optional field: a repair that moved nothing aside has no folder to
// name.
constinit const json::Record InstallResult::table = {"PreviewInstallResult", strict, {
    required("publicationId", &InstallResult::publication_id),
    required("version", &InstallResult::version),
    required("state", &InstallResult::state),
    required("installedBytes", &InstallResult::installed_bytes),
    required("backupFolder", &InstallResult::backup_folder).unless_empty()}};

constinit const json::Record Release::table = {"Release", lenient, {
    required("publicationId", &Release::publication_id),
    required("buildId", &Release::build_id),
    required("version", &Release::version),
    required("archiveSha256", &Release::archive_sha256),
    required("launchPath", &Release::launch_path)}};

constinit const json::Record History::table = {"History", lenient, {
    required("accountKey", &History::account_key),
    required("listingId", &History::listing_id),
    required("publicationId", &History::publication_id),
    required("architecture", &History::architecture),
    required("sources", &History::sources)}};

constinit const json::Record SaveSource::table = {"SaveSource", strict, {
    required("publicationId", &SaveSource::publication_id),
    required("version", &SaveSource::version)}};

constinit const json::Record Save::table = {"SavePlanEntry", strict, {
    required("path", &Save::path),
    required("destination", &Save::destination),
    required("bytes", &Save::bytes),
    required("sha256", &Save::sha256),
    required("state", &Save::state)}};

// Holds no destination: Staging works that out again from the path, so a page cannot choose where
// a save goes.
constinit const json::Record Selection::table = {"Selection", strict, {
    required("path", &Selection::path),
    required("sha256", &Selection::sha256),
    required("bytes", &Selection::bytes)}};

// The two add up to the number of saves selected, since a commit that fails midway returns an
// error instead.
constinit const json::Record CopyResult::table = {"SaveCopyResult", strict, {
    required("copied", &CopyResult::copied),
    required("kept", &CopyResult::kept)}};

}
