/*
 * Downloads, checks and removes whole copies of media files. save_media_copy() enters the file in
 * `copies`, and fetch_copy() reserves its room, gets one section after the other and has the whole
 * verified. A cancel goes through `copies`, and the download looks at its stop token before each
 * section. The cache is locked anew for each step, not for the whole download.
 */
#include "base/text.h"
#include "media/running_copies.h"
#include "media/service.h"

// Copies that the player keeps, so that they show without the network.
namespace media {

constinit const json::Record CopyStatus::table = {"CopyStatus", json::strict, {
    json::beside(&CopyStatus::copy),
    json::required("transport", &CopyStatus::transport),
    json::required("downloading", &CopyStatus::downloading)}};

Result<CopyStatus> Service::media_copy_status(const std::string& sha256) {
    const Asset asset = TRY(find_reviewed_asset(sha256));
    CopyStatus status = {.copy = TRY(cache.lock())->copy_state(asset), .downloading = copies.has(sha256)};
    const auto known = transports.read([&](auto& records) {
        const auto record = records.find(sha256);
        return record == records.end() ? std::nullopt : std::optional(record->second);
    });
    // Without a record for this file, the mode follows from the offline switch alone.
    if (known && *known) status.transport = **known;
    else status.transport.mode = is_offline() ? Mode::cached : Mode::idle;
    return status;
}

Result<CopyStatus> Service::save_media_copy(const std::string& sha256, const Progress& progress) {
    if (is_offline()) return fail("Turn off offline mode before downloading public media.");
    const Asset asset = TRY(find_reviewed_asset(sha256));
    // Read before the fetch, which sets the mark itself: a failure must take back only a mark that
    // was not there before.
    const bool was_kept = TRY(cache.lock())->copy_state(asset).kept;
    const std::stop_token stop = TRY(copies.begin(sha256));
    // Ends the entry on every way out. It is made after begin() has succeeded, so a refused begin
    // does not end an entry that another call made for the same hash.
    struct End {
        RunningCopies& copies;
        const std::string& sha256;
        ~End() { copies.end(sha256); }
    } end{copies, sha256};

    auto saved = fetch_copy(asset, progress, stop);
    // The status was made while the entry still stood in `copies`, so the flag is put right by
    // hand.
    if (saved) saved->downloading = false;
    else if (!was_kept)
        if (auto held = cache.lock()) (void)(*held)->release_copy(sha256);
    return saved;
}

constexpr const char* unverified = "The complete offline media copy could not be verified. Retry the download.";

Result<CopyStatus> Service::fetch_copy(const Asset& asset, const Progress& progress, const std::stop_token& stop) {
    if (TRY(confirm_media_transport(asset, Ask::always)) != Mode::network)
        return fail("Reconnect to confirm this public media before keeping a new offline copy.");
    // Done before the first section, so that a lack of room shows before anything is fetched and
    // other files cannot take the room meanwhile.
    TRY(TRY(cache.lock())->keep_copy(asset.sha256));
    for (std::uint64_t number = 0; number < section_count(asset.size_bytes); ++number) {
        if (stop.stop_requested())
            return fail("Offline media download cancelled. Partial chunks remain available to resume.");
        TRY(media_section(asset, number, true, stop));
        const CopyStatus status = TRY(media_copy_status(asset.sha256));
        // A section can be fetched and yet not be stored. After a stop this test is passed over,
        // so that the next round can answer that the download was cancelled.
        if (!TRY(cache.lock())->has_chunk(asset, number) && !stop.stop_requested())       // on a full disk, say
            return fail(status.transport.warning.value_or(unverified));
        progress(status);
    }
    if (!complete_copy_verified(asset)) return fail(unverified);
    // Recorded first, so that the status answered below is made with it.
    record_transport(asset.sha256, Mode::network);
    return media_copy_status(asset.sha256);
}

Result<> Service::cancel_media_download(const std::string& sha256) {
    if (!is_sha256_text(sha256)) return fail("Choose a valid media download.");
    return copies.stop(sha256);
}

Result<> Service::remove_media_copy(const std::string& sha256) {
    // Asks a running download to stop before its sections are deleted, or it would go on fetching
    // them.
    TRY(cancel_media_download(sha256));
    return TRY(cache.lock())->remove_copy(sha256);
}

Result<> Service::release_media_copy(const std::string& sha256) {
    if (!is_sha256_text(sha256)) return fail("Choose a valid media copy.");
    return TRY(cache.lock())->release_copy(sha256);
}

Result<> Service::clear_media_cache() {
    copies.stop_all();
    return TRY(cache.lock())->reset_media_cache();
}

Result<CacheSummary> Service::media_cache_summary() {
    return cache.read([](const Cache& cache) { return cache.cache_summary(); });
}

}
