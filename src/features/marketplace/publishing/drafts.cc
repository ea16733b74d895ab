/*
 * Keeps the unsent texts of listings in an account's journal, under a lease that ties a text to
 * one target, one account and one ownership revision. Opening the editor asks the service for the
 * space and the listing, stores a fresh lease and tells what is kept. Editing then works from that
 * lease and the journal alone, while sending asks for the space again and hands the draft to the
 * caller. Both need the lease that opening stored, and both are refused while a save of the same
 * target is in doubt.
 */
#include "marketplace/publishing/drafts.h"
#include "base/clock.h"
#include "json/read.h"
#include <algorithm>

namespace publishing {
namespace {

using service::PageCall, account::marketplace;

// Measured on the compact JSON of the whole snapshot, members that the tables do not list
// included: 100,000 bytes pass, 100,001 do not.
constexpr std::size_t largest_draft = 100'000;                // bytes
// The refusal in `edit_draft` spells this number out, so the two must change together.
constexpr std::ptrdiff_t most_drafts = 12;                    // of an account, with those of saves in doubt

// What a listing's text must have; more may stand beside it.
struct Compatibility { std::string project_id, versions; static const json::Record table; };
struct OriginalData {
    std::string instructions, source_url;
    std::optional<bool> required;
    static const json::Record table;
};
struct Document {
    std::string title, summary, description, type, languages, license_summary, support_project_id;
    std::vector<std::string> platforms, projects;
    std::vector<Compatibility> compatibility;
    OriginalData original_data;
    static const json::Record table;
};
struct Evidence { std::string basis, rights_holder, permission_scope, links; static const json::Record table; };
struct Form { Document document; Evidence evidence; static const json::Record table; };
// The listing as it was when the text was begun.
struct Base {
    std::uint64_t ownership_revision = 0, space_revision = 0;
    // Stays a raw value because it may be null or absent; `make_draft` demands a number only when
    // the lease names a listing.
    json::Value revision;                                     // of the listing; a new one has none yet
    Form form;
    static const json::Record table;
};
// Serves as a check of shape only. What is kept is the JSON that was given, so members beside
// these survive.
struct Snapshot { Base base; Form form; static const json::Record table; };

constinit const json::Record Compatibility::table = {"Compatibility", json::lenient, {
    json::required("projectId", &Compatibility::project_id),
    json::required("versions", &Compatibility::versions)}};
constinit const json::Record OriginalData::table = {"OriginalData", json::lenient, {
    json::required("instructions", &OriginalData::instructions),
    json::required("sourceUrl", &OriginalData::source_url),
    json::required("required", &OriginalData::required)}};
constinit const json::Record Document::table = {"Document", json::lenient, {
    json::required("title", &Document::title),
    json::required("summary", &Document::summary),
    json::required("description", &Document::description),
    json::required("type", &Document::type),
    json::required("languages", &Document::languages),
    json::required("licenseSummary", &Document::license_summary),
    json::required("supportProjectId", &Document::support_project_id),
    json::required("platforms", &Document::platforms),
    json::required("projects", &Document::projects),
    json::required("compatibility", &Document::compatibility),
    json::required("originalData", &Document::original_data)}};
constinit const json::Record Evidence::table = {"Evidence", json::lenient, {
    json::required("basis", &Evidence::basis),
    json::required("rightsHolder", &Evidence::rights_holder),
    json::required("permissionScope", &Evidence::permission_scope),
    json::required("links", &Evidence::links)}};
constinit const json::Record Form::table = {"Form", json::lenient, {
    json::required("document", &Form::document), json::required("evidence", &Form::evidence)}};
constinit const json::Record Base::table = {"Base", json::lenient, {
    json::required("ownershipRevision", &Base::ownership_revision),
    json::required("spaceRevision", &Base::space_revision),
    json::defaulted("revision", &Base::revision),
    json::required("form", &Base::form)}};
constinit const json::Record Snapshot::table = {"Snapshot", json::lenient, {
    json::required("base", &Snapshot::base), json::required("form", &Snapshot::form)}};

// The lease, not the snapshot, supplies the target and the revision that are stored; the snapshot
// must merely agree with it.
Result<LocalDraft> make_draft(const Lease& lease, json::Value snapshot) {
    const auto read = json::read_free<Snapshot>(snapshot);
    // With a lease at ownership revision 7, a snapshot at 7 with space revision 3 and no listing
    // revision passes for a new listing. For an existing one the missing revision counts as 0,
    // fails `>= 1`, and the draft is refused.
    const bool is_current = read && read->base.ownership_revision == lease.ownership_revision &&
                            read->base.space_revision >= 1 &&
                            (!lease.target.listing_id || read->base.revision.whole().value_or(0) >= 1);
    if (!is_current || json::compact(snapshot).size() > largest_draft)
        return refuse("invalid_local_draft",
                      "Tolvu could not keep this draft on this PC. Check its size and listing version.");
    return LocalDraft{lease.target, lease.ownership_revision, now_unix_ms(), std::move(snapshot)};
}

// The pointer leads into `journal.drafts`, so it must not be used after `forget_draft` or an
// insertion.
const LocalDraft* find_draft(const Journal& journal, const DraftTarget& target) {
    const auto found = std::ranges::find(journal.drafts, target, &LocalDraft::target);
    return found == journal.drafts.end() ? nullptr : &*found;
}

void forget_draft(Journal& journal, const DraftTarget& target) {
    std::erase_if(journal.drafts, [&](const LocalDraft& one) { return one.target == target; });
}

// Asks about one more draft: 10 kept and 1 carried make 11, which leaves room, while 11 and 1 make
// 12, which does not. Callers forget the target's old draft first, so that replacing it works even
// at the limit.
bool has_room(const Journal& journal) {
    // A draft sent with its listing has left `drafts` but still lies in the journal with its
    // pending request. Without this count, sending would make room for texts beyond the limit.
    const auto carried = std::ranges::count_if(journal.requests, [](const Record& one) {
        return one.pending() && one.pending()->local_draft;
    });
    return std::ptrdiff_t(journal.drafts.size()) + carried < most_drafts;
}

bool is_usable(const json::Value& space) {
    return space.has_at("/profile/status", "active") && space.has_at("/workspace/ownerStatus", "active") &&
           space.has_at("/workspace/state", "active") && space.has_at("/workspace/moderationHold", false);
}

// The space of listings, when it is the caller's own.
Result<json::Value> ask_for_space(PageCall& call, const std::string& id, const std::string& account_key) {
    auto space = TRY(call.ask(marketplace, "workspace", json::Object{{"id", id}}));
    TRY(check_account_answer(space, account_key));
    const auto* workspace = space.find("workspace");
    // Later steps rely on this test: `ownership_revision` follows the pointer to `workspace`
    // without looking.
    if (!workspace || !workspace->has("id", id)) return draft_access_changed();
    return space;
}

// Takes only a space that came through `ask_for_space`.
Result<std::uint64_t> ownership_revision(const json::Value& space) {
    const auto revision = space.find("workspace")->whole("ownershipRevision");
    if (!revision) return draft_access_changed();
    return *revision;
}

Result<json::Value> ask_for_listing(PageCall& call, const std::string& id, const std::string& space_id,
                                    const std::string& account_key) {
    auto item = TRY(call.ask(marketplace, "listing", json::Object{{"id", id}}));
    TRY(check_account_answer(item, account_key));
    const auto* listing = item.find("listing");
    // The listing must also lie in the space that was asked for, or the ownership revision of one
    // space would cover a listing of another.
    if (!listing || !listing->has("id", id) || !listing->has("spaceId", space_id)) return draft_access_changed();
    return item;
}

// What the editor is told of this computer.
json::Object local_state(const Journal& journal, const Lease& lease) {
    json::Object local{{"lease", lease.id}, {"state", "ready"}};
    const auto* draft = find_draft(journal, lease.target);
    // A save in doubt comes before all else, because the text that counts may already be with the
    // service. A draft kept at ownership revision 3 under a lease at 4 is reported as changed, and
    // its text is held back. Without any draft, the state stays "ready".
    if (has_pending_save(journal, lease.target)) {
        local["state"] = "pending";
    } else if (draft && draft->ownership_revision != lease.ownership_revision) {
        local["state"] = "ownership-changed";
    } else if (draft) {
        local["snapshot"] = draft->snapshot;
        local["savedAt"] = draft->saved_at;
    }
    return local;
}

struct Access { json::Object answer; std::optional<Lease> lease; };

Result<Access> check_access(JournalsLock& journals, PageCall& call, const std::string& account_key,
                            const DraftTarget& target) {
    // The service is asked before the journal is locked, so that a slow answer does not turn other
    // changes away.
    const auto space = TRY(ask_for_space(call, target.space_id, account_key));
    json::Value item = nullptr;
    if (target.listing_id) item = TRY(ask_for_listing(call, *target.listing_id, target.space_id, account_key));
    Access access{.answer = {{"space", space}, {"item", item}}, .lease = {}};
    // Leaves both `local` and the lease out. `open_editor` stores that empty lease, which ends the
    // right that an earlier check gave.
    if (!is_usable(space) || item.has_at("/listing/archived", true)) return access;

    const auto revision = TRY(ownership_revision(space));
    // Each check draws a new id, so an editor that still holds the id of a replaced lease is
    // refused by `Leases::find`.
    Lease lease{Uuid::random().text(), target, account_key, call.caller.identity, revision};
    const auto files = TRY(begin_change(journals));
    // A journal that cannot be opened still lets the editor show the listing, but gives no lease.
    // A busy journal is different: it has already ended the whole call above.
    if (const auto journal = files->load(account_key)) {
        access.answer["local"] = local_state(*journal, lease);
        access.lease = std::move(lease);
    } else {
        access.answer["local"] = json::Object{{"state", "unavailable"}};
    }
    return access;
}

}

Result<std::uint64_t> Leases::begin_check() {
    return ++TRY(slot.lock())->check;
}

Result<> Leases::put(std::uint64_t check, std::optional<Lease> lease) {
    auto now = TRY(slot.lock());
    // If check 4 is still waiting when check 5 begins, the number stands at 5 and the result of 4
    // is refused, whichever answer comes first.
    if (now->check != check) return fail("The listing access check was replaced. Check access again.");
    now->lease = std::move(lease);
    return {};
}

Result<Lease> Leases::find(std::string_view id, const account::Caller& caller) {
    // The lease is copied out under the lock, so a check that ends meanwhile cannot alter it in
    // the caller's hands.
    const auto lease = TRY(slot.read([](const Slot& now) { return now.lease; }));
    if (!lease || lease->id != id || !caller.token || lease->owner != caller.identity) return draft_access_changed();
    return *lease;
}

// Without a space there is no target, and an empty result equals no lease's target. A listing id
// that is missing or no string means a new listing; all new listings of one space thus share one
// target, one draft and one pending save.
std::optional<DraftTarget> target_of(const json::Value& data) {
    const auto *space = data.find<std::string>("spaceId"), *listing = data.find<std::string>("listingId");
    if (!space) return std::nullopt;
    return DraftTarget{*space, listing ? std::optional(*listing) : std::nullopt};
}

bool has_pending_save(const Journal& journal, const DraftTarget& target) {
    return std::ranges::any_of(journal.requests, [&](const Record& one) {
        return one.pending() && one.action == "listing-save" && target_of(one.pending()->data) == target;
    });
}

Result<json::Value> open_editor(JournalsLock& journals, Leases& leases, PageCall& call, const std::string& account_key,
                                const std::string& space_id, const std::optional<std::string>& listing_id) {
    TRY(account::ensure_signed_in(*TRY(call.store.lock()), call.caller));
    // Numbered before the service is asked, so that the latest opening wins and not the latest
    // answer. Should the asking fail, `put` is not reached and the earlier lease stays.
    const auto check = TRY(leases.begin_check());
    auto access = TRY(check_access(journals, call, account_key, {space_id, listing_id}));
    TRY(leases.put(check, std::move(access.lease)));
    return std::move(access.answer);
}

Result<json::Value> edit_draft(JournalsLock& journals, Leases& leases, const account::Caller& caller,
                               const std::string& lease_id, std::optional<DraftEdit> operation,
                               std::optional<json::Value> snapshot) {
    // Held until the return, so that no other change can write the journal between this load and
    // the save below.
    const auto files = TRY(begin_change(journals));
    const Lease lease = TRY(leases.find(lease_id, caller));
    Journal journal = TRY(files->load(lease.account_key));
    if (has_pending_save(journal, lease.target)) return draft_save_pending();

    const auto* before = find_draft(journal, lease.target);
    json::Value saved_at = nullptr;
    if (operation == DraftEdit::save && snapshot) {
        // A text from another ownership revision is not overwritten unseen. Removing it is
        // allowed, which clears the way for a new one.
        if (before && before->ownership_revision != lease.ownership_revision) return draft_access_changed();
        auto draft = TRY(make_draft(lease, std::move(*snapshot)));
        // Comes before the count: with 12 kept, this one among them, 11 remain and the new text
        // fits. `before` may dangle from here on.
        forget_draft(journal, lease.target);
        if (!has_room(journal))
            return refuse("local_drafts_full", "Tolvu can keep 12 local listing drafts per account. "
                                               "Finish or remove a local copy to free space.");
        saved_at = draft.saved_at;
        journal.drafts.push_back(std::move(draft));
    } else if (operation == DraftEdit::remove && !snapshot) {
        forget_draft(journal, lease.target);
    } else {
        return refuse("invalid_local_draft", "Choose how to keep this listing draft.");
    }
    // Everything above changed only the copy in memory, so each earlier refusal leaves the file as
    // it was.
    TRY(files->save(lease.account_key, journal));
    return json::Object{{"savedAt", saved_at}};
}

// Changes only the journal it is given and writes nothing; saving is up to the caller, together
// with the request that is to carry the draft.
Result<std::optional<LocalDraft>> take_draft(Leases& leases, PageCall& call, Journal& journal, const json::Value& draft,
                                             std::string_view action, const json::Value& data) {
    const auto* id = draft.find<std::string>("lease");
    const Lease lease = TRY(leases.find(id ? *id : "", call.caller));
    if (action != "listing-save" || !data.has("accountKey", lease.account_key) || target_of(data) != lease.target)
        return draft_access_changed();

    // Editing trusts the lease alone, so ownership is asked for afresh before a text is sent under
    // it.
    const auto space = TRY(ask_for_space(call, lease.target.space_id, lease.account_key));
    const auto* before = find_draft(journal, lease.target);
    if (!is_usable(space) || TRY(ownership_revision(space)) != lease.ownership_revision ||
        (before && before->ownership_revision != lease.ownership_revision))
        return draft_access_changed();
    if (has_pending_save(journal, lease.target)) return draft_save_pending();

    const json::Value* snapshot = draft.find("snapshot");
    // The change must start from the same revisions as its draft. A missing member equals null: a
    // new listing without `revision` on either side passes, while 5 in the base against 6 in the
    // data is refused.
    const auto has_same = [&](const char* revision) {
        const auto *base = snapshot ? snapshot->find("base") : nullptr, *was = base ? base->find(revision) : nullptr;
        const auto* is = data.find(revision);
        return (was ? *was : json::Value(nullptr)) == (is ? *is : json::Value(nullptr));
    };
    if (!has_same("spaceRevision") || !has_same("revision")) return draft_access_changed();
    // A missing snapshot goes in as null, which lacks the required members and is refused there.
    auto copy = TRY(make_draft(lease, snapshot ? *snapshot : json::Value(nullptr)));
    forget_draft(journal, lease.target);
    if (!has_room(journal)) return std::nullopt;
    return copy;
}

}
