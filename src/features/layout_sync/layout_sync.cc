/*
 * Compares the library's layout with the account's copy and the state in which both last agreed,
 * then uploads, takes over, stops or asks the player. A run holds the sync turn throughout, but
 * lets go of the store during requests; afterwards lock_again takes it back and checks that the
 * same caller is still signed in. The sync record carries what was agreed from one run to the
 * next, so the order in which it and the preferences are written decides what an interrupted run
 * leads to. The check of a collection handoff works on the same record and copy, but changes
 * neither.
 */
#include "layout_sync/layout_sync.h"
#include "base/digest.h"
#include "base/text.h"
#include "preferences/document.h"
#include "preferences/layout.h"
#include "store/state_files.h"
#include <algorithm>

namespace layout_sync {

using account::live_caller, service::PageCall;
using preferences::CollectionHandoff, preferences::PreferencesDocument;

constinit const json::Record SyncRecord::table = {"LibrarySyncRecord", json::lenient, {
    json::required("active", &SyncRecord::active),
    json::defaulted("needs_review", &SyncRecord::needs_review),
    json::defaulted("sent", &SyncRecord::sent).unless_empty()}};

constinit const json::Record SyncStatus::table = {"LibrarySyncStatus", json::strict, {
    json::required("state", &SyncStatus::state),
    json::required("active", &SyncStatus::active),
    json::required("refreshed", &SyncStatus::refreshed),
    json::required("stamp", &SyncStatus::stamp),
    json::required("hasCloudLayout", &SyncStatus::has_cloud_layout)}};

Result<SyncRecord> read_sync_record(const Core& core) {
    const auto& [name, limit] = store::library_sync_file;
    auto record = store::load_state_file<SyncRecord>(core.data_folder / name, limit);
    // Keeps the message and replaces only the code, so callers can tell this refusal from others.
    if (!record) record.error().code = "no_sync_record";
    return record;
}

Result<> write_sync_record(const Core& core, const SyncRecord& record) {
    const auto& [name, limit] = store::library_sync_file;
    return store::write_state_file(core.data_folder / name, record, limit);
}

Result<SyncLock::Turn::Locked> SyncLock::take() {
    // Tries once instead of waiting: a run keeps the turn during its requests, which can take
    // long.
    auto taken = turn.try_lock();
    if (!taken) return fail("Library sync is already running. Try again shortly.");
    return std::move(*taken);
}

namespace {

// The library after a request; nothing when the account that asked is no longer signed in.
Result<std::optional<Store::Locked>> lock_again(const PageCall& call) {
    auto core = TRY(call.store.lock());
    if (live_caller(*core) != call.caller) return std::nullopt;
    return core;
}

SyncStatus status_of(SyncState state, bool is_active, const CloudLayout& cloud) {
    return {.state = state, .active = is_active, .stamp = cloud.stamp, .has_cloud_layout = cloud.layout.has_value()};
}
const SyncStatus signed_out = {.state = SyncState::signed_out};

// The copy that this computer followed is gone.
Result<SyncStatus> stop_following(const Core& core, const CloudLayout& cloud) {
    TRY(write_sync_record(core, {}));
    return status_of(SyncState::cleared, false, cloud);
}

// Records `agreed` as the base with the review mark set, so later `go_on` runs stop at a conflict
// until a side is chosen. The status describes `cloud`, which may be newer than that base.
Result<SyncStatus> ask_for_review(const Core& core, const CloudLayout& agreed, const CloudLayout& cloud) {
    TRY(write_sync_record(core, {agreed, true}));
    return status_of(SyncState::conflict, true, cloud);
}

std::string digest_of(const Layout& layout) { return sha256_hex(json::compact(layout)); }

// Builds the own layout with the other one as reference, so games that only the other computer's
// catalogue knows do not count as a difference.
Result<bool> has_layout(const Core& core, const Layout& layout) {
    return TRY(build_portable_layout(core.preferences->document(), &layout)) == layout;
}

// Brings this computer to the account's layout, unless it has it already.
Result<SyncStatus> adopt(Core& core, const CloudLayout& cloud) {
    if (!cloud.layout) return stop_following(core, cloud);
    auto& own = *core.preferences;
    const bool differs = !TRY(has_layout(core, *cloud.layout));
    if (differs) {
        auto changed = TRY(apply_portable_layout(own.document(), *cloud.layout));
        // Preferences go before the record. Say both agreed on A and the account now has B: with B
        // recorded first and this change failing, the next run would take the A still here for a
        // new local change and upload it over B.
        TRY(own.change([&](PreferencesDocument& next) { next = std::move(changed); }));
    }
    TRY(write_sync_record(core, {cloud}));
    auto status = status_of(SyncState::on, true, cloud);
    status.refreshed = differs;
    return status;
}

// One comparison of both sides, and what follows from it.
struct Comparison {
    PageCall& call;
    SyncAction action;
    const CloudLayout* base;                                  // in which both last agreed, if they ever did
    const CloudLayout& cloud;

    // Games that this computer's catalogue does not know come from there.
    Result<Layout> own_layout(const Core& core) const {
        const auto& known = base ? base->layout : cloud.layout;
        return build_portable_layout(core.preferences->document(), known ? &*known : nullptr);
    }
    Result<SyncStatus> upload(const Layout& own) const;
    Result<SyncStatus> meet_other_change() const;
};

Result<SyncStatus> Comparison::upload(const Layout& own) const {
    const bool is_auto = action == SyncAction::go_on;
    // An automatic upload builds on the last agreed state, a chosen one on the copy that the
    // player saw.
    const auto pushed = push_cloud_layout(call, is_auto ? *base : cloud, own);
    if (!pushed &&
        is_one_of(pushed.error().code, {"library_sync_changed", "library_sync_conflict", "library_sync_replaced"}))
        return meet_other_change();

    const auto core = TRY(lock_again(call));
    if (!core) return signed_out;
    if (!pushed) return std::unexpected(pushed.error());
    // Another generation is not the copy that was followed, so an automatic run does not carry on
    // with it.
    if (is_auto && pushed->stamp.generation != base->stamp.generation) return stop_following(**core, *pushed);
    // Nothing changed here during the upload, so the account's answer can be taken over without
    // losing a newer local change.
    if (TRY(own_layout(**core)) == own) return adopt(**core, *pushed);
    // The library changed meanwhile and the account answered with something other than what was
    // sent, so neither side may simply win.
    if (pushed->layout != own) return ask_for_review(**core, *pushed, *pushed);
    // If A was sent and confirmed while the library became B, A is recorded; the next `go_on`
    // finds B differing from A and uploads it.
    TRY(write_sync_record(**core, {*pushed}));                // what changed here meanwhile goes there next
    return status_of(SyncState::on, true, *pushed);
}

// Another computer was quicker, or the answer to an upload of this one was lost.
Result<SyncStatus> Comparison::meet_other_change() const {
    const auto latest = fetch_cloud_layout(call, cloud.stamp.account_key, cloud);
    const auto core = TRY(lock_again(call));
    if (!core) return signed_out;
    if (!latest) return std::unexpected(latest.error());
    // Without a base there is no generation to hold on to, so the latest copy counts as followed.
    const bool is_followed = !base || latest->stamp.generation == base->stamp.generation;
    // Both sides already match, whoever wrote the copy, so there is nothing to ask.
    if (is_followed && latest->layout && TRY(has_layout(**core, *latest->layout))) return adopt(**core, *latest);
    // Sync was not on with this account, so the conflict is only reported and no record is
    // written.
    if (!base) return status_of(SyncState::conflict, false, *latest);
    if (!is_followed) return stop_following(**core, *latest);
    return ask_for_review(**core, *base, *latest);
}

Result<CloudLayout> look_at_cloud(PageCall& call, SyncAction action, const SyncRecord& record) {
    // `go_on` keeps to the recorded account, while the other actions ask which account is
    // connected now.
    const auto key = action == SyncAction::go_on ? record.active->stamp.account_key : TRY(fetch_sync_account(call));
    return fetch_cloud_layout(call, key, record.active);
}

Result<SyncStatus> compare(PageCall& call, SyncAction action, const SyncRecord& record,
                           const std::optional<Stamp>& expected) {
    const auto cloud = look_at_cloud(call, action, record);
    auto locked = TRY(lock_again(call));
    if (!locked) return signed_out;
    Core& core = **locked;
    if (!cloud) {
        const std::string& code = cloud.error().code;
        if (code == sync_disabled) return SyncStatus{.state = SyncState::unavailable};
        // The recorded account is no longer the connected one: `go_on` forgets the record and ends
        // as off. For other actions this stays an error.
        if (code != "account_changed" || action != SyncAction::go_on) return std::unexpected(cloud.error());
        TRY(write_sync_record(core, {}));
        return SyncStatus();
    }

    const bool is_same_account = record.active && record.active->stamp.account_key == cloud->stamp.account_key;
    // Null when sync is off or the record belongs to another account; its layout must then not
    // serve as common ground.
    const CloudLayout* base = is_same_account ? &*record.active : nullptr;
    const bool is_chosen = action == SyncAction::use_cloud || action == SyncAction::use_device;
    if (base && !is_chosen) {
        if (base->stamp.generation != cloud->stamp.generation) return stop_following(core, *cloud);
        if (record.needs_review) return status_of(SyncState::conflict, true, *cloud);
        // An earlier upload arrived although its answer did not. Without this check the own layout
        // in the account would look like a change by another computer.
        if (cloud->layout && digest_of(*cloud->layout) == record.sent) {
            TRY(write_sync_record(core, {*cloud}));           // the account has it, only the answer was lost
            base = &*cloud;
        }
    }
    // Also reached by `inspect`: a record of another account is dropped even when the player only
    // looks.
    if (record.active && !base) TRY(write_sync_record(core, {}));
    if (action == SyncAction::inspect) return status_of(base ? SyncState::on : SyncState::off, base, *cloud);
    // An absent stamp differs from a real one, so a choice made without having seen the copy is
    // answered with `changed` as well.
    if (is_chosen && expected != cloud->stamp) return status_of(SyncState::changed, base, *cloud);
    if (action == SyncAction::use_cloud)
        return cloud->layout ? adopt(core, *cloud) : status_of(SyncState::changed, base, *cloud);

    const Comparison both{call, action, base, *cloud};
    const Layout own = TRY(both.own_layout(core));
    // Nothing changed here since both agreed, so whatever differs in the account is taken over
    // without asking.
    if (action == SyncAction::go_on && own == base->layout)
        return *base == *cloud ? status_of(SyncState::on, true, *cloud) : adopt(core, *cloud);
    TRY(apply_portable_layout(core.preferences->document(), own));       // what no other computer could take stays here
    // Written before the upload, so that the next run can recognise the layout if the answer gets
    // lost.
    if (action == SyncAction::go_on) TRY(write_sync_record(core, {*base, false, digest_of(own)}));
    // The upload locks the store again by itself. `core` must not be used after this.
    locked->release();
    return both.upload(own);
}

}

Result<SyncStatus> run_library_sync(Store& store, net::Client& client, SyncLock& lock, SyncAction action,
                                    const std::optional<Stamp>& expected) {
    // The sync turn comes before the store's lock, as in restore_layout_backup; keep this order in
    // both.
    const auto turn = TRY(lock.take());
    auto core = TRY(store.lock());
    if (action == SyncAction::pause) {                        // also when the record cannot be read
        TRY(write_sync_record(*core, {}));
        return SyncStatus();
    }
    const auto record = TRY(read_sync_record(*core));
    if (action == SyncAction::go_on && !record.active) return SyncStatus();
    if (core->preferences->is_offline())
        return SyncStatus{.state = SyncState::offline, .active = record.active.has_value()};
    const auto caller = live_caller(*core);
    if (!caller) return signed_out;
    // Requests run without the store's lock, so the record and the caller are copies taken under
    // it.
    core.release();
    PageCall call{client, store, *caller};
    return compare(call, action, record, expected);
}

// Errors mean that the collection cannot be had from this account. False means that sync is off or
// waiting for a choice, or that this computer does not match the account's copy.
Result<bool> verify_collection_handoff(Store& store, net::Client& client, const CollectionHandoff& target) {
    const auto unavailable = fail("This saved collection is unavailable for the connected Tolvu account.");
    if (!is_name(target.id, 1, 100) || !is_sha256_text(target.owner_tag)) return unavailable;
    auto core = TRY(store.lock());
    const auto caller = live_caller(*core);
    if (!caller) return fail("Connect your Tolvu account to open synced collections.");
    const auto followed = TRY(read_sync_record(*core)).active;
    if (!followed) return false;
    const std::string& key = followed->stamp.account_key;
    // The tag binds the collection's id to one account, so a target made for another account is
    // refused before a request is made.
    if (sha256_hex("tolvu-library-collection-v1:" + key + ":" + target.id) != target.owner_tag) return unavailable;
    core.release();

    PageCall call{client, store, *caller};
    const auto cloud = fetch_cloud_layout(call, key);
    if (!cloud || !cloud->layout) return unavailable;
    const auto& shared = cloud->layout->collections;
    // A collection with rules does not count, even if its id fits.
    const auto wanted = std::ranges::find_if(shared, [&](auto& one) { return one.id == target.id && !one.rules; });
    if (wanted == shared.end()) return unavailable;

    const auto again = TRY(lock_again(call));
    if (!again) return unavailable;
    const auto record = TRY(read_sync_record(**again));
    // The sync turn is not held here, so a run may have changed the record during the request.
    // Only the very copy just fetched may be compared.
    if (!record.active || record.needs_review || record.active->stamp != cloud->stamp) return false;
    const auto own = TRY(build_portable_layout((*again)->preferences->document(), &*cloud->layout));
    // Compares the whole collection, not just its id.
    return std::ranges::find(own.collections, *wanted) != own.collections.end();
}

}
