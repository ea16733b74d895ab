/*
 * Builds the newer OpenTTD package from stretches of a kept older one, and fetches just the gaps
 * between them with HTTP range requests. keep_base_package puts the older package aside, and
 * build_from_kept_package later checks it, lets an Assembly write a scratch file from front to
 * back, and compares the digest of the whole with the part's. Giving up is an ordinary answer,
 * empty or false, after which the part can be fetched as usual. Errors pass through only when the
 * job itself may not go on or the store cannot be used.
 */
#include "downloads/openttd_delta.h"
#include "catalogue/documents.h"
#include "downloads/pace.h"
#include "files/guards.h"
#include "files/ordinary_file.h"
#include "json/table.h"
#include "net/endpoints.h"
#include "storage/unfinished.h"
#include <algorithm>
#include <fmt/format.h>

namespace downloads {

constinit const json::Record DeltaPlan::Package::table = {"Package", json::lenient, {
    json::required("version", &Package::version),
    json::required("bytes", &Package::bytes),
    json::required("sha256", &Package::sha256)}};

constinit const json::Record DeltaPlan::Reused::table = {"Reused", json::lenient, {
    json::required("targetOffset", &Reused::target_offset),
    json::required("baseOffset", &Reused::base_offset),
    json::required("bytes", &Reused::bytes)}};

constinit const json::Record DeltaPlan::table = {"DeltaPlan", json::lenient, {
    json::required("base", &DeltaPlan::base),
    json::required("target", &DeltaPlan::target),
    json::required("reused", &DeltaPlan::reused)}};

namespace {

constexpr std::size_t most_stretches = 16, piece = 65'536;

// Subtracts and does not add, because a sum could overflow: offset 10 with 2^64 - 1 bytes would
// wrap to 9 and seem to fit into 20.
bool lies_within(std::uint64_t offset, std::uint64_t bytes, std::uint64_t size) {
    return offset <= size && bytes <= size - offset;
}

// One attempt. Its steps answer false when it has to be given up, and refuse when the job ends.
class Assembly {
public:
    Assembly(JobRun& run, const DownloadPart& part, files::File base, files::File target)
        : run(run), part(part), base(std::move(base)), target(std::move(target)) {}

    // Needs a plan that is_usable accepts. For a part of 100 bytes with one stretch of 30 at 40,
    // it fetches 0 to 39, copies 30 bytes from the base, then fetches 70 to 99; reused() is then
    // 100 - 70 = 30.
    Result<bool> put_together(const DeltaPlan& plan) {
        for (const DeltaPlan::Reused& stretch : plan.reused)
            if (!TRY(fetch_until(stretch.target_offset)) || !copy(stretch)) return false;
        return TRY(fetch_until(part.size)) && !target.flush();
    }
    // Right only after put_together has answered true: before that, bytes still missing would
    // count as reused.
    std::uint64_t reused() const { return part.size - fetched; }

private:
    // Appends the server's bytes from position up to, but without, end. Ranges in HTTP include
    // their last byte, hence end - 1 in the header.
    Result<bool> fetch_until(std::uint64_t end) {
        // Two stretches may touch, or one may begin at 0. There is no gap then, and a range for it
        // would end before it begins.
        if (position == end) return true;
        const std::uint64_t first = position;
        auto answer = run.client.open(download_profile(run.job, part, run.client.endpoints().site),
                                      {.address = part.url,
                                       .headers = {{"Range", fmt::format("bytes={}-{}", first, end - 1)},
                                                   {"Accept-Encoding", "identity"}},
                                       .stop = run.stop});
        // A server that ignores the range would send the file from its first byte, which would
        // land at the wrong place in the target.
        if (!answer || !is_range(answer->head(), first, end)) return false;
        while (true) {
            const auto count = answer->read(buffer);
            // An answer longer than was asked for is given up before any of the surplus is
            // written.
            if (!count || *count > end - position) return false;
            if (*count == 0) return position == end;
            if (target.write(std::span(buffer).first(*count))) return false;
            position += *count;
            fetched += *count;
            // The one step in this loop that refuses: pace reports to the queue and learns there
            // whether the job may go on.
            TRY(pace.received(*count));
        }
    }

    bool is_range(const net::Head& head, std::uint64_t first, std::uint64_t end) const {
        return head.status == 206 &&
               head.header("content-range") == fmt::format("bytes {}-{}/{}", first, end - 1, part.size) &&
               head.may_have(end - first);
    }

    // The target is written in sequence, so this has to follow the fetch_until that ended at the
    // stretch's target offset. A short read gives the attempt up, since the piece would otherwise
    // hold old bytes of the buffer.
    bool copy(const DeltaPlan::Reused& stretch) {
        for (std::uint64_t done = 0; done < stretch.bytes;) {
            const auto room = std::span(buffer).first(std::min<std::uint64_t>(piece, stretch.bytes - done));
            const auto count = base.read_at(stretch.base_offset + done, room);
            if (!count || *count != room.size() || target.write(room)) return false;
            done += room.size();
        }
        position += stretch.bytes;
        // Counts as present for the progress, but not for the speed or the player's limit.
        pace.had_already(stretch.bytes);
        return true;
    }

    JobRun& run;
    const DownloadPart& part;
    files::File base, target;
    Pace pace{run, 0};
    std::uint64_t position = 0, fetched = 0;
    std::array<std::byte, piece> buffer;
};

std::optional<files::File> open_base_package(const DeltaPlan& plan, const Path& path, const JobRun& run) {
    auto file = files::open_ordinary_file(path);
    // The size is compared first, since it is cheap; the digest needs the whole file to be read.
    if (!file || file->size() != plan.base.bytes) return std::nullopt;
    if (files::sha256_file(path, files::until(run.stop)) != plan.base.sha256) return std::nullopt;
    return std::move(*file);
}

// Version, size and digest must all agree, so a package published anew under the same version does
// not match the plan.
bool is_package(const DeltaPlan::Package& package, const Job& job) {
    return job.game_id == "openttd" && job.release.tag == package.version && job.asset.size == package.bytes &&
           job.asset.sha256 == package.sha256;
}

}

bool is_usable(const DeltaPlan& plan) {
    std::uint64_t end = 0;
    for (auto& [target_offset, base_offset, bytes] : plan.reused) {
        // Stretches must not be empty, must follow each other without overlap and must lie within
        // both packages. After one at 40 with 30 bytes, the next may begin at 70 but not at 69.
        if (bytes == 0 || target_offset < end || !lies_within(base_offset, bytes, plan.base.bytes) ||
            !lies_within(target_offset, bytes, plan.target.bytes))
            return false;
        end = target_offset + bytes;
    }
    return !plan.reused.empty() && plan.reused.size() <= most_stretches;
}

const DeltaPlan* openttd_delta_plan() {
    // Read once for the whole run of the program; the pointer stays valid because the document is
    // static.
    static const auto read_once = catalogue::read_document<std::optional<DeltaPlan>>(
        "openttd-delta.json", "Invalid reviewed OpenTTD delta plan");
    return read_once && is_usable(*read_once) ? &*read_once : nullptr;
}

void keep_base_package(const DeltaPlan* plan, const Job& job, const Path& package) {
    // Moves the package away from its path, so it is to be called when nobody needs it there any
    // more. A failed move is ignored: the next version is then fetched whole.
    if (!plan || !is_package(plan->base, job)) return;
    const Path folder = package.parent_path();
    if (!files::check_library_folder(folder)) return;
    (void)files::rename_without_replace(package, folder / openttd_base_package);
}

Result<std::optional<VerifiedFile>> build_from_kept_package(const DeltaPlan* plan, JobRun& run,
                                                            const DownloadPart& part) {
    constexpr std::nullopt_t give_up = std::nullopt;
    if (!plan || !is_package(plan->target, run.job) || part.id != run.job.asset.id) return give_up;
    Path data_folder = TRY(run.store.read([](const Core& core) { return core.data_folder; }));
    const Path path = part_path(data_folder, run.job, part), folder = path.parent_path();
    if (files::kind_of(path) != files::Kind::missing) return give_up;
    auto base = open_base_package(*plan, folder / openttd_base_package, run);
    // Each step turns into a failure when the one before it failed, so the single check of target
    // below covers the base, the scratch name and the new file.
    const auto temporary = base ? storage::Scratch::reserve(run.store, folder, "openttd-delta-") : fail("");
    auto target = temporary ? files::create(temporary->path, true) : std::unexpected(files::Failure());
    if (!target || !files::ensure_free_space(folder, part.size, "the download cache")) return give_up;

    Assembly assembly(run, part, std::move(*base), std::move(*target));
    if (!TRY(assembly.put_together(*plan))) return give_up;
    if (files::sha256_file(temporary->path, files::until(run.stop)) != part.sha256) return give_up;
    // Has to come before run.done grows, as tell adds the two: afterwards the part would be
    // counted twice.
    TRY(run.tell(Status::verifying, part.size));
    // The file gets the part's name only after its digest was found right, and without replacing a
    // file that appeared there meanwhile.
    if (files::rename_without_replace(temporary->path, path)) return give_up;
    run.done += part.size;
    run.reused += assembly.reused();
    return VerifiedFile{path, std::nullopt};
}

}
