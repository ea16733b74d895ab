/*
 * Brings a listing's pack from the service to the place from which the game loads it.
 * `install_pack` looks at the slot, downloads what is not staged yet and hands over to `activate`,
 * which asks the service again, checks the pack against the other mods and completes the change.
 * The slot's receipt and its incoming file carry the state from one call to the next, so a
 * download that broke off can go on. The game is guarded for single steps and not during the
 * transfer, so each such step checks it anew.
 */
#include "workshop/install.h"
#include "base/digest.h"
#include "base/text.h"
#include "json/read.h"
#include "service/requests.h"
#include "workshop/compatibility.h"
#include "workshop/guards.h"

namespace workshop {

using namespace mod_folder;

namespace {

// The service's answer on a listing.
struct ListingAnswer {
    std::string listing_id, storefront_publication_id;
    std::optional<Manifest> current;
    static const json::Record table;
};
constinit const json::Record ListingAnswer::table = {"Subscription", json::lenient, {
    json::required("listingId", &ListingAnswer::listing_id),
    json::required("storefrontPublicationId", &ListingAnswer::storefront_publication_id),
    json::required("current", &ListingAnswer::current)}};

std::unexpected<Error> not_as_reviewed() {
    return fail("The Workshop download did not match its reviewed size and SHA-256.", downloads::not_as_offered);
}

std::optional<std::string> restored(const PackInstall& install) {
    return install.restores ? std::optional(install.plan.pack.publication_id) : std::nullopt;
}

// Whether the beginning of this very archive has arrived.
Result<bool> was_cut_off(const PackSlot& slot, const Pack& pack) {
    const auto change = TRY(slot.receipt()).pending;
    // A change for another pack, one that is ready, or one with a file in the retired place is not
    // a broken download; `inspect` judges those.
    if (!change || change->next != pack || change->ready || TRY(inspect_file(slot.retired()))) return false;
    const auto arrived = TRY(inspect_file(slot.incoming()));
    // A file of full length counts too: with 1,000 of 1,000 bytes there, `download_pack` skips the
    // transfer and goes straight to the check of the content.
    return arrived && *arrived <= pack.archive_bytes;
}

Result<PackState> look_at_slot(const PackSlot& slot, const PackInstall& install) {
    const auto guard = TRY(acquire_workshop_download_guard(install.store, install.game));
    TRY(validate_pack(install.plan.pack));
    // Answering `missing` leads `install_pack` into `download_pack`, which goes on from the bytes
    // that are there.
    if (TRY(was_cut_off(slot, install.plan.pack))) return PackState::missing;
    return slot.inspect(install.plan.pack);
}

// What arrived would keep a full disk full, and could not go on there.
std::unexpected<Error> give_back(const Path& incoming) {
    (void)files::remove(incoming);
    return fail(change_unfinished);
}

// False when the store sends more than the pack has. What arrived stays when the download breaks off.
Result<bool> receive(PackDownload& download, const Path& incoming, const Pack& pack) {
    const auto unfinished = fail(change_unfinished);
    // Where the download really starts decides this, and `position` counts from there too, so it
    // is the length of the whole file and not of this transfer.
    auto file = download.start() > 0 ? files::append(incoming) : files::create(incoming, false);
    if (!file) return unfinished;
    std::vector<std::byte> buffer(65'536);
    for (std::uint64_t position = download.start();;) {
        const auto count = download.read(buffer);
        if (!count) return unfinished;
        if (*count == 0) break;
        position += *count;
        // Tested before the write, so the file does not outgrow the pack. Of a pack with 100,000
        // bytes, a first block of 65,536 is written; another of 40,000 would make 105,536 and is
        // not.
        if (position > pack.archive_bytes) return false;
        if (file->write(std::span(buffer).first(*count))) return give_back(incoming);
    }
    if (file->flush()) return give_back(incoming);
    return true;
}

// Answers what the service wants to be told of the finished download.
Result<std::optional<std::string>> download_pack(const PackSlot& slot, const PackRequest& request,
                                                 const WorkshopGame& game) {
    const Pack& pack = request.pack;
    const Receipt receipt = TRY(slot.receipt());
    std::uint64_t present = 0;
    if (receipt.pending) {                                    // it was cut off
        if (TRY(slot.has_own_file(receipt)) && !receipt.pending->retire_owned) return fail(files_conflict);
        present = TRY(inspect_file(slot.incoming())).value_or(0);
    }
    // Only the rest needs room: with 400 of 1,000 bytes present, 600. The minimum keeps the
    // unsigned difference from wrapping when the file is longer than the pack.
    TRY(slot.ensure_room(pack.archive_bytes - std::min(present, pack.archive_bytes)));
    if (!receipt.pending) TRY(slot.announce(pack));
    std::optional<std::string> report;
    // Both stay true when no transfer is needed, because then the whole file is from an earlier
    // call.
    bool is_whole = true, has_earlier_part = true;            // which may have been damaged on this computer
    if (present < pack.archive_bytes) {
        auto download = TRY(PackDownload::open(request, present));
        has_earlier_part = download.start() > 0;
        is_whole = TRY(receive(download, slot.incoming(), pack));
        report = download.receipt();
    }
    if (!is_whole || !TRY(file_matches_pack(slot.incoming(), pack))) {
        TRY(slot.settle_change());                            // the next download starts anew
        // Bytes from an earlier call may be what spoils the archive, so it is fetched once more
        // from nothing. That download starts at 0, so a second mismatch is refused and the
        // recursion ends.
        return has_earlier_part ? download_pack(slot, request, game) : not_as_reviewed();
    }
    // The transfer may have taken long, so the game is checked again before the archive counts as
    // ready.
    const auto guard = TRY(acquire_workshop_download_guard(request.store, game));
    TRY(slot.mark_ready());
    return report;
}

Result<Pack> activate(const PackSlot& slot, const PackInstall& install) {
    const auto plan = TRY(fetch_current_publication(install.client, install.stop, install.listing_id,
                                                    restored(install)));
    if (!plan) return fail("There is no downloadable Workshop version right now.");
    // The service may have changed its mind since the player saw the plan. The comparison covers
    // the storefront's publication as well as the pack, and any difference ends the install.
    if (*plan != install.plan) return publication_changed();
    const auto activation = TRY(slot.lock_activation());      // not while the service is asked: other mods come and go
    const bool is_repair = TRY(slot.is_repaired_by(plan->pack));
    const Judged judged = TRY(check_pack_compatibility(
        {.staged = slot.incoming(),
         .pack_file = slot.pack_file(),
         .overlap_scope = plan->storefront_publication_id,
         .pack = plan->pack,
         .accepted_overlap = install.accepted_overlap,
         .is_repair = is_repair,
         .game_id = std::string(workshop_mod_game),
         .installed_version = [&] { return verified_game_version(install.game); }}));
    // The guard comes after the check of the other mods, and `ensure_unchanged` runs under it, so
    // that what was judged is still what is there when the pack goes live.
    const auto guard = TRY(acquire_workshop_download_guard(install.store, install.game));
    TRY(judged.ensure_unchanged());
    // The last moment at which a stop counts. Then comes the caller's step, whose failure still
    // prevents the change, and directly after it the change itself.
    if (install.stop.stop_requested()) return fail(change_unfinished);
    if (install.before_it_goes_live) TRY(install.before_it_goes_live());
    return slot.complete_change(plan->pack);
}

}

Result<std::optional<PublicationPlan>> fetch_current_publication(net::Client& client, std::stop_token stop,
                                                                 const std::string& listing_id,
                                                                 const std::optional<std::string>& restored) {
    service::Request request =
        restored ? service::Request{"workshop-rollback-release", json::Object{{"publicationId", *restored}}}
                 : service::Request{"workshop-subscription", json::Object{{"listingId", listing_id}}};
    request.stop = std::move(stop);
    const auto answer = TRY(service::send_community_request(client, account::marketplace, request));
    const auto listing = json::read_free<ListingAnswer>(answer);
    // An answer about another listing is refused like a changed publication. An answer without a
    // current version is no error but an empty plan.
    if (!listing || listing->listing_id != listing_id || !is_canonical_uuid(listing->storefront_publication_id))
        return publication_changed();
    if (!listing->current) return std::nullopt;
    Pack pack = TRY(accept_manifest(*listing->current, listing_id));
    return PublicationPlan{listing->storefront_publication_id, std::move(pack)};
}

Result<Pack> install_pack(const PackSlot& slot, const PackInstall& install) {
    if (!is_canonical_uuid(install.listing_id)) return publication_changed();
    const PackRequest request{install.store,      install.client,    install.stop,
                              install.listing_id, install.plan.pack, install.restores};
    // An installed pack is answered at once, without asking the service. A staged one skips the
    // download but still passes all the checks of `activate`.
    switch (TRY(look_at_slot(slot, install))) {
        case PackState::installed: return install.plan.pack;
        case PackState::staged: break;
        case PackState::missing:
            const auto fetch = [&] { return download_pack(slot, request, install.game); };
            // Identifies the offer by publication and content, so the same listing with another
            // archive is another offer.
            const std::string offer = request.pack.publication_id + request.pack.archive_sha256;
            const auto receipt = TRY(downloads::fetch_offer(install.store, install.asker, install.listing_id, offer,
                                                            fetch));
            // Sent before `activate`, so the finished download is reported even if the pack is
            // then refused.
            if (receipt) install.reports.send(request, *receipt);
    }
    return activate(slot, install);
}

Result<Pack> install_pack_under_lock(const PackInstall& install) {
    return unless_stopped(install.stop,
                          install_pack(TRY(PackSlot::open(install.game.mods, install.listing_id, "rtz")), install));
}

Result<> stage_pack_from_bytes(const PackSlot& slot, const Pack& pack, const Result<std::string>& content) {
    TRY(validate_pack(pack));
    TRY(slot.ensure_room(pack.archive_bytes));
    TRY(slot.announce(pack));
    // Looked at only after the announcement, so the receipt already names the pending change when
    // the refusal is returned.
    if (!content) return std::unexpected(content.error());
    auto file = files::create(slot.incoming(), true);
    if (!file) return fail(change_unfinished);
    if (file->write(bytes_of(*content)) || file->flush()) return give_back(slot.incoming());
    // No second try as in `download_pack`: the same bytes would fail again.
    if (!TRY(file_matches_pack(slot.incoming(), pack))) return not_as_reviewed();
    return slot.mark_ready();
}

}
