/*
 * Fetches a game's packages from their publisher again and streams them straight into a portable
 * backup. Each read first waits for the player's settings to allow it; when they do not, the
 * connection is dropped and later taken up at the byte where it stopped. A package counts only
 * when its whole content matches the expected SHA-256, and its CRC-32 then goes to the archive's
 * writer.
 */
#include "backups/publisher_files.h"
#include "base/throttle.h"
#include "downloads/fetch.h"
#include "downloads/updates.h"
#include "net/endpoints.h"
#include "preferences/document.h"
#include "preferences/download_window.h"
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
    // Part, store, client, `told` and `go_on` are kept by reference and must outlive the package.
    Package(const downloads::Job& job, const downloads::DownloadPart& part, Store& store, net::Client& client,
            GameWork& told, const files::GoOn& go_on)
        : part(part), profile(downloads::download_profile(job, part, client.endpoints().site)), store(store),
          client(client), work(told.progress()), go_on(go_on) {}

    // Waits until the next bytes may come.
    Result<> wait() {
        while (true) {
            TRY(go_on(0));
            // A failure here means only "not now": it sets the waiting mark and the loop goes on.
            // The settings are read anew each round, so a changed limit takes effect during a
            // download.
            const auto limit = require_download_window(store);
            work.is_waiting = !limit;
            if (limit) throttle.limit_to(*limit);
            else answer.reset(), throttle = {};
            const net::Seconds delay = limit ? throttle.delay() : longest_nap;
            // A closed window always gives a delay, so a new connection is asked for only while
            // downloads may run.
            if (delay.count() <= 0) return answer ? Result<>() : ask();
            // Naps are at most 100 ms long, so that a stop or a change of settings is noticed
            // soon.
            std::this_thread::sleep_for(std::min<net::Seconds>(delay, longest_nap));
        }
    }

    std::optional<std::size_t> read(std::span<std::byte> into) {
        // The caller of `read` sees only that no bytes came; the reason is left in `refusal` for
        // it.
        if (auto ready = wait(); !ready) return refusal = std::move(ready.error()), std::nullopt;
        const auto count = answer->read(into);
        if (!count) return std::nullopt;
        received += *count;
        throttle.passed(*count);
        return *count;
    }

    std::optional<Error> refusal;                             // why no more came, where that is known

private:
    static constexpr std::chrono::milliseconds longest_nap{100};

    Result<> ask() {
        net::Request request{.address = part.url, .stop = work.cancel.get_token()};
        // After 5,000 bytes the request says "bytes=5000-", which begins at the first byte still
        // missing.
        if (received > 0) request.headers = {{"Range", fmt::format("bytes={}-", received)}};
        auto opened = client.open(profile, std::move(request));
        TRY(go_on(0));                                        // who stopped it is told so
        if (!opened) return fail("The approved publisher archive could not be downloaded.");
        const net::Head& head = opened->head();
        // A resumed download must be answered with 206 and continue at the right byte. A 200 would
        // start the file over, and its first bytes would land in the middle of the member.
        if (received > 0 ? head.status != 206 || !downloads::continues(head, received, part.size)
                         : head.status != 200 || !head.may_have(part.size))
            return fail("The publisher returned a different file or size.");
        answer = std::move(*opened);
        return {};
    }

    const downloads::DownloadPart& part;
    const net::Profile profile;
    Store& store;
    net::Client& client;
    Work& work;
    const files::GoOn& go_on;
    std::optional<net::Stream> answer;
    std::uint64_t received = 0;
    Throttle throttle;
};

}

// The store is locked only until this returns, so a package that naps between two calls does not
// hold up others.
Result<std::uint32_t> require_download_window(Store& store) {
    const auto core = TRY(store.lock());
    const auto& settings = core->preferences->document().settings;
    if (settings.offline || !preferences::is_download_window_open(settings) ||
        downloads::downloads_pause_for_play(*core))
        return fail("Portable backup needs an active download window to retrieve the reviewed publisher files.");
    return settings.download_limit_kib;
}

Result<> add_publisher_files(ZipWriter& archive, const downloads::Job& job, Store& store, net::Client& client,
                             GameWork& told, const files::GoOn& go_on) {
    // Asked once before anything starts: a backup begun outside the download window fails at once,
    // while one already under way waits.
    TRY(require_download_window(store));
    int index = 0;
    for (auto& part : downloads::job_download_parts(job)) {
        Package package(job, part, store, client, told, go_on);
        // The connection is opened before the archive reserves room, so a part that cannot be
        // fetched adds no member.
        TRY(package.wait());
        ZipWriter::Member& member = archive.add(fmt::format("publisher/{}", index++), part.size);
        const auto read = [&](std::span<std::byte> into) { return package.read(into); };
        const auto write = [&](std::uint64_t offset, std::span<const std::byte> piece) {
            return archive.fill(member, offset, piece);
        };
        const auto copied = copy_counted(read, part.size, write, go_on);
        // Asked before the copy's own result, so that a stop is reported as a stop and not as a
        // failed download.
        TRY(go_on(0));
        if (!copied) return std::unexpected(package.refusal.value_or(copied.error()));
        if (copied->sha256 != part.sha256) return fail("A portable backup file failed SHA-256 verification.");
        // `finish` writes this into the headers, so it must be set before then.
        member.crc = copied->crc;
    }
    return {};
}

}
