#pragma once
#include "marketplace/publishing/journal.h"

// Texts of listings that are kept on this computer while a creator writes them.
namespace publishing {

// The right to keep a draft, as the service confirmed it when the editor opened. There is one at a time, and it holds
// until the service has answered about the next: what is written while that is away is kept, too.
struct Lease {
    std::string id;
    DraftTarget target;
    std::string account_key;
    std::uint64_t owner = 0;                                  // identity of the account that asked
    std::uint64_t ownership_revision = 0;
};

class Leases {
public:
    Result<std::uint64_t> begin_check();                      // its number
    // What came of a check takes the lease's place. Refused when a later check has begun.
    Result<> put(std::uint64_t check, std::optional<Lease> lease);
    // The lease, when it is this one and this caller's.
    Result<Lease> find(std::string_view id, const account::Caller& caller);

private:
    struct Slot { std::optional<Lease> lease; std::uint64_t check = 0; };
    Guarded<Slot> slot{Rank::leaf, "Library busy."};
};

// {space, item, local}: the space and the listing as the service tells them (`item` is null for a new listing), and
// what is kept here: {state, lease, snapshot, savedAt}. Of these, `lease` is missing when nothing can be kept, and the
// last two unless there is a draft to go on with. `state` is "ready", "pending" while a save of the listing is in
// doubt, "ownership-changed" or "unavailable". Without `local`, the listing cannot be edited.
Result<json::Value> open_editor(JournalsLock& journals, Leases& leases, service::PageCall& call,
                                const std::string& account_key, const std::string& space_id,
                                const std::optional<std::string>& listing_id);

// Saves with a snapshot, or removes without: {savedAt}, null after a removal.
//
// A snapshot is {base: {ownershipRevision, spaceRevision, revision, form}, form}, and perhaps more. A form is
// {document, evidence}, with the members that `drafts.cc` lists.
enum class DraftEdit : std::uint8_t { save, remove };
Result<json::Value> edit_draft(JournalsLock& journals, Leases& leases, const account::Caller& caller,
                               const std::string& lease, std::optional<DraftEdit> operation,
                               std::optional<json::Value> snapshot);

// For a listing that is sent with its draft, {lease, snapshot}: checks the right to it once more, takes the draft out
// of the journal and answers it, so that the change keeps it until it is settled. Nothing when there is no room for it.
Result<std::optional<LocalDraft>> take_draft(Leases& leases, service::PageCall& call, Journal& journal,
                                             const json::Value& draft, std::string_view action,
                                             const json::Value& data);

// The listing that a change with this data is about.
std::optional<DraftTarget> target_of(const json::Value& data);
// Whether it is in doubt if a save of the listing has arrived.
bool has_pending_save(const Journal& journal, const DraftTarget& target);

}

template <> inline constexpr json::Spelling json::names<publishing::DraftEdit>[] = {"save", "remove"};
