/*
 * Lets the player switch between the settled OpenTTD and a testing build that is recorded in the
 * same library entry. Switching only flips a flag there; the files of both stay as they are. A
 * change marks the game busy under the store lock, lets the lock go before it looks at files and
 * takes it again to write the entry. The build's folder, record and files are checked when it is
 * chosen and again when it is to be started, since they can change in between.
 */
#include "engines/openttd/channels.h"
#include "base/parallel.h"
#include "base/text.h"
#include "catalogue/official.h"
#include "engines/openttd/installation.h"
#include "files/guards.h"
#include "json/table.h"
#include "launch/application_profile.h"
#include "launch/state.h"
#include "library/document.h"
#include "storage/busy.h"
#include "storage/needs.h"
#include "storage/unfinished.h"
#include <algorithm>
#include <fmt/format.h>

namespace engines::openttd {

using library::Entry, library::InstalledVersion;

constinit const json::Record TestingRelease::table = {"OpenTtdTestingRelease", json::strict, {
    json::required("version", &TestingRelease::version),
    json::required("downloadBytes", &TestingRelease::download_bytes),
    json::required("source", &TestingRelease::source)}};

namespace {

constexpr const char* outside = "Testing is outside the managed OpenTTD folder.";

std::string prefix_of(std::uint64_t asset) { return fmt::format("testing-{}-", asset); }

// Accepts the form that `testing_root` makes: directly in the game's folder, `testing-`, the asset
// number, a dash and a UUID. For asset 42 that is `testing-42-` and 32 hexadecimal digits.
// `remove_testing` deletes below this root, so a damaged record must not lead it to another
// folder.
Result<> check_location(const Path& game_folder, const InstalledVersion& version) {
    const std::string name = version.root.filename(), prefix = prefix_of(version.asset_id);
    if (version.root.parent_path() != game_folder || !name.starts_with(prefix) ||
        !Uuid::parse_any(std::string_view(name).substr(prefix.size())) || files::is_link(version.root))
        return fail(outside);
    return {};
}

// Compares the record field by field with the release that the launcher offers now. The graphics
// package must be there on both sides or on neither, and that is settled before both are
// dereferenced.
bool is_reviewed(const InstalledVersion& version, const catalogue::ReleaseInfo& release) {
    const catalogue::ReleaseAsset& package = release.assets.front();
    const auto &graphics = package.dependency, &installed = version.dependency;
    return version.release_id == release.release_id && version.version == release.tag &&
           version.asset_id == package.id && version.asset_name == package.name && version.asset_url == package.url &&
           version.archive_bytes == package.size && version.digest == package.sha256 &&
           graphics.has_value() == installed.has_value() &&
           (!graphics || catalogue::is_same_package(*graphics, *installed));
}

// Goes from cheap to costly: the folder's name, the record, the executable, then the package files
// up to the first that differs. The caller gets the executable's path and hash as just read from
// disk, and `testing_entry` starts exactly that.
Result<files::Executable> verify(const Path& game_folder, const InstalledVersion& version) {
    TRY(check_location(game_folder, version));
    if (!is_reviewed(version, TRY(catalogue::reviewed_openttd_testing_release())))
        return fail("This Testing package needs a new review. Use Stable or reinstall Testing.");
    const auto inside = files::path_inside(version.root, version.executable);
    if (!inside) return fail(outside);
    const Path path = TRY(files::join_archive_entry(version.root, inside->generic_string()));
    if (files::kind_of(path) != files::Kind::file)
        return fail("The Testing executable is unavailable. Use Stable or reinstall Testing.");
    files::Executable program = TRY(files::validate_windows_executable(path));
    const auto recorded = std::ranges::find(version.files, inside->generic_string(), &files::OwnedFile::path);
    if (recorded == version.files.end() || recorded->sha256 != program.sha256)
        return fail("The Testing executable changed. Use Stable or reinstall Testing.");
    if (!std::ranges::all_of(version.files, [&](auto& file) { return is_as_installed(version.root, file); }))
        return fail("Testing has missing or changed package files. Use Stable or reinstall Testing.");
    return program;
}

// What the player wants to change, with the game kept from everybody else meanwhile.
struct Change {
    std::shared_ptr<const Entry> entry;
    Path game_folder;                                         // empty where no file is looked at
    // Keeps the game marked busy as long as the `Change` lives, so callers hold it in a local
    // until their last write.
    std::unique_ptr<storage::BusyGame> operation;
};

// The way back to Stable, which looks at no files, is open too when the launcher has reviewed another package since.
Result<Change> begin_change(Store& store, bool with_files) {
    // The lock ends with this function, while the busy mark goes on in the result. `record` can
    // therefore lock the store again, and other work that asks `ensure_game_not_busy` is refused
    // in between.
    auto core = TRY(store.lock());
    TRY(storage::ensure_game_not_busy(*core, game_id));
    auto entry = TRY(with_files ? reviewed_entry(*core) : library_entry(*core));
    if (!entry->testing) return fail("Install Testing first.");
    Path folder = with_files ? TRY(managed_folder(*core)) : Path();
    return Change{std::move(entry), std::move(folder),
                  std::make_unique<storage::BusyGame>(store, *core, std::string(game_id))};
}

// Reads the entry afresh instead of writing back the one in `Change`, so whatever else was stored
// in it meanwhile stays. The edit works on a copy, as the library's own entry is shared and
// constant.
template <class Edit> Result<> record(Store& store, Edit edit) {
    auto core = TRY(store.lock());
    Entry entry = *TRY(library_entry(*core));
    edit(entry.testing);
    return library::put_library_entry(*core->library, std::move(entry));
}

}

Result<TestingRelease> offered_testing_release(const Core& core) {
    TRY(reviewed_entry(core));
    const auto release = TRY(catalogue::reviewed_openttd_testing_release());
    const catalogue::ReleaseAsset& package = release.assets.front();
    // Both downloads count: 10 MB for the game and 4 MB of graphics are offered as 14 MB.
    const std::uint64_t graphics = package.dependency ? package.dependency->bytes : 0;
    return TestingRelease{release.tag, package.size + graphics, release.url};
}

Result<std::string> use_testing(Store& store) {
    const Change change = TRY(begin_change(store, true));
    TRY(verify(change.game_folder, change.entry->testing->version));
    TRY(record(store, [](auto& testing) { testing->selected = true; }));
    return "Testing will open from Play and Windows shortcuts.";
}

Result<std::string> use_stable(Store& store) {
    const Change change = TRY(begin_change(store, false));
    TRY(record(store, [](auto& testing) { testing->selected = false; }));
    return "Stable will open from Play and Windows shortcuts.";
}

// Does not call `verify` as `use_testing` does: an outdated or damaged build must be removable
// too. The location is therefore the one check of the build before its files are deleted.
Result<std::string> remove_testing(Store& store) {
    const Change change = TRY(begin_change(store, true));
    const InstalledVersion& version = change.entry->testing->version;
    TRY(check_location(change.game_folder, version));
    const auto forget = [&]() -> Result<storage::Unfinished> {
        // Listed before the record goes, so that the files are not left without any note of them.
        auto listed = TRY(storage::Unfinished::list(store, {{version.root, storage::given_up(version)}}));
        TRY(record(store, [](auto& testing) { testing.reset(); }));
        return listed;
    };
    // The library forgets it first: what a killed program leaves of its files goes beside the next start. Only on a
    // full disk the files have to make room for that.
    const auto forgotten = forget();
    // Where all files of this folder are still needed, they stay and an empty removal takes the
    // place of the deletion. The record is dropped all the same.
    const bool is_shared =
        storage::who_needs(*TRY(store.lock()), version.root, game_id) == storage::Need::all_files;
    const auto removed = is_shared ? files::Removal()
                                   : files::remove_unchanged_owned_files(version.root, version.files, change.game_folder);
    if (!removed) {
        // The files could not be removed, so the entry gets back what it held before, selection
        // included, and the player can try again.
        if (forgotten) TRY(record(store, [&](auto& testing) { testing = change.entry->testing; }));
        return std::unexpected(removed.error());
    }
    // Reached when the first attempt failed but the removal went through: the space it freed may
    // now let the library be written. This time a failure is reported.
    if (!forgotten) (void)TRY(forget());
    return "Testing was removed. Its saves and settings are kept on this PC.";
}

Path testing_root(const Path& game_folder, std::uint64_t asset) {
    std::string id = Uuid::random().text();
    std::erase(id, '-');
    return game_folder / (prefix_of(asset) + id);
}

// Needs `entry.testing` to be set. The result is a changed copy for starting the game; the
// library's own entry goes on naming Stable as the installed version.
Result<Entry> testing_entry(const Core& core, const Entry& entry) {
    TRY(reviewed_package(entry));
    const InstalledVersion& version = entry.testing->version;
    const files::Executable program = TRY(verify(TRY(managed_folder(core)), version));
    const Path folder = TRY(launch::application_profile_folder(core.data_folder, "openttd-testing"));
    const Path settings = TRY(files::join_archive_entry(folder, "openttd.cfg"));
    const files::Kind kind = files::kind_of(settings);
    // A missing settings file is accepted, as on a first start; anything else in its place that is
    // not a file is refused.
    if (kind != files::Kind::missing && kind != files::Kind::file)
        return fail("The Testing settings file is unavailable. Use Stable or check the Testing folder.");
    if (!is_valid_utf8(settings.native())) return fail("The Testing settings path cannot be used by OpenTTD.");

    const auto runner = platform::Runner::find(core.launch->configuration_folder);
    Entry started = entry;
    started.now.executable = program.path;
    started.now.sha256 = program.sha256;
    // `-X` keeps the game out of the player's documents and `-c` names the settings file, so the
    // two builds do not share settings.
    started.now.arguments = {"-X", "-c", runner.spell(settings)};
    started.now.working_directory = folder;
    started.now.version_label = version.version;
    started.now.managed = library::ManagedInstallation{version, {}};
    started.cartridge_arguments_asset.reset();
    return started;
}

void read_testing_ahead(const InstalledVersion& version) {
    (void)in_parallel(version.files.size(), [&](std::size_t i) -> Result<> {
        // The answer is dropped, as `verify` asks again and reports. Success is returned even for
        // a changed file, so that the others are still read.
        is_as_installed(version.root, version.files[i]);
        return {};
    });
}

}
