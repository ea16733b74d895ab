/*
 * Turns downloaded packages into an installed version. The payload is staged in a scratch folder,
 * completed from an adopted folder or with the user files of the version it replaces, and only
 * then renamed and recorded in one stretch under the library lock. That lock is not held
 * throughout the staging, so the install folder is looked up again at the end and compared. The
 * packages are removed last, so a failure on the way leaves them for a retry.
 */
#include "downloads/activation.h"
#include "base/clock.h"
#include "downloads/adoption.h"
#include "downloads/install_request.h"
#include "downloads/packages.h"
#include "downloads/queue.h"
#include "downloads/user_files.h"
#include "library/document.h"
#include "library/installation.h"
#include "storage/unfinished.h"
#include <algorithm>
#include <fmt/format.h>

namespace downloads {
namespace {

using library::InstalledVersion;

Result<Path> install_folder(const JobRun& run) {
    auto core = TRY(run.store.lock());
    return game_install_folder(*core, run.job.game_id);
}

// The version that the new one replaces, if any.
Result<std::optional<InstalledVersion>> replaced_version(const JobRun& run) {
    auto core = TRY(run.store.lock());
    const auto* entry = core->library->find(run.job.game_id);
    const auto* installation = entry ? library::installation(*entry) : nullptr;
    // Copied out, because the entry may change once the lock is released here.
    return installation ? std::optional(installation->current) : std::nullopt;
}

InstalledVersion describe(const Job& job, const Path& root, const Path& payload, StagedInstall staged) {
    const auto& [release, asset] = std::tie(job.release, job.asset);
    // The files still lie in the payload folder but are described where the rename will put them:
    // payload/bin/game.exe becomes root/bin/game.exe.
    InstalledVersion version{.root = root,
                             .executable = root / staged.executable.lexically_relative(payload),
                             .version = release.tag,
                             .release_id = release.release_id,
                             .asset_id = asset.id,
                             .asset_name = asset.name,
                             .asset_url = asset.url,
                             .release_url = release.url,
                             .digest = asset.sha256.value_or(""),
                             .integrity_source = asset.integrity_source,
                             .dependency = asset.dependency,
                             .archive_bytes = asset.size,
                             .files = std::move(staged.files)};
    for (const OwnedFile& file : version.files) version.bytes += file.bytes;
    return version;
}

// Under the library lock, so that nobody sees the game between the rename and the record.
Result<> activate(JobRun& run, const Path& folder, const Path& payload, InstalledVersion version) {
    auto core = TRY(run.store.lock());
    TRY(run.tell(*core, {Status::activating, run.done, 0, 100}));
    if (TRY(game_install_folder(*core, run.job.game_id)) != folder)
        return fail("The install folder changed. Retry the download to use the new folder.");
    // Copied, because `version` is moved into the record while the rollback still needs the path.
    const Path root = version.root;
    const Result<> failed = fail("Could not activate the staged installation.");
    if (files::rename_without_replace(payload, root)) return failed;
    // If the folder cannot be flushed, nothing is recorded. Either failure takes the branch below,
    // which moves the payload back, so that no unrecorded version stays under its final name.
    const Result<> recorded = files::flush_folder(folder)
        ? failed
        : library::record_managed_installation(*core->library, run.job.game_id, run.job.title, std::move(version));
    if (!recorded) {
        if (files::rename_without_replace(root, payload))
            return fail("Could not restore the staged package after saving failed.");
        return recorded;
    }
    core->downloads->stored.touch([&](Document& queue) {
        Job& job = *std::ranges::find(queue.jobs, run.job.id, &Job::id);
        job.status = Status::complete;
        job.reused = run.reused;
        job.retry = {};
    });
    (void)core->downloads->stored.save();                     // the game is installed, whether or not this is written
    return {};
}

}

Result<> activate_download(JobRun& run, std::vector<VerifiedFile> packages) {
    const Path folder = TRY(install_folder(run));
    if (files::make_folders(folder)) return fail("Could not create the game library.");
    // The rename does not replace anything, so the time in milliseconds gives a second install of
    // the same asset a folder of its own.
    const Path root = folder / fmt::format("release-{}-{}", run.job.asset.id, now_unix_ms());
    // Staged inside the install folder, so that the last step is a rename on the same volume
    // instead of a copy.
    const auto staging = storage::Scratch::make(run.store, folder, "stage-");
    if (!staging) return fail("Could not create the package staging folder.");
    const Path payload = staging->path / "payload";

    std::vector<Path> paths;
    for (const VerifiedFile& package : packages) paths.push_back(package.path);
    const auto tell = [&](Status status) {
        return [&run, status](std::uint64_t done, std::uint64_t total) {
            // A percentage, rounded down: 3 of 8 gives 37. A total of 0 is shown as 0 instead of
            // being divided by.
            return run.tell(status, 0, total > 0 ? done * 100 / total : 0);
        };
    };
    StagedInstall staged = TRY(stage_install(run.job, paths, payload, tell(Status::extracting)));
    TRY(files::validate_windows_executable(staged.executable));
    const auto& adopted = run.job.adoption_source;
    const auto replaced = adopted ? std::nullopt : TRY(replaced_version(run));
    if (adopted) TRY(adopt_existing_folder(*adopted, payload, staged, tell(Status::activating)));
    if (replaced)
        TRY(carry_user_files({{replaced->root, replaced->executable, replaced->files}},
                             {payload, staged.executable, staged.files}, tell(Status::activating)));
    // Waits for the flushes that began with the digest; one that failed ends the installation
    // before anything is renamed.
    for (VerifiedFile& package : packages) if (package.stream) TRY(package.stream->flushed());

    InstalledVersion version = describe(run.job, root, payload, std::move(staged));
    version.data_prepared = replaced && replaced->data_prepared && replaced->digest == version.digest;
    // Held until the function returns, and made before the rename, so that the folder is listed
    // before it exists under its final name.
    const auto listed = TRY(storage::Unfinished::list(run.store, {{root, {storage::Leftover::Kind::version}}}));
    TRY(activate(run, folder, payload, std::move(version)));
    for (const Path& path : paths) (void)files::remove(path);
    return {};
}

}
