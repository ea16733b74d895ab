/*
 * Ties the library's records to their JSON keys and finds the versions that an entry holds. A
 * `Target` has two forms in JSON: an object of its own for the other side of a setup pair, and
 * keys among those of the entry for what Play starts. The functions on versions look for the
 * installation through `installation`, so they give the same answer whichever side is in front.
 * They return pointers into the record that they were given, which hold only as long as its
 * versions stay in place.
 */
#include "library/records.h"
#include <fmt/format.h>

namespace library {

using json::defaulted, json::lenient, json::required;

constinit const json::Record UpdatePolicy::table = {"Settings", lenient, {
    defaulted("mode", &UpdatePolicy::mode),
    defaulted("hold", &UpdatePolicy::hold),
    defaulted("duringPlay", &UpdatePolicy::during_play)}};

constinit const json::Record InstalledVersion::table = {"InstalledVersion", lenient, {
    required("root", &InstalledVersion::root),
    required("executable", &InstalledVersion::executable),
    required("version", &InstalledVersion::version),
    required("releaseId", &InstalledVersion::release_id),
    required("assetId", &InstalledVersion::asset_id),
    required("assetName", &InstalledVersion::asset_name),
    required("assetUrl", &InstalledVersion::asset_url),
    required("releaseUrl", &InstalledVersion::release_url),
    required("digest", &InstalledVersion::digest),
    defaulted("integritySource", &InstalledVersion::integrity_source),
    defaulted("dependency", &InstalledVersion::dependency),
    defaulted("dataPrepared", &InstalledVersion::data_prepared),
    defaulted("archiveBytes", &InstalledVersion::archive_bytes),
    required("bytes", &InstalledVersion::bytes),
    required("files", &InstalledVersion::files),
    defaulted("restoredAt", &InstalledVersion::restored_at).unless_empty(),
    defaulted("restored", &InstalledVersion::restored).unless_empty()}};

constinit const json::Record ManagedInstallation::table = {"ManagedInstallation", lenient, {
    required("current", &ManagedInstallation::current),
    required("previous", &ManagedInstallation::previous)}};

constinit const json::Record TestingInstallation::table = {"TestingInstallation", lenient, {
    required("version", &TestingInstallation::version),
    required("selected", &TestingInstallation::selected)}};

// The form of `Entry::other`. The same members are listed again in the table of `Entry`, so a new
// one has to be added to both, or it is lost for one side of the pair.
constinit const json::Record Target::table = {"SetupTarget", lenient, {
    required("executable", &Target::executable),
    required("sha256", &Target::sha256),
    required("arguments", &Target::arguments),
    required("workingDirectory", &Target::working_directory),
    required("versionLabel", &Target::version_label),
    required("managed", &Target::managed),
    defaulted("mergedArguments", &Target::merged_arguments).unless_empty(),
    defaulted("mergedFolders", &Target::merged_folders).unless_empty()}};

// What Play starts has its keys among those of the entry.
JSON_CONSTANT json::Field target(json::Field field) {
    // A member of `Target` counts its offset from the start of the target. Adding where `now`
    // begins makes it count from the entry: with `now` at 80 and a member at 32, the field lies at
    // 112.
    field.offset += required("", &Entry::now).offset;
    return field;
}

constinit const json::Record Entry::table = {"Entry", lenient, {
    required("gameId", &Entry::game_id),
    required("title", &Entry::title),
    target(required("executable", &Target::executable)),
    target(required("sha256", &Target::sha256)),
    defaulted("addedAt", &Entry::added_at),
    target(defaulted("arguments", &Target::arguments)),
    defaulted("cartridgeArgumentsAsset", &Entry::cartridge_arguments_asset).unless_empty(),
    target(defaulted("workingDirectory", &Target::working_directory)),
    target(defaulted("versionLabel", &Target::version_label)),
    defaulted("custom", &Entry::custom),
    target(defaulted("managed", &Target::managed)),
    defaulted("testing", &Entry::testing).unless_empty(),
    defaulted("updates", &Entry::updates),
    defaulted("otherSetupTarget", &Entry::other).unless_empty(),
    defaulted("relocatedRoots", &Entry::relocated_roots).unless_empty(),
    defaulted("leftByRepairs", &Entry::left_by_repairs).unless_empty(),
    target(defaulted("mergedArguments", &Target::merged_arguments)).unless_empty(),
    target(defaulted("mergedFolders", &Target::merged_folders)).unless_empty()}};

// The entry has no key of its own here: its keys stand beside the other two, so these must not
// bear a name that `Entry` uses.
constinit const json::Record UninstalledGame::table = {"UninstalledGame", lenient, {
    json::beside(&UninstalledGame::entry),
    defaulted("leftBehind", &UninstalledGame::left_behind).unless_empty(),
    defaulted("settled", &UninstalledGame::settled).unless_empty()}};

template <> constinit const json::Record Document::table = {"Document", lenient, {
    required("version", &Document::version),
    required("entries", &Document::entries)}};

template <> constinit const json::Record UninstalledGames::table = {"UninstalledGames", lenient, {
    required("version", &UninstalledGames::version),
    required("entries", &UninstalledGames::entries)}};

// With root "/games/a" and executable "/games/a/bin/run" this is "bin/run". A program outside the
// root gives an empty path, which callers have to check for.
Path program_in(const InstalledVersion& version) {
    return files::path_inside(version.root, version.executable).value_or(Path());
}

// For asset 42 this is "testing-42-" if the version's own folder begins so, and "release-42-" for
// a folder of any other name. The dash at the end keeps 42 from matching the folders of 421.
std::string folder_name_start(const InstalledVersion& version) {
    const std::string testing = fmt::format("testing-{}-", version.asset_id);
    const bool is_testing = version.root.filename().native().starts_with(testing);
    return is_testing ? testing : fmt::format("release-{}-", version.asset_id);
}

// At most one side of a setup pair is managed, so the order matters only for speed of finding:
// `now` first, then the side that waits.
const ManagedInstallation* installation(const Entry& entry) {
    if (entry.now.managed) return &*entry.now.managed;
    return entry.other && entry.other->managed ? &*entry.other->managed : nullptr;
}

bool plays_testing(const Entry& entry) { return entry.testing && entry.testing->selected; }

// A testing build counts only if nothing is installed, even when it is the one that Play starts.
const InstalledVersion* version_to_replace(const Entry& entry) {
    if (auto* installed = installation(entry)) return &installed->current;
    return entry.testing ? &entry.testing->version : nullptr;
}

// Folders and version names do not count, so copies in different places can be the same. The
// dependency does: an equal package with another dependency is another version. As both have one
// or neither has, looking at `a` is enough before the hashes are compared.
bool is_same_version(const InstalledVersion& a, const InstalledVersion& b) {
    return a.release_id == b.release_id && a.asset_id == b.asset_id && a.digest == b.digest &&
           a.dependency.has_value() == b.dependency.has_value() &&
           (!a.dependency || a.dependency->sha256 == b.dependency->sha256);
}

// The order is fixed: current, retained, testing. An imported program without a testing build
// gives an empty list.
std::vector<const InstalledVersion*> recorded_versions(const Entry& entry) {
    std::vector<const InstalledVersion*> versions;
    if (auto* installed = installation(entry)) {
        versions.push_back(&installed->current);
        for (auto& version : installed->previous) versions.push_back(&version);
    }
    if (entry.testing) versions.push_back(&entry.testing->version);
    return versions;
}

std::vector<const InstalledVersion*> recorded_versions(const UninstalledGame& game) {
    auto versions = recorded_versions(game.entry);
    for (auto& version : game.left_behind) versions.push_back(&version);
    return versions;
}

// Takes one version from the entry and not its retained ones. With 3 installed, 2 retained and 1
// left behind earlier, the result is 3 and 1, where `recorded_versions` gives 3, 2 and 1.
std::vector<const InstalledVersion*> left_by_uninstalls(const UninstalledGame& game) {
    std::vector<const InstalledVersion*> versions;
    if (auto* last = version_to_replace(game.entry)) versions.push_back(last);
    for (auto& version : game.left_behind) versions.push_back(&version);
    return versions;
}

}
