#pragma once
#include "layout_sync/cloud_layout.h"

// Keeps the library's layout the same on all computers of an account. Neither side is ever overwritten unseen: where
// both changed, the player chooses.
namespace layout_sync {

// What this computer remembers of the account's copy: `library-sync-v1.json`.
struct SyncRecord {
    std::optional<CloudLayout> active;                        // the state in which both last agreed; none: sync is off
    bool needs_review = false;                                // the player has to choose a side before it goes on
    std::string sent;                                         // digest of a layout on its way there: answers get lost
    static const json::Record table;
};
// A refusal has the code "no_sync_record": "pause" begins a new one.
Result<SyncRecord> read_sync_record(const Core& core);
Result<> write_sync_record(const Core& core, const SyncRecord& record);

// Held by whoever changes the layout together with that record. Nobody waits for it.
class SyncLock {
public:
    using Turn = Guarded<std::monostate>;
    Result<Turn::Locked> take();                              // refused while somebody else has it

private:
    Turn turn{Rank::feature, "Library sync was interrupted."};
};

enum class SyncState : std::uint8_t { off, on, offline, signed_out, unavailable, cleared, conflict, changed };

struct SyncStatus {
    SyncState state = SyncState::off;
    bool active = false;
    bool refreshed = false;                                   // this computer took over the account's layout
    std::optional<Stamp> stamp;                               // of the account's copy, if it was looked at
    bool has_cloud_layout = false;
    static const json::Record table;
};

// `go_on` is for where sync is on; `pause` turns it off here. `use_cloud` and `use_device` turn it on with one side's
// layout, as long as the account's copy is still what the player saw.
enum class SyncAction : std::uint8_t { go_on, pause, inspect, use_cloud, use_device };
Result<SyncStatus> run_library_sync(Store& store, net::Client& client, SyncLock& lock, SyncAction action,
                                    const std::optional<Stamp>& expected = {});

// Whether this computer shows the collection exactly as the account's copy has it.
Result<bool> verify_collection_handoff(Store& store, net::Client& client, const preferences::CollectionHandoff& target);

}

template <> inline constexpr json::Spelling json::names<layout_sync::SyncState>[] = {
    "off", "on", "offline", "signed-out", "unavailable", "cleared", "conflict", "changed"};
template <> inline constexpr json::Spelling json::names<layout_sync::SyncAction>[] = {
    "auto", "pause", "inspect", "use-cloud", "use-device"};
