/*
 * Turns library entries into the flat records that are written as JSON for display. Each view
 * starts with the entry and its target in use, then adds what is known of a managed installation,
 * a testing version and the space that all recorded versions take. Nothing in the library is
 * changed, and parts that an entry lacks leave their fields at the defaults.
 */
#include "library/entry_view.h"
#include "catalogue/cartridges.h"
#include "library/installation.h"

namespace library {

using json::required;

// A new field of the view needs a line here as well, or it will not be part of the JSON. The order
// is free of meaning for the code that fills the view.
constinit const json::Record EntryView::table = {"LibraryEntry", json::strict, {
    required("gameId", &EntryView::game_id),
    required("title", &EntryView::title),
    required("executable", &EntryView::executable),
    required("sha256", &EntryView::sha256),
    required("addedAt", &EntryView::added_at),
    required("arguments", &EntryView::arguments),
    required("workingDirectory", &EntryView::working_directory),
    required("versionLabel", &EntryView::version_label),
    required("custom", &EntryView::custom),
    required("managed", &EntryView::managed),
    required("hasOtherSetupTarget", &EntryView::has_other_setup_target),
    required("setupPackageVersion", &EntryView::setup_package_version),
    required("canChooseCartridge", &EntryView::can_choose_cartridge),
    required("installedBytes", &EntryView::installed_bytes),
    required("releaseId", &EntryView::release_id),
    required("assetId", &EntryView::asset_id),
    required("packageSha256", &EntryView::package_sha256),
    required("dependencySha256", &EntryView::dependency_sha256),
    required("dataPrepared", &EntryView::data_prepared),
    required("previousVersions", &EntryView::previous_versions),
    required("earlierVersion", &EntryView::earlier_version),
    required("testingVersion", &EntryView::testing_version),
    required("testingSelected", &EntryView::testing_selected),
    required("updates", &EntryView::updates),
    required("recordedBytes", &EntryView::recorded_bytes),
    json::defaulted("packageVersion", &EntryView::package_version).unless_empty()}};

namespace {

// Needs both a cartridge port for the game and launch arguments that the catalogue accepts for the
// installed asset. A game without such a port ends at the first test.
bool can_choose_cartridge(const Entry& entry, const InstalledVersion& installed) {
    const auto port = catalogue::cartridge_port(entry.game_id);
    return port && catalogue::check_cartridge_arguments(*port, installed.asset_id, entry.now.arguments,
                                                        entry.cartridge_arguments_asset);
}

}

EntryView library_entry_view(const Entry& entry) {
    EntryView view{
        .game_id = entry.game_id,
        .title = entry.title,
        .executable = entry.now.executable,
        .sha256 = entry.now.sha256,
        .added_at = entry.added_at,
        .arguments = entry.now.arguments,
        .working_directory = entry.now.working_directory,
        .version_label = entry.now.version_label,
        .custom = entry.custom,
        .managed = entry.now.managed.has_value(),
        .has_other_setup_target = entry.other.has_value(),
        .updates = entry.updates,
    };
    if (const auto* managed = installation(entry)) {
        const InstalledVersion& installed = managed->current;
        // Set only when there is a second target, to tell which package version belongs to the
        // installation beside it.
        if (entry.other) view.setup_package_version = installed.version;
        view.can_choose_cartridge = can_choose_cartridge(entry, installed);
        view.installed_bytes = installed.bytes;
        view.release_id = installed.release_id;
        view.asset_id = installed.asset_id;
        view.package_version = installed.version;
        view.package_sha256 = installed.digest;
        if (installed.dependency) view.dependency_sha256 = installed.dependency->sha256;
        view.data_prepared = installed.data_prepared;
        // Keeps the order in which the installation lists its previous versions.
        for (auto& version : managed->previous) view.previous_versions.push_back(version.version);
        // Going back is offered only while the managed target is the one in use; with a program of
        // the player's own selected, the field stays as it was.
        if (const auto* earlier = entry.now.managed ? version_to_go_back_to(*managed) : nullptr)
            view.earlier_version = earlier->version;
    }
    if (entry.testing) {
        view.testing_version = entry.testing->version.version;
        view.testing_selected = entry.testing->selected;
    }
    // Differs from the installed bytes, which cover the current version alone: recorded versions
    // of 100 and 40 bytes add 140 here.
    for (auto* version : recorded_versions(entry)) view.recorded_bytes += version->bytes;
    return view;
}

std::vector<EntryView> library_entry_views(const Document& library) {
    std::vector<EntryView> views;
    // Dereferences each entry unchecked, relying on validation having refused null ones when the
    // library was loaded.
    for (auto& [game, entry] : library.entries) views.push_back(library_entry_view(*entry));
    return views;
}

}
