/*
 * Installs OpenTTD's Testing version beside the one in use. install_testing notes how things
 * stand, downloads the engine and the graphics one after the other, and unpacks both into a
 * staging folder, without holding the store's lock over all this. activate then looks again, and
 * has the payload moved to its final folder and recorded in the library entry, provided that
 * nothing that matters has changed. While the game is being played, this last step is tried again
 * about every second.
 */
#include "engines/openttd/testing_install.h"
#include "base/workers.h"
#include "catalogue/official.h"
#include "catalogue/recipes.h"
#include "catalogue/release_feed.h"
#include "downloads/activation.h"
#include "downloads/fetch.h"
#include "downloads/packages.h"
#include "downloads/speed_limit.h"
#include "engines/openttd/channels.h"
#include "engines/openttd/installation.h"
#include "files/guards.h"
#include "library/document.h"
#include "net/endpoints.h"
#include "preferences/document.h"
#include "storage/busy.h"
#include "storage/go_live.h"
#include "storage/unfinished.h"

namespace engines::openttd {
namespace {

constexpr const char* installed = "Testing is installed. Choose Use Testing when you’re ready.";

// What must be the same before and after the download.
struct Standing {
    // Shared, so that the entry as it was before the download outlives the lock under which it was
    // read.
    std::shared_ptr<const library::Entry> entry;
    Path game_folder;
    bool is_offline;
};

Result<Standing> look(const Core& core) {
    TRY(storage::ensure_game_not_busy(core, game_id));
    auto entry = TRY(reviewed_entry(core));
    Path folder = TRY(managed_folder(core));
    return Standing{std::move(entry), std::move(folder), core.preferences->is_offline()};
}

// The same steps as for every package, though in no queue.
Result<downloads::Job> testing_job() {
    catalogue::ReleaseInfo release = TRY(catalogue::reviewed_openttd_testing_release());
    // A copy, because `release` is moved into the job below, and `graphics` refers to a part of
    // this copy.
    catalogue::ReleaseAsset package = release.assets.front();
    const auto& graphics = package.dependency;
    if (!graphics) return fail("The reviewed graphics package is unavailable.");
    if (!catalogue::is_repository_release_url(graphics->url, graphics->repository, "download/"))
        return fail("The OpenTTD graphics source is unavailable.");
    const auto* recipe = catalogue::installer_recipe(game_id);
    if (!recipe) return fail("OpenTTD's installer is unavailable.");
    // Asked here, so that a computer that cannot run the package is told before anything is
    // downloaded.
    TRY(catalogue::check_cpu_requirement(*recipe));
    if (!package.sha256) return fail("The Testing package fingerprint is unavailable.");
    return downloads::Job{.game_id = std::string(game_id), .release = std::move(release), .asset = std::move(package)};
}

Result<> download(Store& store, net::Client& client, const downloads::Job& job, const downloads::DownloadPart& part,
                  const Path& target, std::stop_token stop, const files::GoOn& go_on) {
    const auto interrupted = fail("The OpenTTD Testing download was interrupted. Try again.");
    // A part without a stated size is held to the general limit for packages.
    const std::uint64_t most = part.size > 0 ? part.size : catalogue::largest_package;
    auto answer = client.open(downloads::download_profile(job, part, client.endpoints().site),
                              {.address = part.url, .stop = std::move(stop)});
    if (!answer || !answer->head().good()) return fail("Could not download the reviewed OpenTTD Testing package.");
    auto package = downloads::PackageStream::open(target, downloads::PackageStream::From::start);
    if (!package) return fail("Could not stage the OpenTTD download.");
    std::uint64_t received = 0;
    // Goes on at exactly `most` to see whether the answer ends there: with 100 bytes allowed, a
    // read of 0 after the 100th is a proper end, while a 101st byte leaves the loop and is refused
    // below.
    while (received <= most) {
        const auto room = package->room();
        const auto count = answer->read(room);
        // No room means that the package stream cannot go on. It is tested before the count, since
        // a read into no room could otherwise look like the end of the answer.
        if (room.empty() || !count) return interrupted;
        if (*count == 0) break;
        package->received(*count);
        received += *count;
        TRY(go_on(*count));
        TRY(downloads::keep_to_speed_limit(store, *count, go_on));
    }
    const auto digest = package->digest();
    if (!digest) return interrupted;
    // The digest covers all the bytes written, so a short or altered file fails here before it is
    // flushed and reported as done.
    if (received > most || !catalogue::agree(part.size, received) || *digest != part.sha256)
        return fail("The OpenTTD Testing download does not match the reviewed file.");
    if (!package->flushed()) return fail("Could not save the OpenTTD download.");
    return {};
}

Result<> activate(Store& store, const Standing& before, const Path& payload, library::InstalledVersion version,
                  storage::Unfinished& listed) {
    // Filled by `check` and given away by `record`, so `check` has to come first.
    library::Entry entry;
    // Copied out, because `check` moves the version into the entry while the root is still needed
    // afterwards.
    const Path root = version.root;
    const auto check = [&](Core& core) -> Result<> {
        const Standing after = TRY(look(core));
        if (after.game_folder != before.game_folder || after.entry->now.executable != before.entry->now.executable ||
            after.entry->testing || after.is_offline)
            return fail("OpenTTD or its settings changed during the download. Reopen Release channel and try again.");
        // Starts from the entry as it is now, not as it was before the download, so that other
        // changes made to it meanwhile are not undone.
        entry = *after.entry;
        entry.testing = library::TestingInstallation{std::move(version)};
        return {};
    };
    const auto record = [&](Core& core) -> Result<> {
        TRY(library::put_library_entry(*core.library, std::move(entry)));
        // Reached only when the entry was accepted; until then the folder stays listed as a
        // leftover.
        listed.keep(core, {root});
        return {};
    };
    return storage::go_live(store, game_id,
                            {.check = check,
                             .staged = {{payload, root}},
                             .not_placed = "Could not activate the staged Testing package.",
                             .record = record,
                             .not_put_back = "The Testing installation could not be recorded or moved back."});
}

}

Result<std::string> install_testing(Store& store, net::Client& client, std::stop_token stop,
                                    const files::GoOn& go_on) {
    // The lock is held for this statement alone, as the download may take long.
    const Standing before = TRY(look(*TRY(store.lock())));
    if (before.entry->testing) return installed;
    if (before.is_offline) return fail("Enable online features to install Testing.", "offline");
    const downloads::Job job = TRY(testing_job());
    // Made in the game's own folder, from which the final root is derived too, so that the payload
    // need not travel far to get there.
    const auto staging = storage::Scratch::make(store, before.game_folder, "stage-testing-");
    if (!staging) return fail("Could not create the staging folder for Testing.");
    const Path engine = staging->path / "engine.zip", graphics = staging->path / "graphics.tar",
               payload = staging->path / "payload";
    const auto parts = downloads::job_download_parts(job);
    // Part 0 is the engine and part 1 the graphics, the order in which stage_install gets them
    // below.
    for (int i : {0, 1}) {
        TRY(go_on(0));
        const auto arrived = download(store, client, job, parts[i], i == 0 ? engine : graphics, stop, go_on);
        // A stopped download comes back as an interrupted one. Asking first lets the stop's own
        // error through; if there was no stop, the download's error follows.
        if (!arrived) TRY(go_on(0));                          // the player stopped it
        TRY(arrived);
    }
    // Passes 0 whatever the progress, since the bytes were already reported as they arrived; the
    // call is there so that the player can stop the unpacking.
    const auto staged = TRY(downloads::stage_install(job, {engine, graphics}, payload,
                                                     [&](std::uint64_t, std::uint64_t) { return go_on(0); }));
    TRY(files::validate_windows_executable(staged.executable));

    const Path root = testing_root(before.game_folder, job.asset.id);
    // Listed before the payload moves there, so that a folder left without a library entry is on
    // record.
    auto listed = TRY(storage::Unfinished::list(store, {{root, {storage::Leftover::Kind::version}}}));
    const auto version = downloads::installed_version(job, root, payload, staged);
    // Nobody has to stop playing for Testing: all that arrived waits until the game has ended.
    for (Bell end;; end.wait(stop, std::chrono::seconds(1))) {
        // Asked in every round, so that the wait can be stopped while the game runs on.
        TRY(go_on(0));
        // `version` is copied for each try, because activate uses up its own.
        const auto done = activate(store, before, payload, version, listed);
        if (done) return installed;
        // Being played is the one error that passes with time; others are returned at once.
        if (done.error().code != storage::is_played) return std::unexpected(done.error());
    }
}

}
