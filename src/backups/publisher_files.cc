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

// Reads the answer as fast as the player lets downloads run. Nothing comes any more once he does not.
class PacedAnswer {
public:
    PacedAnswer(net::Stream& answer, Store& store, const files::GoOn& go_on)
        : answer(answer), store(store), go_on(go_on) {}

    std::optional<std::size_t> operator()(std::span<std::byte> into) {
        while (true) {
            const auto limit = require_download_window(store);
            if (!limit || !go_on(0)) return std::nullopt;
            throttle.limit_to(*limit);
            const auto delay = throttle.delay();
            if (delay.count() <= 0) break;
            std::this_thread::sleep_for(std::min<net::Seconds>(delay, std::chrono::milliseconds(100)));
        }
        const auto count = answer.read(into);
        if (!count) return std::nullopt;
        throttle.passed(*count);
        return *count;
    }

private:
    net::Stream& answer;
    Store& store;
    const files::GoOn& go_on;
    Throttle throttle;
};

bool is_announced(const net::Head& head, std::uint64_t size) {
    return head.status == 200 && head.may_have(size);
}

}

Result<std::uint32_t> require_download_window(Store& store) {
    const auto core = TRY(store.lock());
    const auto& settings = core->preferences->document().settings;
    if (settings.offline || !preferences::is_download_window_open(settings) ||
        downloads::downloads_pause_for_play(*core))
        return fail("Portable backup needs an active download window to retrieve the reviewed publisher files.");
    return settings.download_limit_kib;
}

Result<> add_publisher_files(ZipWriter& archive, const downloads::Job& job, Store& store, net::Client& client,
                             std::stop_token stop, const files::GoOn& go_on) {
    int index = 0;
    for (auto& part : downloads::job_download_parts(job)) {
        TRY(require_download_window(store));
        auto answer = client.open(downloads::download_profile(job, part, client.endpoints().site),
                                  {.address = part.url, .stop = stop});
        TRY(go_on(0));
        if (!answer) return fail("The approved publisher archive could not be downloaded.");
        if (!is_announced(answer->head(), part.size))
            return fail("The publisher returned a different file or size.");
        ZipWriter::Member& member = archive.add(fmt::format("publisher/{}", index++), part.size);
        const auto write = [&](std::uint64_t offset, std::span<const std::byte> piece) {
            return archive.fill(member, offset, piece);
        };
        const auto copied = copy_counted(PacedAnswer(*answer, store, go_on), part.size, write, go_on);
        TRY(go_on(0));                                        // who stopped it is told so
        if (!copied) return std::unexpected(copied.error());
        if (copied->sha256 != part.sha256) return fail("A portable backup file failed SHA-256 verification.");
        member.crc = copied->crc;
    }
    return {};
}

}
