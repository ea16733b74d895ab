/*
 * Ties the members of the catalogue's record types to their keys in the JSON documents. The tables
 * are constinit, so they are ready before any code runs and do not depend on the order in which
 * other static objects are set up. They settle only which key belongs to which member; rules about
 * the values, such as the allowed modes, are kept by the functions that use the records. The
 * comparison of two companion packages stands at the end.
 */
#include "catalogue/records.h"

using namespace catalogue;
using json::required, json::defaulted, json::lenient;

// The strings are the keys of the document: a member can be renamed freely, a key only together
// with the data. Without discoverySystem and discoveryTitle, system_of falls back to `original`
// and title_group to `id`. The setup guide is listed as required although the member can be empty,
// a case that developer_setup_guide tests for.
constinit const json::Record Game::table = {"Game", lenient, {
    required("id", &Game::id),
    required("title", &Game::title),
    required("source", &Game::source),
    defaulted("category", &Game::category),
    defaulted("status", &Game::status),
    defaulted("kind", &Game::kind),
    defaulted("original", &Game::original),
    defaulted("discoveryTitle", &Game::discovery_title),
    defaulted("discoverySystem", &Game::discovery_system),
    defaulted("requirements", &Game::requirements),
    required("setupGuide", &Game::setup_guide),
    defaulted("description", &Game::description),
    defaulted("genre", &Game::genre),
    defaulted("image", &Game::image),
    defaulted("hero", &Game::hero),
    defaulted("developer", &Game::developer)}};

// requiredTag is listed as required because an empty one has a meaning of its own:
// dependency_tag_matches lets it fit every release of two games.
constinit const json::Record Dependency::table = {"Dependency", lenient, {
    required("repository", &Dependency::repository),
    required("releaseId", &Dependency::release_id),
    required("assetId", &Dependency::asset_id),
    required("name", &Dependency::name),
    required("bytes", &Dependency::bytes),
    required("url", &Dependency::url),
    required("sha256", &Dependency::sha256),
    required("requiredTag", &Dependency::required_tag),
    required("module", &Dependency::module)}};

// The two defaulted members change how a pin works. Without `tag` it fits a release of any tag,
// and with `executable` its package is accepted by digest instead of by name.
constinit const json::Record Pin::table = {"Pin", lenient, {
    required("releaseId", &Pin::release_id),
    required("assetId", &Pin::asset_id),
    required("name", &Pin::name),
    required("bytes", &Pin::bytes),
    required("sha256", &Pin::sha256),
    defaulted("executable", &Pin::executable),
    defaulted("tag", &Pin::tag)}};

// Older companions may be left out; recipe_dependency_for_tag then gives the current one for every
// tag. The combinations of format, executable and includes are checked by validate_recipe, not by
// this table.
constinit const json::Record Recipe::table = {"Recipe", lenient, {
    required("installerPayload", &Recipe::installer_payload),
    required("executable", &Recipe::executable),
    required("executablePath", &Recipe::executable_path),
    required("executableDirectoryVersion", &Recipe::executable_directory_version),
    required("cpuRequirement", &Recipe::cpu_requirement),
    required("managedProfile", &Recipe::managed_profile),
    required("format", &Recipe::format),
    required("includes", &Recipe::includes),
    required("excludes", &Recipe::excludes),
    required("channel", &Recipe::channel),
    required("arguments", &Recipe::arguments),
    required("setup", &Recipe::setup),
    required("pins", &Recipe::pins),
    required("dependency", &Recipe::dependency),
    defaulted("historicalDependencies", &Recipe::historical_dependencies)}};

// An entry may do without a recipe value, and installer_recipe then returns null. The mode is a
// plain text here; validate_installer_registry admits "engine", "manual" and "setup".
constinit const json::Record Support::table = {"Support", lenient, {
    required("mode", &Support::mode),
    required("notes", &Support::notes),
    required("recipe", &Support::recipe)}};

constinit const json::Record ReviewedDependency::table = {"ReviewedDependency", lenient, {
    required("assetId", &ReviewedDependency::asset_id),
    required("archiveSha256", &ReviewedDependency::archive_sha256)}};

// The length is called `size` here and in ReleaseAsset but `bytes` in the pins and dependencies;
// find_pin compares the one with the other.
constinit const json::Record ReviewedAsset::table = {"ReviewedAsset", lenient, {
    required("tag", &ReviewedAsset::tag),
    required("assetId", &ReviewedAsset::asset_id),
    required("url", &ReviewedAsset::url),
    required("name", &ReviewedAsset::name),
    required("size", &ReviewedAsset::size),
    required("sha256", &ReviewedAsset::sha256),
    required("dependency", &ReviewedAsset::dependency)}};

constinit const json::Record DistributionReview::table = {"DistributionReview", lenient, {
    required("gameAssets", &DistributionReview::game_assets)}};

// Holds more than Pin does, because release_of makes a whole release out of it: `version` serves
// as the tag and ends the name, and both addresses are taken over. An entry that leaves out
// `testing` gets the member's default, which newest compares with the sort it wants.
constinit const json::Record OfficialPin::table = {"Pin", lenient, {
    required("version", &OfficialPin::version),
    required("releaseId", &OfficialPin::release_id),
    required("assetId", &OfficialPin::asset_id),
    required("name", &OfficialPin::name),
    required("bytes", &OfficialPin::bytes),
    required("sha256", &OfficialPin::sha256),
    required("url", &OfficialPin::url),
    required("releaseUrl", &OfficialPin::release_url),
    defaulted("testing", &OfficialPin::testing)}};

// `managed` tells the outcome of a check: reviewed_official_release sets it to whether the recipe
// approves the file's name. A companion is optional, hence defaulted.
constinit const json::Record ReleaseAsset::table = {"ReleaseAsset", lenient, {
    required("id", &ReleaseAsset::id),
    required("name", &ReleaseAsset::name),
    required("size", &ReleaseAsset::size),
    required("url", &ReleaseAsset::url),
    required("sha256", &ReleaseAsset::sha256),
    required("managed", &ReleaseAsset::managed),
    defaulted("integritySource", &ReleaseAsset::integrity_source),
    defaulted("dependency", &ReleaseAsset::dependency)}};

// For the official distributions gameId is the distribution's name, and checkedAt is the time in
// Unix milliseconds at which the record was made, not a date from the document.
constinit const json::Record ReleaseInfo::table = {"ReleaseInfo", lenient, {
    required("gameId", &ReleaseInfo::game_id),
    required("releaseId", &ReleaseInfo::release_id),
    required("tag", &ReleaseInfo::tag),
    required("name", &ReleaseInfo::name),
    required("body", &ReleaseInfo::body),
    required("url", &ReleaseInfo::url),
    required("publishedAt", &ReleaseInfo::published_at),
    required("checkedAt", &ReleaseInfo::checked_at),
    required("assets", &ReleaseInfo::assets),
    defaulted("prerelease", &ReleaseInfo::prerelease),
    defaulted("newerTag", &ReleaseInfo::newer_tag).unless_empty()}};

// Compares all nine members that Dependency::table lists, six texts exactly and three numbers
// through `agree`. A member added to Dependency has to be added here too, or packages that differ
// only in it would count as the same. The required tag is among the texts, so one file listed for
// two tags makes two packages.
bool catalogue::is_same_package(const Dependency& one, const Dependency& other) {
    auto texts = [](const Dependency& package) {
        // std::tie holds references, so no text is copied; they point into the two parameters,
        // which outlive the comparison.
        return std::tie(package.repository, package.name, package.url, package.sha256, package.required_tag,
                        package.module);
    };
    return texts(one) == texts(other) && agree(one.release_id, other.release_id) &&
           agree(one.asset_id, other.asset_id) && agree(one.bytes, other.bytes);
}
