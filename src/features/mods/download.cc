/*
 * Fetches reviewed mod archives into memory, giving way to the player's settings and to game
 * downloads. download_mod_archive reads in pieces and before each one asks again whether mods may
 * download, and at what speed. It bounds hosts, redirects and size but leaves the content to its
 * callers, such as download_single_nrm_package, which turns the archive into a verified payload.
 */
#include "mods/download.h"
#include "catalogue/mod_adapters.h"
#include "downloads/fetch_offer.h"
#include "downloads/speed_limit.h"
#include "downloads/waits.h"
#include "mod_folder/records.h"
#include <algorithm>
#include <fmt/format.h>

namespace mods {
namespace {

constexpr const char* interrupted = "The mod download was interrupted.";

// The lock lasts only for the question, while the throttle is used after it is released, so the
// throttle must not go away before the download ends.
Result<Throttle*> mod_download_allowance(Store& store) {
    const auto core = TRY(store.lock());
    TRY(ensure_mod_downloads_allowed(*core));
    return &downloads::speed_limit(*core);
}

}

bool mod_downloads_allowed_now(const Core& core) {
    return !downloads::why_nothing_comes(core) &&
           std::ranges::none_of(core.downloads->jobs(), downloads::goes_on, &downloads::Job::status);
}

Result<> ensure_mod_downloads_allowed(const Core& core) {
    if (!mod_downloads_allowed_now(core)) return fail(fmt::format("Mod {}", mod_folder::paused_by_settings));
    return {};
}

Result<std::string> download_mod_archive(const Download& download, const std::string& url, std::uint64_t size) {
    // At most 16 MiB, or 16777216 bytes. This has to come before the buffer below, which is
    // allocated in full from this number.
    if (size == 0 || size > 16 << 20) return fail("The mod archive exceeds its reviewed download budget.");
    // The client's own size limit is off because the loop below counts the bytes itself.
    const net::Profile profile{
        .head = net::Seconds(3600), .read = net::Seconds(3600), .largest_answer = net::no_limit,
        .agent = agent(" source-mod install", "Tolvu/"), .most_redirects = 3,
        .follows = [&](const Address& next) { return leads_to(next, download.hosts.downloads); }};
    auto answer = download.client.open(profile, {.address = url, .stop = download.stop});
    if (!answer) return fail("The mod download could not start.");
    if (!answer->head().good() || !answer->head().may_have(size))
        return fail("The mod download changed. Refresh its release before retrying.");

    std::string archive(size + 1, '\0');                      // one byte more shows that there is more
    const auto room = std::as_writable_bytes(std::span(archive));
    std::size_t done = 0;
    const auto allowance = [&] { return mod_download_allowance(download.store); };
    for (std::uint64_t turn = 0;;) {
        Throttle& limit = *TRY(downloads::wait_for_turn(turn, allowance, download.stop, interrupted));
        // For a size of 40000 the buffer has 40001 bytes: the first read may take 32768, the next
        // at most 7233. At least one byte of room is left before each read, so a count of 0 means
        // the end of the answer and not a full buffer.
        const auto count = answer->read(room.subspan(done, std::min<std::size_t>(room.size() - done, 32'768)));
        if (!count) return fail(interrupted);
        if (*count == 0) break;
        done += *count;
        if (done > size) return fail("The mod download exceeded its reviewed size.", downloads::not_as_offered);
        turn = limit.passed(*count);
    }
    // An answer that ended early also arrives here and gives a shorter archive.
    archive.resize(done);
    return archive;
}

Result<std::string> download_single_nrm_package(const Download& download, const Package& package) {
    if (package.archive_bytes > 8 << 20) return fail("Single-NRM mods retain their 8 MiB download limit.");
    const auto* adapter = TRY(catalogue::adapter_for_kind(package.kind));
    const std::string archive = TRY(download_mod_archive(download, package.archive_url, package.archive_bytes));
    auto payload = mod_formats::verify_mod_download(package, archive, adapter->mod_game_id);
    // The code tells content that fails the check from a transfer that merely broke off, which
    // gets no such code.
    if (!payload) payload.error().code = downloads::not_as_offered;
    return payload;
}

}
