/*
 * Downloads a preview's ZIP into a staging folder beside its final place, proves it against the
 * reviewed recipe, unpacks it, and either renames the whole folder into place or repairs an
 * installed preview from it. install_preview gathers the locks, the recipe and the place, and
 * Installer::run chooses the way by the mode and by what lies there. The store's lock is given up
 * before the service is asked and taken again for the last step. What was true at the start is
 * therefore asked again before anything is moved: the account, the recipe and the folders.
 */
#include "marketplace/previews/install.h"
#include "archive/package.h"
#include "base/text.h"
#include "downloads/package_stream.h"
#include "downloads/speed_limit.h"
#include "marketplace/previews/checks.h"
#include "marketplace/previews/installed.h"
#include "marketplace/previews/play.h"
#include "marketplace/previews/repair.h"
#include "marketplace/previews/service.h"
#include "storage/progress.h"
#include "storage/unfinished.h"
#include "store/state_files.h"
#include <fmt/format.h>
#include <numeric>

namespace previews {

using files::Kind;

namespace {

constexpr downloads::ArchiveWording wording = {
    "The private preview returned an invalid download link.",
    "Could not open the private preview connection.",
    "Could not download the private preview. Retry to request a fresh link.",
    "The storage service did not return the reviewed private ZIP."};

// The preview's folder in that of its account, which is made.
Result<Path> place_of(const Path& data_folder, const Target& target) {
    if (files::is_link(data_folder)) return fail("The app storage folder cannot be a link.");
    const Path library = TRY(files::validate_local_folder(data_folder)) / library_folder;
    // Made one level at a time, so that each is looked at by itself. The preview's own folder is
    // only named: that it is missing is what tells run() to install.
    TRY(make_ordinary_folder(library));
    TRY(make_ordinary_folder(library / target.account_key));
    return library / target.account_key / target.publication_id;
}

// A preview that is complete, beside its place.
struct Staged {
    storage::Scratch folder;
    std::vector<files::OwnedFile> files;
};

// Lives for a single run. It keeps references to the call, the shell, the operation and the
// recipe, which must outlive it.
class Installer {
public:
    Installer(service::PageCall& call, shell::Shell& shell, const storage::BusyGame& operation,
              const Recipe& recipe, Path preview)
        : call(call), shell(shell), operation(operation), recipe(recipe), preview(std::move(preview)),
          may_go_on(while_signed_in(call, operation.stop, interrupted)) {}
    Result<Outcome> run(Mode mode);

private:
    Result<Outcome> install();
    Result<Outcome> repair();
    Result<> verify();
    Result<Staged> stage();
    Result<downloads::PackageStream> download(const Path& to);
    Result<std::vector<files::OwnedFile>> unpack(const Path& zip, const Path& folder);
    Result<> ensure_unchanged(const char* meanwhile);
    Result<Store::Locked> lock_to_activate(const Path& staged);

    // Asked all along whether it may go on. Pages hear of it a few times a second, and of the steps that are last.
    Result<> tell(Phase phase, std::uint64_t done = 0, std::uint64_t total = 0);
    // The count that file code passes along is dropped, so pages hear of such a phase with 0 of 0.
    // The function holds `this` and must not outlive the installer.
    files::GoOn telling(Phase phase) { return [this, phase](std::uint64_t) { return tell(phase); }; }

    service::PageCall& call;
    shell::Shell& shell;
    const storage::BusyGame& operation;
    const Recipe& recipe;
    const Path preview;
    const files::GoOn may_go_on;
    storage::Pulse pulse;
};

Result<> Installer::tell(Phase phase, std::uint64_t done, std::uint64_t total) {
    TRY(may_go_on(0));
    // These two phases are told just once, so waiting for the pulse could lose them.
    const bool is_last = phase == Phase::checking_access || phase == Phase::restoring;
    if (pulse.is_due() || is_last)
        shell.emit(progress_event, json::compact(Progress{recipe.publication_id, phase, done, total}));
    return {};
}

// Compares the whole recipe with a fresh one from the service. `meanwhile` ends the sentence, as
// in "changed during installation".
Result<> Installer::ensure_unchanged(const char* meanwhile) {
    if (TRY(request_recipe(call, recipe.publication_id)) == recipe) return {};
    return fail(fmt::format("The private preview changed during {}.", meanwhile));
}

// Reads the body straight into the room the package stream offers, until a read brings 0 bytes.
// The stream gives the digest at the end, so the ZIP need not be read again for it.
Result<downloads::PackageStream> Installer::download(const Path& to) {
    const auto ticket = TRY(request_download(call, recipe));
    auto archive = TRY(downloads::open_private_archive(
        call.client, {recipe.listing_id, recipe.build_id, recipe.archive_bytes, recipe.archive_sha256}, ticket, wording,
        operation.stop));
    auto zip = downloads::PackageStream::open(to, downloads::PackageStream::From::start);
    if (!zip) return fail("Could not stage the private ZIP.");
    std::uint64_t done = 0;
    // Takes `done` by reference, so that waiting for the speed limit also reports the current
    // count and notices an interruption.
    const auto go_on = [&](std::uint64_t) { return tell(Phase::downloading, done, recipe.archive_bytes); };
    while (true) {
        TRY(go_on(0));
        const auto room = zip->room();
        if (room.empty()) return fail("Could not save the private ZIP.");
        const auto count = archive.body.read(room);
        if (!count) return fail("The private preview download was interrupted.");
        if (*count == 0) break;
        done += *count;
        // Asked before the bytes are handed on, so a body that is too long ends early. With 1000
        // reviewed bytes and 900 received, a read of 200 makes 1100 and is refused.
        if (done > recipe.archive_bytes) return fail("The private ZIP exceeds its reviewed size.");
        zip->received(*count);
        TRY(downloads::keep_to_speed_limit(call.store, *count, go_on));
    }
    const auto sha256 = zip->digest();
    if (!sha256) return fail("Could not save the private ZIP.");
    // The loop only catches too many bytes. A body that ended early is found here, and so is one
    // of the right size with other content.
    if (done != recipe.archive_bytes || *sha256 != recipe.archive_sha256)
        return fail("The private ZIP did not match its reviewed size and SHA-256.");
    return zip;
}

Result<std::vector<files::OwnedFile>> Installer::unpack(const Path& zip, const Path& folder) {
    const auto progress = [this](auto done, auto total) { return tell(Phase::extracting, done, total); };
    auto unpacked = TRY(archive::extract_zip_package(zip, folder, progress, {most_files, recipe.expanded_bytes}));
    const auto add = [](std::uint64_t bytes, const files::OwnedFile& file) { return bytes + file.bytes; };
    // The sum starts from a 64-bit zero because accumulate adds in the type of its start value; a
    // plain 0 would add in int.
    const auto bytes = std::accumulate(unpacked.begin(), unpacked.end(), std::uint64_t(0), add);
    // The limits given to the extraction are upper bounds, while here the numbers must be exact:
    // 11 files are refused where the recipe names 12.
    if (unpacked.size() != recipe.file_count || bytes != recipe.expanded_bytes || !has_program(unpacked, recipe))
        return fail("The extracted preview does not match its reviewed executable and files.");
    TRY(files::validate_windows_executable(TRY(files::join_archive_entry(folder, program_path(unpacked, recipe)))));
    return unpacked;
}

// The staging folder lies in the account's folder, next to the preview's place, so that activating
// it is a mere rename within one volume.
Result<Staged> Installer::stage() {
    auto folder = storage::Scratch::make(call.store, preview.parent_path(), "stage-");
    if (!folder) return fail("Could not create the private preview staging folder.");
    // The ZIP and the unpacked files lie there together for a while: 300 MB packed and 700 MB
    // unpacked need 1000 MB.
    TRY(files::ensure_free_space(folder->path, recipe.archive_bytes + recipe.expanded_bytes, "this preview"));
    const Path zip = folder->path / "source.zip";
    const auto arriving = TRY(download(zip));                 // its last bytes reach the disk while it is unpacked
    Installation installation{.recipe = recipe, .files = {}};
    installation.files = TRY(unpack(zip, folder->path / files_folder));
    // The folder is activated as a whole, so a ZIP left in it would become part of the preview.
    if (files::remove(zip)) return fail("Could not remove the staged download.");
    const auto& [name, limit] = store::preview_installation;
    // Written after the files have passed their checks, beside their folder and not in it. Without
    // this record load_installation takes nothing for an installed preview.
    TRY(store::write_state_file(folder->path / name, installation, limit));
    return Staged{std::move(*folder), std::move(installation.files)};
}

// The last step holds the library: nobody signs out, starts or stops anything meanwhile.
Result<Store::Locked> Installer::lock_to_activate(const Path& staged) {
    auto core = TRY(call.store.lock());
    TRY(ensure_signed_in(*core, call.caller));
    // Staging ran without the lock, so a folder may have been exchanged for a link since place_of
    // looked. The caller keeps the returned lock until its move is done.
    if (files::leads_through_link(staged) || files::is_link(preview))
        return fail("The private preview library changed during installation.");
    return core;
}

// Here the player's files must be there too, while a launch accepts that they are gone.
Result<> Installer::verify() {
    return verify_installed_preview(preview, recipe, PlayersFiles::are_there, telling(Phase::verifying));
}

Result<Outcome> Installer::install() {
    const Staged staged = TRY(stage());
    TRY(tell(Phase::checking_access));
    TRY(ensure_unchanged("installation"));
    const auto core = TRY(lock_to_activate(staged.folder.path));
    // run() found nothing here, but that was before the download. The rename refuses to replace as
    // well, which covers a folder that appears after this look.
    if (files::kind_of(preview) != Kind::missing)
        return fail("The private preview library changed during installation.");
    if (files::rename_without_replace(staged.folder.path, preview))
        return fail("Could not activate the private preview.");
    return Outcome::installed;
}

// Stages a complete fresh copy, compares the installed files with it and puts back only what
// differs. The slow comparison is done before the lock is taken.
Result<Outcome> Installer::repair() {
    const Staged staged = TRY(stage());
    const auto changed = TRY(find_changed_files(preview, staged.files, telling(Phase::preparing_repair)));
    TRY(tell(Phase::checking_access));
    TRY(ensure_unchanged("installation"));
    TRY(tell(Phase::restoring));
    {
        // The block gives the lock back before verify() reads the files again. That the preview
        // does not run is asked under the same lock as the move, so it cannot be started and
        // tracked in between.
        const auto core = TRY(lock_to_activate(staged.folder.path));
        TRY(ensure_not_running(*core, recipe.publication_id));
        TRY(put_back(staged.folder.path, preview, changed));
    }
    TRY(verify());
    return Outcome::repaired;
}

// A missing preview can only be installed. One that is there is verified in each mode, and a plain
// installation never overwrites a damaged one but returns the refusal.
Result<Outcome> Installer::run(Mode mode) {
    TRY(may_go_on(0));                                        // the service may have taken its time
    const Kind kind = files::kind_of(preview);
    if (kind == Kind::missing) {
        if (mode == Mode::install) return install();
        return fail("This private preview is no longer installed.");
    }
    if (kind != Kind::folder) return fail("The private preview folder is unavailable.");
    // Asked before the long reading, to refuse early; repair() asks again. The lock lasts only for
    // this question.
    if (mode == Mode::repair) TRY(ensure_not_running(*TRY(call.store.lock()), recipe.publication_id));
    auto verified = verify();
    // Only the code for changed files leads to a repair. Other errors, such as an interruption,
    // are passed on, and an intact preview ends as already installed.
    if (mode == Mode::repair && !verified && verified.error().code == repair_needed) return repair();
    TRY(std::move(verified));
    TRY(ensure_unchanged("verification"));
    return Outcome::already_installed;
}

}

Result<InstallResult> install_preview(service::PageCall& call, shell::Shell& shell, PreviewsLock& lock, Mode mode,
                                      const Target& target, std::stop_token stop) {
    TRY(check_target(target));
    const auto alone = TRY(begin_work(lock));
    auto core = TRY(call.store.lock());
    const storage::BusyGame operation(call.store, *core, key_of(target.publication_id), std::move(stop));
    const Path data_folder = core->data_folder;
    // The service is asked next, which must not hold up others who need the store. The data folder
    // was copied for that reason.
    core.release();

    const Recipe recipe = TRY(fetch_reviewed_recipe(call, target));
    const Path preview = TRY(place_of(data_folder, target));
    auto outcome = Installer(call, shell, operation, recipe, preview).run(mode);
    // A stop can surface as some other error, such as a broken download, so the wording is made
    // the same here.
    if (!outcome && operation.stop.stop_requested()) return fail(interrupted);            // whatever it broke off
    const Outcome state = TRY(std::move(outcome));
    // A failed flush is ignored, as the preview is already in place.
    if (state != Outcome::already_installed) (void)files::flush_disk(preview);            // the names in it, too
    InstallResult result{recipe.publication_id, recipe.version, state, recipe.expanded_bytes, {}};
    // Looked for whenever a repair was asked for, even if nothing had to be put back.
    if (mode == Mode::repair)
        if (const auto backups = find_backups(preview)) result.backup_folder = valid_utf8(backups->native());
    return result;
}

}
