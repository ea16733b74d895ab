/*
 * Says how the journal's records are spelled in JSON, and checks the listing that a page names.
 * `Journals` reads and writes its files through these tables, so a changed member name would leave
 * stored journals unreadable.
 */
#include "marketplace/publishing/records.h"
#include "base/text.h"

namespace publishing {

constinit const json::Record ListingTarget::table = {"ListingTarget", json::strict, {
    json::required("accountKey", &ListingTarget::account_key),
    json::required("spaceId", &ListingTarget::space_id),
    json::required("listingId", &ListingTarget::listing_id),
    json::required("listingRevision", &ListingTarget::listing_revision),
    json::required("ownershipRevision", &ListingTarget::ownership_revision),
    json::required("format", &ListingTarget::format).unless_empty()}};

constinit const json::Record DraftTarget::table = {"DraftTarget", json::lenient, {
    json::required("spaceId", &DraftTarget::space_id),
    json::required("listingId", &DraftTarget::listing_id)}};

constinit const json::Record LocalDraft::table = {"LocalDraft", json::lenient, {
    json::required("target", &LocalDraft::target),
    json::required("ownershipRevision", &LocalDraft::ownership_revision),
    json::required("savedAt", &LocalDraft::saved_at),
    json::required("snapshot", &LocalDraft::snapshot)}};

constinit const json::Record Receipt::table = {"Receipt", json::lenient, {
    json::required("state", &Receipt::state),
    json::required("draftNumber", &Receipt::draft_number)}};

// `local_draft` keeps its underscore, unlike its neighbours, because stored journals spell it so.
// It is left out when the request carries no draft.
constinit const json::Record Pending::table = {"RecordState::Pending", json::lenient, {
    json::required("data", &Pending::data),
    json::required("local_draft", &Pending::local_draft).unless_empty()}};
constinit const json::Record Confirmed::table = {"RecordState::Confirmed", json::lenient, {
    json::required("receipt", &Confirmed::receipt)}};
// The words stand in the order of the variant's alternatives, `Pending` and then `Confirmed`, and
// must move with them.
constinit const json::Choice RecordState::table = {"RecordState", "status", "", {"pending", "confirmed"}};

// The state has no member of its own: `status` and what belongs to it lie in the same object as
// `requestKey`.
constinit const json::Record Record::table = {"Record", json::lenient, {
    json::required("requestKey", &Record::request_key),
    json::required("action", &Record::action),
    json::required("hash", &Record::hash),
    json::required("createdAt", &Record::created_at),
    json::beside(&Record::state)}};

constinit const json::Record Journal::table = {"Journal", json::lenient, {
    json::required("requests", &Journal::requests),
    json::required("drafts", &Journal::drafts)}};

// No member names the kind, so the shape decides: an object is a journal, an array a bare list of
// requests.
constinit const json::Choice StoredJournal::table = {"StoredJournal", "", "", {}};

bool ListingTarget::is_valid() const {
    // Revisions count from 1, so the default 0 of an unset field fails; 1,000,000,000 is the last
    // that passes.
    const auto is_revision = [](std::uint64_t number) { return number >= 1 && number <= 1'000'000'000; };
    return is_account_key(account_key) && is_canonical_uuid(space_id) && is_canonical_uuid(listing_id) &&
           is_revision(listing_revision) && is_revision(ownership_revision) &&
           (!format || *format == "rt64-texture-v1");
}

}
