#pragma once
#include "json/table.h"

// What a creator brings to the marketplace: listings and their builds. Here are the records of the journal, in which
// every change of an account stands from before it is sent.
namespace publishing {

// The listing that a page means, as the page knows it.
struct ListingTarget {
    std::string account_key, space_id, listing_id;
    std::uint64_t listing_revision = 0, ownership_revision = 0;
    std::optional<std::string> format;                        // none: a Windows build; else a pack of textures
    bool is_valid() const;
    bool operator==(const ListingTarget&) const = default;
    static const json::Record table;
};

struct DraftTarget {
    std::string space_id;
    std::optional<std::string> listing_id;                    // none: the listing is still to come
    bool operator==(const DraftTarget&) const = default;
    static const json::Record table;
};

// A listing's text that is not sent yet.
struct LocalDraft {
    DraftTarget target;
    std::uint64_t ownership_revision = 0, saved_at = 0;       // Unix ms
    json::Value snapshot;                                     // as the editor gave it
    static const json::Record table;
};

// What the service said when it had done a change.
struct Receipt {
    std::optional<std::string> state;
    std::optional<std::uint64_t> draft_number;
    static const json::Record table;
};

struct Pending {                                              // perhaps it never arrived
    json::Value data;
    std::optional<LocalDraft> local_draft;                    // of a listing that is saved
    static const json::Record table;
};
struct Confirmed { Receipt receipt; static const json::Record table; };
struct RecordState : std::variant<Pending, Confirmed> {
    using variant::variant;
    static const json::Choice table;
};

struct Record {
    std::string request_key, action, hash;
    std::uint64_t created_at = 0;                             // Unix ms
    RecordState state;
    const Pending* pending() const { return std::get_if<Pending>(&state); }
    static const json::Record table;
};

struct Journal {
    std::vector<Record> requests;                             // the latest first
    std::vector<LocalDraft> drafts;
    static const json::Record table;
};

// A journal without drafts is also read as the bare list of its requests.
struct StoredJournal : std::variant<Journal, std::vector<Record>> {
    using variant::variant;
    static const json::Choice table;
};

}
