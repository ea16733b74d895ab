/*
 * Brings one part of a job into the cache and proves it by its SHA-256. fetch_part first settles
 * the file's place and how many bytes are there, then tries to reuse an installed companion, and
 * asks the server for whatever is missing. The bytes pass through a PackageStream, whose digest
 * decides at the end. JobRun carries the shared state: the stop signal, the progress and the delay
 * before another attempt. The store's lock is held for short steps and not during the transfer.
 */
#include "downloads/fetch.h"
#include "base/text.h"
#include "catalogue/official.h"
#include "catalogue/recipes.h"
#include "catalogue/release_feed.h"
#include "downloads/pace.h"
#include "downloads/queue.h"
#include "files/guards.h"
#include "library/document.h"
#include "net/endpoints.h"
#include <algorithm>
#include <charconv>
#include <fmt/format.h>

namespace downloads {
namespace {

// Answers with these statuses lead to another attempt, after the delay the server asks for if it
// names one; other unexpected statuses end the attempt for good.
constexpr int passing_refusals[] = {408, 429, 500, 502, 503, 504};

// The failure may pass, so the job is tried again by itself.
auto fail_for_now(JobRun& run, std::string sentence, net::Seconds delay = {}) {
    run.retry_after = delay;
    return fail(std::move(sentence));
}

// Takes a companion package's size from its server's answer, and keeps it with the job.
Result<> learn_size(JobRun& run, DownloadPart& part, const net::Head& head) {
    const std::string_view told = head.header("content-length").value_or("");
    // A missing header, text that is no number or a number too large for 64 bits leaves the size
    // at 0, which the next line refuses. The size is written into the caller's part, because the
    // receiving loop measures against it.
    std::from_chars(told.begin(), told.end(), part.size);
    if (part.size == 0 || part.size > catalogue::largest_package) return fail("Invalid package dependency.");
    auto core = TRY(run.store.lock());
    core->downloads->stored.touch([&](Document& queue) {
        auto job = std::ranges::find(queue.jobs, run.job.id, &Job::id);
        // The job may have been removed during the request. Then there is nothing to update, and
        // the transfer notices by itself at its next report.
        if (job == queue.jobs.end() || !job->asset.dependency) return;
        job->asset.dependency->bytes = part.size;
        // run.done has the parts finished before this one. After a package of 100 bytes, a
        // companion of 20 makes the total 120.
        job->total = run.done + part.size;
    });
    return {};
}

// Fetches the file's bytes from `present` on.
Result<PackageStream> receive(JobRun& run, DownloadPart& part, const Path& path, std::uint64_t present) {
    net::Request request{.address = part.url, .stop = run.stop};
    // With 500 bytes here the header is "bytes=500-", which asks for everything from the 501st
    // byte on.
    if (present > 0) request.headers = {{"Range", fmt::format("bytes={}-", present)}};
    auto answer = run.client.open(download_profile(run.job, part, run.client.endpoints().site), std::move(request));
    if (!answer) {
        if (answer.error() == net::Failure::unsendable)
            return fail("The approved download request could not be prepared.");
        if (answer.error() == net::Failure::redirect)
            return fail("The download was redirected to an unapproved address.");
        return fail_for_now(run, "The download connection failed. Retry to resume.");
    }
    const net::Head& head = answer->head();
    if (part.size == 0 && head.status == 200) TRY(learn_size(run, part, head));
    if (present > 0 && head.status == 206) {
        // Appending a different range would spoil the file, so an answer that starts elsewhere or
        // belongs to a file of another size is refused.
        if (!continues(head, present, part.size)) return fail("Invalid download resume range.");
    } else if (head.status == 200) {
        // A status of 200 means that the server sends the whole file, even if a range was asked
        // for. Counting restarts at 0, and the stream below then opens at the start instead of the
        // end.
        present = 0;
    } else {
        const std::string sentence = fmt::format("Download server returned HTTP {}.", head.status);
        if (std::ranges::find(passing_refusals, head.status) == std::end(passing_refusals)) return fail(sentence);
        return fail_for_now(run, sentence, head.retry_after());
    }
    TRY(run.tell(Status::downloading, present));              // the player may have changed his mind meanwhile

    const auto from = present > 0 ? PackageStream::From::end : PackageStream::From::start;
    auto package = TRY(PackageStream::open(path, from, files::until(run.stop)));
    Pace pace(run, present);
    while (true) {
        auto room = package.room();
        if (room.empty()) break;                              // the disk refuses more, and the digest will say so
        // One byte more than announced is enough to see that there is more.
        auto count = answer->read(room.first(std::min<std::uint64_t>(room.size(), part.size - present + 1)));
        if (!count) return fail_for_now(run, "Download interrupted. Retry to resume.");
        // No bytes means the end of the answer. Ending early is treated as passing, and what has
        // arrived serves the next attempt.
        if (*count == 0) {
            if (present < part.size) return fail_for_now(run, "The download is incomplete. Retry to resume.");
            break;
        }
        // present never exceeds part.size here, so the subtraction cannot wrap. With 990 of 1000
        // bytes present, up to 11 are requested; 10 are fine, and 11 show that the file is too
        // long.
        if (*count > part.size - present) return fail("Download exceeds its declared size.");
        present += *count;
        package.received(*count);
        TRY(pace.received(*count));
    }
    return package;
}

// The companion package's file as the installed version has it, if that is still what its package brought.
std::optional<Path> installed_dependency_file(const JobRun& run, const catalogue::Dependency& dependency) {
    // The lock lasts until the function returns, since the installation is read through a pointer
    // into the library. If it cannot be had, the answer is empty and the part is downloaded as
    // usual.
    auto core = run.store.lock();
    const auto* installation = core ? (*core)->library->installation(run.job.game_id) : nullptr;
    if (!installation) return std::nullopt;
    const library::InstalledVersion& version = installation->current;
    const auto path = files::join_archive_entry(version.executable.parent_path(), dependency.module);
    if (!path || !files::check_library_folder(*path)) return std::nullopt;
    // The manifest lists files relative to the version's root, while the module lies beside the
    // executable. With root "g", executable "g/bin/x.exe" and module "m.dat", the entry looked for
    // is "bin/m.dat".
    const std::string place = path->lexically_relative(version.root).generic_string();
    const auto owned = std::ranges::find(version.files, place, &files::OwnedFile::path);
    const bool is_it = owned != version.files.end() && owned->sha256 == dependency.sha256;
    return is_it ? std::optional(*path) : std::nullopt;
}

// OpenTTD's graphics need not be fetched again with every version. Their size once they are in place, else 0.
std::uint64_t reuse_installed_graphics(const JobRun& run, const DownloadPart& part, const Path& path) {
    const auto& dependency = run.job.asset.dependency;
    if (run.job.game_id != "openttd" || !dependency || part.id != dependency->asset_id) return 0;
    const auto installed = installed_dependency_file(run, *dependency);
    if (!installed || files::remove(path)) return 0;
    const auto copied = files::copy(*installed, path);
    // The digest compared earlier was the recorded one; the file may have changed since it was
    // installed, so the copy itself is hashed. A copy that does not match is removed, which leaves
    // a clean start for the download.
    if (copied && files::sha256_file(path) == part.sha256) return *copied;
    (void)files::remove(path);
    return 0;
}

// The partial file and how much of the part it has.
Result<std::pair<Path, std::uint64_t>> prepare_place(JobRun& run, const DownloadPart& part) {
    auto core = TRY(run.store.lock());                        // nobody clears the job's files meanwhile
    const Job* job = core->downloads->find(run.job.id);
    if (!job || job->status == Status::cancelled) return fail("Download removed or cancelled.");
    const Path path = part_path(core->data_folder, run.job, part), folder = path.parent_path();
    if (files::make_folders(folder)) return fail("Could not create the download cache.");
    if (files::is_link(folder)) return fail("The download cache cannot be a link.");

    const Path older = download_cache_path(core->data_folder, run.job.id);
    // The older name had no part id and stood for the package, so a companion must not take it
    // over. A file under the new name wins, and the rename does not replace one.
    if (part.id == run.job.asset.id && files::kind_of(path) == files::Kind::missing &&
        files::kind_of(older) == files::Kind::file && files::rename_without_replace(older, path))
        return fail("Could not migrate the partial download.");
    if (files::is_link(path)) return fail("A partial download cannot be a link.");

    std::error_code unknown;
    // On an error, such as a missing file, file_size returns the largest possible number, so it
    // has to be set to 0 below.
    std::uint64_t present = std::filesystem::file_size(path, unknown);
    if (unknown) present = 0;
    // A file longer than the part cannot be its beginning, so it is dropped. With an unknown size
    // this cannot be told, and the file is kept for the digest test in fetch_part.
    if (part.size > 0 && present > part.size) {
        if (files::remove(path)) return fail("Could not reset the incomplete download.");
        present = 0;
    }
    // Space is needed just for the rest: 100 bytes with 30 present ask for 70. An unknown size
    // asks for 0, and the minimum keeps the subtraction from wrapping.
    TRY(files::ensure_free_space(folder, part.size - std::min(part.size, present), "the download cache"));
    return std::pair(path, present);
}

}

Result<VerifiedFile> fetch_part(JobRun& run, DownloadPart part) {
    auto [path, present] = TRY(prepare_place(run, part));
    VerifiedFile file{path, std::nullopt};
    // The assignments run from right to left: the size and the present count both become the
    // reused size, which is then added to run.reused. As they are equal, the download below is
    // skipped.
    if (const std::uint64_t reused = present == 0 ? reuse_installed_graphics(run, part, path) : 0)
        run.reused += present = part.size = reused;
    // Without a size, only the digest can tell whether the file is complete. If it is not, the
    // part starts over, as receive learns a size from a full answer and not from a partial one.
    if (part.size == 0 && present > 0) {                      // whole, or to be fetched from its start
        if (files::sha256_file(path, files::until(run.stop)) == part.sha256) part.size = present;
        else present = 0;
    }
    const bool has_earlier_part = present > 0;                // which may have been damaged on this computer
    if (part.size == 0 || present < part.size) {
        TRY(run.tell(Status::downloading, present));
        file.stream = TRY(receive(run, part, path, present));
    }
    TRY(run.tell(Status::verifying, part.size));
    // A stream has its own digest of the file; a file that needed no download is read from the
    // disk.
    auto digest = file.stream ? file.stream->digest() : files::sha256_file(path, files::until(run.stop));
    if (!digest && file.stream) return std::unexpected(std::move(digest.error()));
    if (!digest)
        return fail("Tolvu could not read the downloaded package to verify it. Check Windows Security protection "
                    "history and access to the download folder.");
    if (*digest != part.sha256) {
        if (files::remove(path)) return fail("Could not remove the invalid package.");
        // Damage in the earlier bytes would spoil even a correct remainder, so the part is fetched
        // again after the file is removed. If nothing was there before, the server's own bytes are
        // wrong and the part is rejected.
        if (has_earlier_part) return fetch_part(run, part);
        return fail("SHA-256 mismatch. Package rejected; retry for a fresh download.");
    }
    // Added only after the digest matched, so a failed attempt does not count, and learn_size can
    // build the total on it.
    run.done += part.size;
    return file;
}

// With 500 of 1000 bytes present, "bytes 500-999/1000" passes and "bytes 0-999/1000" does not. A
// missing header fails too, as does an answer that gives "*" for the size.
bool continues(const net::Head& head, std::uint64_t present, std::uint64_t size) {
    const auto range = head.header("content-range").value_or("");
    return range.starts_with(fmt::format("bytes {}-", present)) && range.ends_with(fmt::format("/{}", size));
}

net::Profile download_profile(const Job& job, const DownloadPart& part, std::string_view site) {
    // GitHub's profile is the starting point, and whatever neither branch below changes keeps it.
    net::Profile profile = catalogue::github_download_profile(site);
    const bool is_package = part.id == job.asset.id;
    if (job.game_id == "doukutsu-rs" && !is_package) {        // the game's own data, from its publisher
        profile.head = profile.read = net::Seconds(90);
        profile.most_redirects = 0;
        profile.follows = nullptr;
    } else if (is_package && catalogue::is_official_distribution(job.game_id)) {
        profile.most_redirects = 3;
        // A redirect is followed if its full address equals one of the game's pinned addresses.
        // The pins are captured by value, because the function is called after this one has
        // returned.
        profile.follows = [pins = catalogue::official_pins(job.game_id)](const Address& next) {
            return std::ranges::find(pins, next.text(), &catalogue::OfficialPin::url) != pins.end();
        };
    }
    return profile;
}

}
