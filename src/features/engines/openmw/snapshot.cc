/*
 * Turns a registry into the view that pages get: the profiles, their packages with all versions, a
 * review for each profile and the imports still pending. Reviews come from building each profile's
 * configuration and keeping either its overrides or its error. The rest is copied or moved from
 * the registry, except import times and pending imports, which are read from the storage folder.
 * It is a picture of one revision, which a page can hand back when it saves profiles.
 */
#include "engines/openmw/snapshot.h"
#include "engines/openmw/packages.h"
#include "engines/openmw/profile_config.h"
#include "files/look.h"
#include "json/table.h"
#include "mods/sources.h"

namespace engines::openmw {

constinit const json::Record PackageVersion::table = {"PackageVersion", json::strict, {
    json::required("version", &PackageVersion::version),
    json::required("title", &PackageVersion::title),
    json::required("importedAt", &PackageVersion::imported_at),
    json::required("plugins", &PackageVersion::plugins)}};

constinit const json::Record PackageView::table = {"PackageView", json::strict, {
    json::required("id", &PackageView::id),
    json::required("title", &PackageView::title),
    json::required("gameId", &PackageView::game_id),
    json::required("version", &PackageView::version),
    json::required("provider", &PackageView::provider),
    json::required("dependencies", &PackageView::dependencies),
    json::required("plugins", &PackageView::plugins),
    json::required("versions", &PackageView::versions)}};

// The mod is left out when the issue is not about a particular one.
constinit const json::Record Review::table = {"Review", json::strict, {
    json::required("issues", &Review::issues),
    json::defaulted("mod", &Review::mod).unless_empty(),
    json::required("overrides", &Review::overrides)}};

constinit const json::Record Snapshot::table = {"Snapshot", json::strict, {
    json::required("version", &Snapshot::version),
    json::required("revision", &Snapshot::revision),
    json::required("profiles", &Snapshot::profiles),
    json::required("packages", &Snapshot::packages),
    json::required("reviews", &Snapshot::reviews),
    json::required("pendingImports", &Snapshot::pending_imports)}};

namespace {

// The registry stores no import time, so it is taken from the package's folder and may be absent.
// Plugins come out sorted by name, as they are the keys of a map; their masters are dropped.
PackageVersion version_of(const Path& storage, const Package& package) {
    PackageVersion version{.version = package.version, .title = package.title,
                           .imported_at = files::written_at(package_folder(storage, package))};
    for (auto& [plugin, masters] : package.plugins) version.plugins.push_back(plugin);
    return version;
}

PackageView view_of(const Path& storage, const Registry& registry, const Package& package) {
    PackageView view{.id = package.id, .title = package.title, .game_id = package.game_id, .version = package.version};
    // Without known requirements the list of dependencies stays empty.
    if (auto needed = mods::reviewed_mod_requirements(mods::Reviewed(), package.id, package.game_id))
        view.dependencies = std::move(*needed);
    view.versions = {version_of(storage, package)};
    // The view's own plugins are those of the current version, which is still the sole element
    // here. Retained versions are added behind it.
    view.plugins = view.versions[0].plugins;
    if (const auto retained = registry.history.find(package.id); retained != registry.history.end())
        for (const Package& earlier : retained->second) view.versions.push_back(version_of(storage, earlier));
    return view;
}

// Building stops at an error, so a review has either overrides or a single issue, not both.
Review review_of(const Path& storage, const Registry& registry, const Profile& profile) {
    auto config = build_profile_config(storage, registry, profile, nullptr);
    if (config) return {.overrides = std::move(config->overrides)};
    const Error& issue = config.error();
    return {.issues = {issue.text}, .mod = issue.about.empty() ? std::nullopt : std::optional(issue.about)};
}

}

Snapshot take_snapshot(const Path& storage, Registry registry) {
    Snapshot snapshot{.revision = registry.revision};
    // Reviews read the registry's profiles and packages, so they have to be made before the
    // profiles are moved out below. The registry was passed by value, so the move does not touch
    // the caller's.
    for (const Profile& profile : registry.profiles)
        snapshot.reviews[profile.id] = review_of(storage, registry, profile);
    for (auto& [id, package] : registry.packages) snapshot.packages.push_back(view_of(storage, registry, package));
    snapshot.profiles = std::move(registry.profiles);
    snapshot.pending_imports = list_pending_imports(storage);
    return snapshot;
}

}
