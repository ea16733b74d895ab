#include "library/records.h"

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

constinit const json::Record SetupTarget::table = {"SetupTarget", lenient, {
    required("executable", &SetupTarget::executable),
    required("sha256", &SetupTarget::sha256),
    required("arguments", &SetupTarget::arguments),
    required("workingDirectory", &SetupTarget::working_directory),
    required("versionLabel", &SetupTarget::version_label),
    required("managed", &SetupTarget::managed),
    defaulted("mergedArguments", &SetupTarget::merged_arguments).unless_empty(),
    defaulted("mergedFolders", &SetupTarget::merged_folders).unless_empty()}};

constinit const json::Record Entry::table = {"Entry", lenient, {
    required("gameId", &Entry::game_id),
    required("title", &Entry::title),
    required("executable", &Entry::executable),
    required("sha256", &Entry::sha256),
    defaulted("addedAt", &Entry::added_at),
    defaulted("arguments", &Entry::arguments),
    defaulted("cartridgeArgumentsAsset", &Entry::cartridge_arguments_asset).unless_empty(),
    defaulted("workingDirectory", &Entry::working_directory),
    defaulted("versionLabel", &Entry::version_label),
    defaulted("custom", &Entry::custom),
    defaulted("managed", &Entry::managed),
    defaulted("testing", &Entry::testing).unless_empty(),
    defaulted("updates", &Entry::updates),
    defaulted("otherSetupTarget", &Entry::other_setup_target).unless_empty(),
    defaulted("relocatedRoots", &Entry::relocated_roots).unless_empty(),
    defaulted("leftByRepairs", &Entry::left_by_repairs).unless_empty(),
    defaulted("mergedArguments", &Entry::merged_arguments).unless_empty(),
    defaulted("mergedFolders", &Entry::merged_folders).unless_empty()}};

constinit const json::Record UninstalledGame::table = {"UninstalledGame", lenient, {
    json::beside(&UninstalledGame::entry),
    defaulted("leftBehind", &UninstalledGame::left_behind).unless_empty()}};

template <> constinit const json::Record Document::table = {"Document", lenient, {
    required("version", &Document::version),
    required("entries", &Document::entries)}};

template <> constinit const json::Record UninstalledGames::table = {"UninstalledGames", lenient, {
    required("version", &UninstalledGames::version),
    required("entries", &UninstalledGames::entries)}};

const ManagedInstallation* installation(const Entry& entry) {
    if (entry.managed) return &*entry.managed;
    const auto& other = entry.other_setup_target;
    return other && other->managed ? &*other->managed : nullptr;
}

bool plays_testing(const Entry& entry) { return entry.testing && entry.testing->selected; }

const InstalledVersion* version_to_replace(const Entry& entry) {
    if (auto* installed = installation(entry)) return &installed->current;
    return entry.testing ? &entry.testing->version : nullptr;
}

bool is_same_version(const InstalledVersion& a, const InstalledVersion& b) {
    return a.release_id == b.release_id && a.asset_id == b.asset_id && a.digest == b.digest &&
           a.dependency.has_value() == b.dependency.has_value() &&
           (!a.dependency || a.dependency->sha256 == b.dependency->sha256);
}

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

std::vector<const InstalledVersion*> left_by_uninstalls(const UninstalledGame& game) {
    std::vector<const InstalledVersion*> versions;
    if (auto* last = version_to_replace(game.entry)) versions.push_back(last);
    for (auto& version : game.left_behind) versions.push_back(&version);
    return versions;
}

}
