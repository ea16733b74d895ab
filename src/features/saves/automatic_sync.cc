/*
 * Keeps the first Freedoom's saves in step with the cloud around play: newer ones come down before
 * the start, changed ones go up while the game runs and after it has ended. One `SyncSession` runs
 * through all of this: `sync_before_launch` makes it, `keep_for_launch` puts it into
 * `saves->unsent`, and `automatic_sync_loop` works on it from there until nothing is left to send.
 * A pass starts with `begin_run`, which decides whether the session may still act, and then works
 * through a `Sync` with a deadline. Requests go out without the store's lock, so the account and
 * the agreement are checked again around them. The launch and the loop take turns by the cloud
 * saves lock.
 */
#include "saves/automatic_sync.h"
#include "base/base64.h"
#include "base/digest.h"
#include "base/workers.h"
#include "launch/tracking.h"
#include "library/slot_owner.h"
#include "preferences/document.h"
#include "saves/freedoom.h"
#include "saves/slot_write.h"
#include "saves/state.h"
#include "storage/busy.h"

namespace saves {
namespace {

using namespace std::chrono_literals;
using Deadline = std::chrono::steady_clock::time_point;
using Phase = SyncSession::Phase;

constexpr const char *settings_changed = "The cloud sync settings or signed-in account changed.",
                     *folder_changed = "The approved save folder changed.";

// Reads the agreement anew instead of relying on the session's copy. Another generation means that
// it was changed since the run began. Callers write their changes on top of the record returned
// here.
Result<Device> revalidate_sync_session(const Core& core, const SyncContext& context) {
    if (!check_cloud_account(core, context.account)) return fail(settings_changed);
    Device device = TRY(read_agreement(core.data_folder, context.account.key, context.folder));
    if (!device.automatic || device.generation != context.generation) return fail(settings_changed);
    return device;
}

// Finds the folder afresh, since the game may have been moved while a download ran.
Result<> check_approved_save_folder(const Core& core, const Path& folder) {
    if (TRY(locate_freedoom_save_folder(core, Verify::record)) != folder) return fail(folder_changed);
    return {};
}

// A periodic run looks at the install's record only, skips files with unchanged times and waits
// between retries. The other two verify the install's content, and the final one looks at each
// planned slot again.
enum class Run : std::uint8_t { before_play, periodic, final };

// The account's record, once the session can speak for the account and the game's files are not being changed. What the
// player changed since the last run makes the session compare anew.
Result<Device> begin_run(Store& store, SyncSession& session, Run run) {
    if (run != Run::periodic) read_install_ahead(store, freedoom_phase_1);
    const auto core = TRY(store.lock());
    const std::string key = session.context.account.key;
    const auto caller = account::live_caller(*core);
    // A session made for one player does not go on for another who has signed in since.
    if (!caller || core->sessions->signed_in()->account_key != key) return fail(settings_changed);
    Path folder = TRY(run == Run::periodic ? locate_reviewed_install(*core, freedoom_phase_1, Verify::record)
                                           : locate_freedoom_save_folder(*core, Verify::content));
    Device device = TRY(read_agreement(core->data_folder, key, folder));
    session.turn_to({{key, *caller}, std::move(folder), device.generation});
    // The run still succeeds, so callers must look at the phase as well as at the result.
    if (!device.automatic) session.phase = Phase::off;
    return device;
}

// What is done for one session before a deadline.
struct Sync {
    Store& store;
    net::Client& client;
    SyncSession& session;
    // One limit for the whole pass: each request gets only what the earlier ones left of it.
    const Deadline deadline;
    Device device;                                            // the account's record, as this changes it
};

// Sends one request within what is left of the pass, at most 5 seconds: with 8 seconds left it may
// take 5, with 2 left only 2. Below 100 ms it is not tried.
Result<json::Value> automatic_sync_request(Sync& sync, std::string action, json::Object fields = {}) {
    const net::Seconds left = sync.deadline - steady_now();
    if (left < 100ms) return fail("The automatic cloud save check will retry next session.");
    SyncContext& context = sync.session.context;
    // The store is locked for the check alone, not while the request is on its way.
    const auto check = [&]() -> Result<> {
        TRY(revalidate_sync_session(*TRY(sync.store.lock()), context));
        return {};
    };
    TRY(check());
    auto answer = TRY(send_cloud_save_request(sync.client, sync.store, context.account, std::move(action),
                                              std::move(fields), std::min<net::Seconds>(left, 5s)));
    // An answer that arrives after a change of account or settings is dropped, even if the request
    // succeeded.
    TRY(check());
    return answer;
}

// Refused when something changed meanwhile: then the next run finds out how the slots stand.
Result<> record_automatic_report(const Core& core, const SyncSession& session, const Device& run) {
    const SyncContext& context = session.context;
    // Only the slot records and the report are taken from the run. Everything else stays as the
    // disk has it now.
    Device device = TRY(revalidate_sync_session(core, context));
    device.base = run.base;
    device.seen = run.seen;
    device.sent = run.sent;
    device.last = session.report;
    // Only the copy gets the time. The session's own report stays without it, so that comparing
    // reports shows real changes.
    device.last->at = now_unix_ms();
    (void)write_agreement(core.data_folder, context.account.key, context.folder, std::move(device));
    return {};
}
Result<> record_automatic_report(Sync& sync) {
    return record_automatic_report(*TRY(sync.store.lock()), sync.session, sync.device);
}

// --- How the slots stand

Result<> compare_with_cloud(Sync& sync, const Fetch& fetch) {
    const auto cloud = TRY(parse_cloud_status(TRY(automatic_sync_request(sync, "status"))));
    // `fetch` decides what happens to a save that is newer in the cloud: it is restored before
    // play and refused later. A status without saves to compare turns the session off.
    if (cloud) plan_slots(sync.session, sync.device, *cloud, fetch);
    else sync.session.phase = Phase::off;
    return {};
}

// Downloads first and locks afterwards, so account, agreement and folder are checked again before
// the slot is written. `here` is the digest of the save that was compared, and goes along to the
// write.
Result<> restore_newer_save(Sync& sync, const Remote& remote, const Digest& here) {
    const json::Value revision = remote.revision.text();
    const auto answer =
        TRY(automatic_sync_request(sync, "download", {{"slot", remote.slot}, {"revision", revision}}));
    const std::string save = TRY(verify_downloaded_save(answer, remote.slot, revision));
    // The save must be the very one that the status told of, since the comparison was made with
    // that digest.
    if (sha256_hex(save) != remote.digest)
        return fail("The cloud save changed while this PC checked its revision.");
    const SyncContext& context = sync.session.context;
    const auto core = TRY(sync.store.lock());
    Device device = TRY(revalidate_sync_session(*core, context));
    TRY(check_approved_save_folder(*core, context.folder));
    TRY(write_slot_with_retention(slot_file_path(context.folder, remote.slot), save, here));
    ++sync.session.report.restored;
    note_equal(device, remote);                               // now: the launcher may end before all slots are compared
    (void)write_agreement(core->data_folder, context.account.key, context.folder, std::move(device));
    return {};
}

// For a game that runs or has ended: the player may have the saves in use. All that is newer here goes up.
Result<> compare_late(Sync& sync) {
    TRY(compare_with_cloud(sync, [](auto&...) { return fail("This save comes with the next Play."); }));
    // With no planned digest, `upload_if_new` cannot pass over a save as one that was already
    // there at the start.
    for (auto& [slot, plan] : sync.session.plans) plan.planned.reset();
    return {};
}

// --- While the game runs, and after it

bool is_still_installed(Store& store, const Path& folder) {
    // A failed lookup compares unequal to the folder, so it counts as not installed.
    const auto core = store.lock();
    return core && locate_reviewed_install(**core, freedoom_phase_1, Verify::record) == folder;
}

// An error means that the cloud could not be asked; an empty result means that it has no save in
// this slot.
Result<std::optional<Remote>> ask_for_slot(Sync& sync, Slot slot) {
    const auto cloud = TRY(parse_cloud_status(TRY(automatic_sync_request(sync, "status"))));
    if (!cloud) return fail("Cloud save revisions could not be verified.");
    return find_save(*cloud, slot);
}

// What the cloud has then; none: somebody else's save is there.
Result<std::optional<Remote>> send_save(Sync& sync, Slot slot, SlotPlan& plan, const std::string& save,
                                        const std::string& digest) {
    // Noted before the upload so that, if its answer is lost, a later run can tell from the digest
    // that the save in the cloud came from here.
    sync.device.begin_sending(slot, digest);
    TRY(record_automatic_report(sync));                       // before anybody else can see the save there
    // At most two attempts. Say the cloud held A, and an upload of B from here arrived but its
    // answer was lost. Sending C against A is refused; the cloud then shows B, which `has_sent`
    // knows, so C is sent once more against B's revision.
    for (bool is_second = false;; is_second = true) {
        // Names the revision that the upload replaces; null says that the slot is expected to be
        // empty in the cloud.
        const json::Value replaced = plan.revision ? json::Value(plan.revision->text()) : json::Value(nullptr);
        const auto answer = automatic_sync_request(
            sync, "upload", {{"slot", slot}, {"revision", replaced}, {"contents", base64(save)}});
        if (answer) {
            auto saved = uploaded_save(*answer, slot, digest);
            if (!saved) return fail("The cloud save revision could not be verified.");
            if (saved->updated_at.whole()) return saved;
            // The upload has succeeded already, so a failed question is ignored. Another revision
            // is ignored too, as it belongs to a later upload.
            const auto told = ask_for_slot(sync, slot).value_or(std::nullopt);         // perhaps with its time
            return told && told->revision == saved->revision ? told : saved;
        }
        // The service tells this by its words only.
        const bool has_changed = answer.error().text.contains("cloud save changed");
        if (!has_changed || is_second) return std::unexpected(answer.error());

        // Perhaps by an upload whose answer was lost.
        const auto remote = TRY(ask_for_slot(sync, slot));
        if (!remote || !sync.device.has_sent(slot, remote->digest)) return std::nullopt;
        if (remote->digest == digest) return remote;
        plan.revision = remote->revision;                     // it was an earlier save from here
    }
}

// Refuses when the save has to wait.
Result<> upload_if_new(Sync& sync, Slot slot, SlotPlan& plan, Run run) {
    const Path file = slot_file_path(sync.session.context.folder, slot);
    // Taken before reading and compared after it: if they differ, the game wrote in between and
    // the content may be half old, half new.
    const auto times = FileTimes::of(file);
    const auto save = TRY(inspect_save_slot(file));
    if (!save) return {};
    if (FileTimes::of(file) != times) return fail("The game is writing this save.");
    const std::string digest = sha256_hex(*save);
    const bool is_old = run == Run::periodic && digest == plan.planned;
    // Nothing to send: the cloud has this save, it is the planned one during play, or the slot is
    // in conflict. Settling the times lets periodic runs skip the file without reading it until it
    // changes. The final run ignores `planned`, so such a save goes up then.
    if (digest == plan.acknowledged || is_old || plan.conflict) return plan.settled = times, Result<>();

    const auto now = steady_now();
    if ((run == Run::periodic && now < plan.retry) || sync.deadline - now < 100ms)
        return fail("This cloud save is waiting to retry.");
    // Set before sending, so that a failure waits too: after one at 0 seconds, the periodic passes
    // refuse this slot until 15.
    plan.retry = now + 15s;
    const auto saved = TRY(send_save(sync, slot, plan, *save, digest));
    // A conflict counts as done. As a failure it would keep the session unsent and be tried again
    // and again.
    if (!saved) {
        plan.conflict = true;
        sync.session.report.conflicts.insert(slot);
        return {};
    }
    // Assigning a whole new plan also resets the retry time, so the next change goes up without
    // waiting.
    plan = {.acknowledged = digest, .revision = saved->revision, .settled = times};
    note_equal(sync.device, *saved);
    ++sync.session.report.uploaded;
    return {};
}

// Sends what is new. Answers whether nothing is left to send.
bool send_new_saves(Sync& sync, Run run) {
    SyncSession& session = sync.session;
    const bool is_first = session.phase == Phase::begun;
    // The comparison before the start may not have happened, for lack of time or because an
    // earlier launcher left the session. Nothing can be sent before it succeeds.
    if (is_first && !compare_late(sync)) return false;
    if (session.phase == Phase::off) return true;

    const Report before = session.report;
    bool is_done = true;
    // Starts afresh on each pass, so that a failure from an earlier pass does not stay in the
    // report once it is made good.
    session.report.pending = session.pending_at_start;
    for (auto& [slot, plan] : session.plans) {
        const auto times = FileTimes::of(slot_file_path(session.context.folder, slot));
        if (!times || (run == Run::periodic && times == plan.settled)) continue;
        // Asked again for each slot, as uploads take time and the game may be removed meanwhile.
        // The answer is no, so the session is kept.
        if (!is_still_installed(sync.store, session.context.folder)) return false;
        // One slot that has to wait does not hold up the others.
        if (!upload_if_new(sync, slot, plan, run)) is_done = false;
    }
    session.report.pending |= !is_done;
    // A periodic pass that changed nothing writes nothing, which spares the disk a write every few
    // seconds.
    if (run == Run::final || is_first || session.report != before) (void)record_automatic_report(sync);
    return is_done;
}

void send_during_play(Store& store, net::Client& client, SyncSession& session) {
    if (steady_now() < session.next_check) return;
    // Set before anything can fail, so that a failed start of the run waits as well.
    session.next_check = steady_now() + 3s;
    auto device = begin_run(store, session, Run::periodic);
    if (!device) return;
    Sync sync{store, client, session, steady_now() + 8s, std::move(*device)};
    // A session still in `begun` could not be compared with the cloud, so the next attempt comes
    // after 15 seconds instead of 3.
    if (!send_new_saves(sync, Run::periodic) && session.phase == Phase::begun) session.next_check = steady_now() + 15s;
}

// --- What still has to go up

// Kept from a game's start until all its saves are in the cloud: here, and on the disk for the next launcher.
void keep_unsent(const Core& core, std::shared_ptr<SyncSession> session) {
    // The mark on the disk and the session in memory are changed together, under the caller's
    // lock. Null clears both.
    library::note_unsent(core.data_folder, session != nullptr);
    core.saves->unsent = std::move(session);
}

// The caller gets a share of its own, so the session lives on even if a new start replaces it
// meanwhile.
std::shared_ptr<SyncSession> unsent_session(Store& store) {
    const auto core = store.lock();
    return core ? (*core)->saves->unsent : nullptr;
}

// What an earlier launcher left. Its game may still run.
void take_up_session(Store& store) {
    const auto core = store.lock();
    // A session of this launcher takes precedence over the mark on the disk.
    if (!core || (*core)->saves->unsent) return;
    const library::SlotOwner owner = library::read_slot_owner((*core)->data_folder);
    if (owner.has_unsent) (*core)->saves->unsent = std::make_shared<SyncSession>(owner.account);
}

void send_after_play(Store& store, net::Client& client, const std::shared_ptr<SyncSession>& session,
                     std::chrono::nanoseconds duration) {
    session->next_check = steady_now() + 3s;
    auto device = begin_run(store, *session, Run::final);
    if (!device || session->phase == Phase::off) return;      // what waits goes up once the player syncs again
    Sync sync{store, client, *session, steady_now() + duration, std::move(*device)};
    if (!send_new_saves(sync, Run::final)) {
        // Each failure doubles the next wait up to ten minutes: a patience of 4 minutes gives
        // waits of 4, 8, 10 and 10 minutes.
        session->next_check = steady_now() + session->patience;
        session->patience = std::min<std::chrono::seconds>(2 * session->patience, 10min);
        return;
    }
    const auto core = store.lock();
    // A new start may have put its own session there during the upload; that one must stay.
    if (core && (*core)->saves->unsent == session) keep_unsent(**core, nullptr);
}

// --- Before it starts

// Nothing when it does not come in time: the sign-in may be being renewed, and the last game's saves, or what the player
// does with his, may take longer than a start can wait.
std::optional<CloudSavesLock::Locked> wait_for_turn(Store& store, CloudSavesLock& lock, Deadline deadline,
                                                    std::stop_token stop) {
    const auto is_signed_in = [](const Core& core) { return account::live_caller(core).has_value(); };
    for (Bell bell;;) {
        // The sign-in is looked at before the turn is taken, so that waiting for it does not keep
        // others from the lock. The deadline comes after the attempt, so there is at least one
        // try.
        if (store.read(is_signed_in).value_or(false))
            if (auto turn = lock.try_lock()) return turn;
        if (steady_now() >= deadline || !bell.wait(stop, 20ms)) return std::nullopt;
    }
}

// --- From the game's start to its end

std::shared_ptr<SyncSession> begin_session(const Core& core, const std::string& account_key) {
    const auto device = read_device_sync(core.data_folder, account_key);
    const bool is_synced = device && device->automatic;
    // The install is looked up only for an account that syncs. A failed lookup means no session.
    const bool can_sync = is_synced && locate_reviewed_install(core, freedoom_phase_1, Verify::record);
    return can_sync ? std::make_shared<SyncSession>(account_key) : nullptr;
}

std::shared_ptr<SyncSession> begin_session_online(Store& store) {
    const auto core = store.lock();
    if (!core || (*core)->preferences->is_offline()) return nullptr;
    const auto* account = (*core)->sessions->signed_in();
    return account ? begin_session(**core, account->account_key) : nullptr;
}

// A game that crashed or was stopped gets no last upload, unless the one before it still waits for its own.
class CrashWatcher : public launch::Follower {
public:
    void ended(Core& core, std::optional<int> exit_code) override {
        // Only a known code other than 0 counts as a crash; without a code the session stays and
        // gets its last upload.
        if (exit_code.value_or(0) != 0) keep_unsent(core, nullptr);
    }
};

}

std::shared_ptr<SyncSession> sync_before_launch(Store& store, net::Client& client, CloudSavesLock& lock,
                                                std::string_view game, std::stop_token stop) {
    // Counted from here, so the wait for a turn and the last game's uploads use up the same 8
    // seconds.
    const Deadline deadline = steady_now() + 8s;
    if (game != freedoom_phase_1.game) return nullptr;
    const auto session = begin_session_online(store);
    if (!session) return nullptr;
    const auto turn = wait_for_turn(store, lock, deadline, stop);
    // The start goes ahead without a comparison, which the loop makes up for during play.
    if (!turn) return session;
    // The last game's saves go up first, so that the comparison below finds them in the cloud.
    // They get at most 3 seconds, or less if less is left.
    if (const auto last = unsent_session(store))
        send_after_play(store, client, last, std::min<std::chrono::nanoseconds>(deadline - steady_now(), 3s));

    auto device = begin_run(store, *session, Run::before_play);
    if (!device || session->phase == Phase::off) return session;
    Sync sync{store, client, *session, deadline, std::move(*device)};
    const auto compared = compare_with_cloud(
        sync, [&](const Remote& save, const Digest& here) { return restore_newer_save(sync, save, here); });
    // A failed comparison does not stop the game from starting; the report says that something is
    // still waiting.
    if (!compared) session->report.pending = true;
    if (session->phase != Phase::off) (void)record_automatic_report(sync);
    session->next_check = steady_now() + 3s;
    return session;
}

std::shared_ptr<launch::Follower> keep_for_launch(const Core& core, std::string_view game,
                                                  const std::optional<std::string>& player,
                                                  std::shared_ptr<SyncSession> session) {
    if (game != freedoom_phase_1.game || !player) return nullptr;
    const auto folder = locate_reviewed_install(core, freedoom_phase_1, Verify::record);
    if (!folder) return nullptr;
    // The player may have changed since the session was made, and a session speaks for one account
    // only.
    if (!session || session->context.account.key != *player) session = begin_session(core, *player);
    const bool is_synced = session && session->phase != Phase::off;
    // The play is noted even when it is not synced.
    note_play(core.data_folder, *player, *folder, is_synced);
    if (!is_synced) return nullptr;
    // Must be read before `keep_unsent` replaces the session. If one was waiting already, a crash
    // must not throw away what that one still had to send, so no watcher is made.
    const bool is_first = !core.saves->unsent;                // the new session has all that the last one left
    keep_unsent(core, std::move(session));
    return is_first ? std::make_shared<CrashWatcher>() : nullptr;
}

// Plans with a cloud status that the caller already has and sends no request itself. Only the
// resumed slot is accepted as fetched; other newer saves are left for the next start.
std::optional<LaunchSync> plan_launch_sync(Store& store, const std::string& account_key, const CloudSlots& cloud,
                                           const Remote& resumed) {
    auto session = std::make_shared<SyncSession>(account_key);
    auto device = begin_run(store, *session, Run::before_play);
    if (!device || session->phase == Phase::off) return std::nullopt;
    plan_slots(*session, *device, cloud, [&](const Remote& save, const Digest&) -> Result<> {
        if (save.slot == resumed.slot) return {};
        return fail("This save comes with the next Play.");
    });
    // The player chose this save, so a conflict found in its slot no longer counts, and the slot
    // is planned as equal to the cloud. Nothing is written to the record until
    // `record_launch_sync`.
    session->report.conflicts.erase(resumed.slot);
    session->plans[resumed.slot] = SlotPlan::agreed(resumed);
    note_equal(*device, resumed);
    return LaunchSync{std::move(session), std::move(*device)};
}

void record_launch_sync(const Core& core, const LaunchSync& planned, bool restored) {
    planned.session->report.restored = restored;
    (void)record_automatic_report(core, *planned.session, planned.device);
}

void automatic_sync_loop(Store& store, net::Client& client, CloudSavesLock& lock, std::stop_token stop) {
    const auto is_played = [&] {
        const auto core = store.lock();
        return core && launch::running_game(**core, freedoom_phase_1.game);
    };
    // What the game's runner leaves behind may work in its folder for some seconds: the last upload waits for that.
    const auto is_at_rest = [&] {
        const auto core = store.lock();
        return core && storage::ensure_game_not_played(**core, freedoom_phase_1.game);
    };
    take_up_session(store);
    std::shared_ptr<SyncSession> last;                        // that was looked after when its game had ended
    for (Bell bell; bell.wait(stop, 1s);) {
        // Tried without waiting: if a request or a start has the turn, this round is skipped and
        // the next comes a second later.
        const auto turn = lock.try_lock();
        const auto session = turn ? unsent_session(store) : nullptr;
        if (!session) continue;
        if (is_played()) {
            send_during_play(store, client, *session);
            continue;
        }
        // A session not seen here before is sent at once; the same one waits for its next check.
        // `last` shares ownership, so a new session cannot turn up at the old one's address and be
        // mistaken for it.
        const bool is_due = session != last || steady_now() >= session->next_check;
        if (!is_due || !is_at_rest()) continue;
        last = session;
        send_after_play(store, client, session, 35s);
    }
}

}
