/*
 * Downloads a game's packages again, straight into the members of a zip archive, one package after
 * another. For each package a reader hands out bytes as the download window and the speed limit
 * allow, and after a lost connection it asks again from the byte it had reached. The copying loop
 * passes each piece on to the archive while it computes the digest and the CRC. Only a package
 * with the expected digest gets its CRC entered in its member.
 */
#include "backups/publisher_files.h"
#include "base/clock.h"
#include "downloads/fetch.h"
#include "downloads/speed_limit.h"
#include "downloads/waits.h"
#include "net/endpoints.h"
#include "storage/counted_copy.h"
#include <fmt/format.h>
#include <thread>

namespace backups {

using namespace storage;

namespace {

using archive::ZipWriter;

// A package as it comes from its publisher, as fast as the player lets downloads run. While he lets none run, or plays,
// the connection is let go of: no server waits for an evening.
class Package {
public:
    // The job's part, the store, the client, the progress and `go_on` are kept as references, so
    // they all have to outlive the package.
    Package(const downloads::Job& job, const downloads::DownloadPart& part, Store& store, net::Client& client,
            GameWork& told, const files::GoOn& go_on)
        : part(part), profile(downloads::download_profile(job, part, client.endpoints().site)), store(store),
          client(client), work(told.progress()), go_on(go_on) {}

    // The copying loop understands only a count or nothing, so the reason is put aside in
    // `refusal`, where `fetch_publisher_files` looks for it first.
    std::optional<std::size_t> read(std::span<std::byte> into) {
        auto count = receive(into);
        if (count) return *count;
        refusal = std::move(count.error());
        return std::nullopt;
    }

    std::optional<Error> refusal;                             // why no more came

private:
    Result<std::size_t> receive(std::span<std::byte> into) {
        while (received < part.size) {
            // `wait` returns without an error only when `answer` is open and the limit's delay has
            // passed, so the stream can be read right after it.
            Throttle& limit = *TRY(wait());
            if (const auto count = answer->read(into)) {
                received += *count;
                // Bytes are charged to the limit after they came; the turn given for them decides
                // how long the next `wait` sleeps.
                turn = limit.passed(*count);
                // Each break gets a full minute of its own, because bytes that arrive end the
                // previous count.
                lost_at.reset();
                return *count;
            }
            TRY(lose());
        }
        return 0;
    }

    // Until the next bytes may come.
    Result<Throttle*> wait() {
        // Every round asks `go_on` and the download window again, so a cancelled job or a closed
        // window is noticed after one nap at the latest, unless a request is just being opened.
        while (true) {
            TRY(go_on(0));
            const auto limit = require_download_window(store);
            work.is_waiting = !limit;
            if (!limit) {
                // Forgetting the loss as well keeps the time spent waiting for a window out of the
                // minute that `lose` allows.
                answer.reset(), lost_at.reset();
                std::this_thread::sleep_for(longest_nap);
            } else if (!answer) {
                TRY(ask());
            } else {
                const net::Seconds delay = (*limit)->delay(turn);
                if (delay.count() <= 0) return limit;
                // A delay of three seconds is slept in pieces of 200 ms, with the checks above
                // made between them.
                std::this_thread::sleep_for(std::min<net::Seconds>(delay, longest_nap));
            }
        }
    }

    Result<> ask() {
        net::Request request{.address = part.url, .stop = work.cancel.get_token()};
        if (received > 0) request.headers = {{"Range", fmt::format("bytes={}-", received)}};
        auto opened = client.open(profile, std::move(request));
        TRY(go_on(0));                                        // who stopped it is told so
        if (!opened) return lose();
        const net::Head& head = opened->head();
        // With 1000 bytes received, the request asks for `bytes=1000-` and needs status 206. A
        // plain 200 would send the file from its start, and those bytes would land behind the
        // first 1000 in the archive.
        if (received > 0 && (head.status != 206 || !downloads::continues(head, received, part.size)))
            return not_downloaded;
        if (received == 0 && (head.status != 200 || !head.may_have(part.size)))
            return fail("The publisher returned a different file or size.");
        answer = std::move(*opened);
        return {};
    }

    // A connection that breaks mostly comes back, and after an evening the network may need a moment.
    Result<> lose() {
        answer.reset();
        if (!lost_at) lost_at = steady_now();
        // A package that has not begun fails at once. One that has begun may be tried again until
        // a minute has passed since the first loss, with a nap between attempts.
        if (received == 0 || steady_now() > *lost_at + std::chrono::minutes(1)) return not_downloaded;
        std::this_thread::sleep_for(longest_nap);
        return {};
    }

    static constexpr std::chrono::milliseconds longest_nap{200};
    const std::unexpected<Error> not_downloaded = fail("The approved publisher archive could not be downloaded.");
    const downloads::DownloadPart& part;
    const net::Profile profile;
    Store& store;
    net::Client& client;
    WorkProgress& work;
    const files::GoOn& go_on;
    std::optional<net::Stream> answer;
    std::uint64_t received = 0;
    std::optional<std::chrono::steady_clock::time_point> lost_at;             // nothing has come since
    std::uint64_t turn = 0;                                   // below the speed limit
};

}

// The store is locked only for this look, not while bytes travel, so the answer may be outdated
// soon and `Package` asks again before every read.
Result<Throttle*> require_download_window(Store& store) {
    const auto core = TRY(store.lock());
    if (downloads::why_nothing_comes(*core))
        return fail("Portable backup needs an active download window to retrieve the reviewed publisher files.");
    return &downloads::speed_limit(*core);
}

// `members` needs one entry for each download part, in the order of `job_download_parts`; the
// iterator moves on in step with the parts and is not compared with the end.
Result<> fetch_publisher_files(const ZipWriter& archive, const std::vector<ZipWriter::Member*>& members,
                               const downloads::Job& job, Store& store, net::Client& client, GameWork& told,
                               const files::GoOn& go_on) {
    auto member = members.begin();
    for (auto& part : downloads::job_download_parts(job)) {
        Package package(job, part, store, client, told, go_on);
        const auto read = [&](std::span<std::byte> into) { return package.read(into); };
        const auto write = [&](std::uint64_t offset, std::span<const std::byte> piece) {
            return archive.fill(**member, offset, piece);
        };
        const auto copied = copy_counted(read, part.size, write, go_on);
        // This comes before the copy's result is looked at, so that a cancelled job is reported as
        // cancelled and not as a failed download.
        TRY(go_on(0));
        if (!copied) return std::unexpected(package.refusal.value_or(copied.error()));
        if (copied->sha256 != part.sha256) return fail("A portable backup file failed SHA-256 verification.");
        (*member++)->crc = copied->crc;
    }
    return {};
}

}
