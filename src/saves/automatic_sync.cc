/*
 * Brings cloud saves in before a start, and sends new local ones while the game runs and after it
 * ends. A start makes a session with a plan for each slot; Keeper puts it in core.saves as running
 * and, after a good exit, as finished, where the background loop or the next start picks it up.
 * The store is not kept locked across a request, so account, settings and folder are checked again
 * after each wait. The CloudSavesLock keeps two syncs from working at once.
 */
#include "saves/automatic_sync.h"
#include "base/base64.h"
#include "base/digest.h"
#include "base/workers.h"
#include "launch/tracking.h"
#include "saves/freedoom.h"
#include "saves/slot_write.h"
#include "saves/state.h"
#include "storage/busy.h"
#include <thread>

namespace saves {
namespace {

using namespace std::chrono_literals;
using Deadline = std::chrono::steady_clock::time_point;

constexpr const char *settings_changed = "The cloud sync settings or signed-in account changed.",
                     *folder_changed = "The approved save folder changed.";

// The session holds what was true when it began; this compares it with what is true now. The
// device is read from disk again, so callers get its present state and not the one from the
// session's start.
Result<Device> revalidate_sync_session(const Core& core, const SyncContext& context) {
    if (!check_cloud_account(core, context.account)) return fail(settings_changed);
    Device device = TRY(read_device_sync(core.data_folder, context.account.key));
    if (!device.automatic || device.generation != context.generation) return fail(settings_changed);
    turn_to_folder(device, context.folder);
    return device;
}

Result<> check_approved_save_folder(const Core& core, const Path& folder) {
    if (TRY(locate_freedoom_save_folder(core, Verify::record)) != folder) return fail(folder_changed);
    return {};
}

// What is done for one session before a deadline.
struct Sync {
    Store& store;
    net::Client& client;
    SyncSession& session;
    // One point in time for all requests, so a slow one leaves less for those after it.
    const Deadline deadline;
};

Result<json::Value> automatic_sync_request(Sync& sync, std::string action, json::Object fields = {}) {
    // With 2 seconds left a request gets 2 seconds, with 7 left it gets 5, and with less than 100
    // ms it is not sent at all.
    const net::Seconds left = sync.deadline - steady_now();
    if (left < 100ms) return fail("The automatic cloud save check will retry next session.");
    SyncContext& context = sync.session.context;
    const auto check = [&]() -> Result<> {
        // The store is locked for this check alone, so others can use it while the request is
        // under way.
        TRY(revalidate_sync_session(*TRY(sync.store.lock()), context));
        return {};
    };
    TRY(check());
    auto answer = TRY(send_cloud_save_request(sync.client, sync.store, context.account, std::move(action),
                                              std::move(fields), std::min<net::Seconds>(left, 5s)));
    // An answer that arrives after the account or settings have changed is dropped, even if the
    // cloud has already acted on the request.
    TRY(check());
    return answer;
}

// Refused when something changed meanwhile: then the next session finds out how the slots stand.
Result<> record_automatic_report(const Core& core, const SyncSession& session, const Device& run) {
    // Only the base, what was seen and the report are carried over into the freshly read record,
    // so other settings keep the values they have on disk.
    Device device = TRY(revalidate_sync_session(core, session.context));
    device.base = run.base;
    device.seen = run.seen;
    device.last = session.report;
    device.last->at = now_unix_ms();
    (void)write_device_sync(core.data_folder, session.context.account.key, device);
    return {};
}

// --- Before the game starts

struct Beginning {
    SyncContext context;
    Device device;
};

// Nothing when this player's saves are not synced here.
std::optional<Beginning> begin_sync(Store& store, Verify verify) {
    const auto core = store.lock();
    const auto caller = core ? community::live_caller(**core) : std::nullopt;
    if (!caller) return std::nullopt;
    const std::string& key = (*core)->sessions->signed_in()->account_key;
    auto device = read_device_sync((*core)->data_folder, key);
    if (!device || !device->automatic) return std::nullopt;
    auto folder = locate_freedoom_save_folder(**core, verify);
    if (!folder) return std::nullopt;
    turn_to_folder(*device, *folder);
    // Braces evaluate from left to right, so the generation is read before the device is moved
    // away.
    return Beginning{{{key, *caller}, std::move(*folder), device->generation}, std::move(*device)};
}

// What the player does with saves, or the last game's upload, may take longer than a start can wait.
std::optional<CloudSavesLock::Locked> wait_for_turn(CloudSavesLock& lock, Deadline deadline) {
    while (true) {
        // The lock is tried before the clock is read, so there is one attempt even when the
        // deadline has passed. An empty turn means that time ran out.
        if (auto turn = lock.try_lock(); turn || steady_now() >= deadline) return turn;
        std::this_thread::sleep_for(20ms);
    }
}

std::shared_ptr<SyncSession> take_pending_sync(Store& store) {
    const auto core = store.lock();
    // The exchange leaves nothing behind, so the loop and a start cannot both send the same
    // finished session.
    return core ? std::exchange((*core)->saves->finished, {}) : nullptr;
}

Result<> restore_newer_save(Sync& sync, const Remote& remote, const Digest& here) {
    const json::Value revision = remote.revision.text();
    const auto answer =
        TRY(automatic_sync_request(sync, "download", {{"slot", remote.slot}, {"revision", revision}}));
    const std::string save = TRY(verify_downloaded_save(answer, remote.slot, revision));
    // The digest comes from the earlier status answer and the contents from a later request, so a
    // save replaced in between shows here.
    if (sha256_hex(save) != remote.digest)
        return fail("The cloud save changed while this PC checked its revision.");
    const SyncContext& context = sync.session.context;
    // From here the store stays locked until the file is written, so the settings checked next
    // cannot change before the write.
    const auto core = TRY(sync.store.lock());
    TRY(revalidate_sync_session(*core, context));
    TRY(check_approved_save_folder(*core, context.folder));
    TRY(write_slot_with_retention(slot_file_path(context.folder, remote.slot), save, here));
    ++sync.session.report.restored;
    return {};
}

// False: the player has cloud saves turned off.
Result<bool> restore_and_plan_slots(Sync& sync, Device& device) {
    // There are three outcomes: an error when the cloud's state could not be read, false when
    // there is nothing to sync, and true once the slots are planned. A slot whose download fails
    // does not make this function fail.
    const auto cloud = TRY(parse_cloud_status(TRY(automatic_sync_request(sync, "status"))));
    if (!cloud) return false;
    plan_slots(sync.session, device, *cloud,
               [&](const Remote& save, const Digest& here) { return restore_newer_save(sync, save, here); });
    return true;
}

// --- While it runs, and after it

// The device's record, if the session may still send its saves.
Result<Device> begin_run(Store& store, const SyncContext& context, Run run) {
    // Done before the store is locked below, ahead of the lookup by content that only the final
    // run makes. Periodic runs come every few seconds and are content with the record.
    if (run == Run::final) read_install_ahead(store, freedoom_phase_1);
    const auto core = TRY(store.lock());
    const Path folder = TRY(run == Run::final ? locate_freedoom_save_folder(*core, Verify::content)
                                              : locate_reviewed_install(*core, freedoom_phase_1, Verify::record));
    if (folder != context.folder) return fail(folder_changed);
    return revalidate_sync_session(*core, context);
}

bool is_still_installed(Store& store, const Path& folder) {
    const auto core = store.lock();
    // A failed lookup compares unequal to the folder, so it counts as not installed.
    return core && locate_reviewed_install(**core, freedoom_phase_1, Verify::record) == folder;
}

// The save's revision in the cloud; none when somebody else's save is there.
Result<std::optional<Uuid>> send_save(Sync& sync, Slot slot, const SlotPlan& plan, const std::string& save,
                                      const std::string& digest) {
    // Names the revision this save is meant to replace, or null if the session knows of none.
    const json::Value replaced = plan.revision ? json::Value(plan.revision->text()) : json::Value(nullptr);
    const auto answer = automatic_sync_request(
        sync, "upload", {{"slot", slot}, {"revision", replaced}, {"contents", base64(save)}});
    if (answer) {
        const auto revision = uploaded_revision(*answer, slot, digest);
        if (!revision) return fail("The cloud save revision could not be verified.");
        return revision;
    }
    // This refusal is recognised by its wording alone, so the text has to match the service's
    // message. Other errors go to the caller, which tries again later.
    if (answer.error().text.find("cloud save changed") == std::string::npos) return std::unexpected(answer.error());

    // Perhaps by an upload whose answer was lost.
    const auto cloud = TRY(parse_cloud_status(TRY(automatic_sync_request(sync, "status"))));
    if (!cloud) return fail("Cloud save revisions could not be verified.");
    const auto remote = cloud->find(slot);
    // If an upload arrived but its answer did not, the next try is refused, yet the cloud holds
    // the same digest; its revision is then taken as ours. With another digest, or no save, the
    // caller records a conflict.
    if (remote == cloud->end() || remote->second.digest != digest) return std::nullopt;
    return remote->second.revision;
}

// Refuses when the save has to wait.
Result<> upload_if_new(Sync& sync, Slot slot, SlotPlan& plan, Device& device, Run run) {
    const Path file = slot_file_path(sync.session.context.folder, slot);
    // Taken before the contents are read and compared afterwards, so a write in between is
    // noticed. They are also what settled gets, so that a later write makes the file look new
    // again.
    const auto times = FileTimes::of(file);
    const auto save = TRY(inspect_save_slot(file));
    if (!save) return {};
    if (FileTimes::of(file) != times) return fail("The game is writing this save.");
    const std::string digest = sha256_hex(*save);
    // While the game runs, contents that are still as planned are not sent; the final run does not
    // make this exception.
    const bool is_old = run == Run::periodic && digest == plan.planned;
    // Settled times let periodic runs pass over the file without reading it until it is written
    // again. A slot in conflict ends here too, so this session does not send it any more.
    if (digest == plan.acknowledged || is_old || plan.conflict) return plan.settled = times, Result<>();

    const auto now = steady_now();
    // Stands before the retry time is set, so running out of time does not put off the next
    // attempt. The final run ignores the retry time but not the deadline.
    if ((run == Run::periodic && now < plan.retry) || sync.deadline - now < 100ms)
        return fail("This cloud save is waiting to retry.");
    // Set before sending, so that a failure also counts: after a failed try at second 100,
    // periodic runs leave the slot alone until 115.
    plan.retry = now + 15s;
    const auto revision = TRY(send_save(sync, slot, plan, *save, digest));
    if (!revision) {
        plan.conflict = true;
        sync.session.report.conflicts.insert(slot);
        return {};
    }
    // Replaces the whole plan, so members not named here, such as the retry time, go back to their
    // defaults and the next change can be sent at once. The device is changed in memory only;
    // run_automatic_upload has it recorded.
    plan = {.acknowledged = digest, .revision = revision, .settled = times};
    update_base_digest(device, slot, digest);
    ++sync.session.report.uploaded;
    return {};
}

// Where the loop below finds the session of the game that runs, and that of the last one.
class Keeper : public launch::Follower {
public:
    explicit Keeper(std::shared_ptr<SyncSession> session) : session(std::move(session)) {}
    void played(Core& core, std::uint64_t, bool) override { core.saves->running = session; }
    void ended(Core& core, std::optional<int> exit_code) override {
        core.saves->running.reset();
        // A game that failed, or whose exit code is unknown, gets no final upload, though its
        // session stops running all the same.
        if (exit_code == 0) core.saves->finished = session;
    }

private:
    const std::shared_ptr<SyncSession> session;
};

}

std::shared_ptr<SyncSession> sync_before_launch(Store& store, net::Client& client, CloudSavesLock& lock,
                                                std::string_view game) {
    const Deadline deadline = steady_now() + 8s;
    // A cheap first look, whose result is thrown away: without sync the start does not wait for
    // the lock.
    if (game != freedoom_phase_1.game || !begin_sync(store, Verify::record)) return nullptr;
    const auto turn = wait_for_turn(lock, deadline);
    if (!turn) return nullptr;
    // The last game's saves go up first, so that the comparison below does not take them for
    // differences from the cloud. The time this takes comes out of the same eight seconds.
    if (const auto last = take_pending_sync(store)) run_automatic_upload(store, client, *last, Run::final, 3s);

    read_install_ahead(store, freedoom_phase_1);
    // Begun afresh, because the upload above may have changed the device's record, and this time
    // the install is verified by content.
    auto beginning = begin_sync(store, Verify::content);
    if (!beginning) return nullptr;
    auto session = std::make_shared<SyncSession>(std::move(beginning->context));
    Sync sync{store, client, *session, deadline};
    const auto planned = restore_and_plan_slots(sync, beginning->device);
    if (planned && !*planned) return nullptr;
    // A failure is still recorded as pending, but the game then starts without a session, so
    // nothing is uploaded while it runs.
    if (!planned) session->report.pending = true;
    if (const auto core = store.lock()) (void)record_automatic_report(**core, *session, beginning->device);
    session->next_check = steady_now() + 3s;
    return planned ? session : nullptr;
}

std::shared_ptr<launch::Follower> keep_for_launch(const Core& core, std::shared_ptr<SyncSession> session) {
    // Without a session, or with the install in another folder, there is no follower, and the
    // session does not reach the loop.
    const bool fits =
        session && locate_reviewed_install(core, freedoom_phase_1, Verify::record) == session->context.folder;
    return fits ? std::make_shared<Keeper>(std::move(session)) : nullptr;
}

std::optional<LaunchSync> plan_launch_sync(Store& store, const CloudSlots& cloud, const Remote& resumed) {
    auto beginning = begin_sync(store, Verify::record);
    if (!beginning) return std::nullopt;
    LaunchSync planned{std::make_shared<SyncSession>(std::move(beginning->context)),
                       std::move(beginning->device)};
    SyncSession& session = *planned.session;
    plan_slots(session, planned.device, cloud, [&](const Remote& save, const Digest&) -> Result<> {
        // The start itself brings this slot's save, so it passes here without a download. The
        // error for the others leaves them as they are on this computer.
        if (save.slot == resumed.slot) return {};
        return fail("This save comes with the next Play.");
    });
    session.report.conflicts.erase(resumed.slot);
    // The slot is treated as if the cloud's save were already in place, so the caller has to put
    // it there before begin_launch_sync records this.
    session.plans[resumed.slot] = SlotPlan::agreed(resumed);
    update_base_digest(planned.device, resumed.slot, resumed.digest);
    return planned;
}

std::shared_ptr<launch::Follower> begin_launch_sync(const Core& core, LaunchSync planned, bool restored) {
    core.saves->finished.reset();                             // the new session has all that the last one left
    planned.session->report.restored = restored;
    // If account or settings have changed since planning, the game gets no follower and its saves
    // are not synced.
    if (!record_automatic_report(core, *planned.session, planned.device)) return nullptr;
    return std::make_shared<Keeper>(std::move(planned.session));
}

void run_automatic_upload(Store& store, net::Client& client, SyncSession& session, Run run,
                          std::chrono::milliseconds duration) {
    if (run == Run::periodic && steady_now() < session.next_check) return;
    // Set before the checks below, so a run that is refused also waits three seconds for the next.
    // The final run pays no heed to it.
    session.next_check = steady_now() + 3s;
    auto device = begin_run(store, session.context, run);
    if (!device) return;

    Sync sync{store, client, session, steady_now() + duration};
    const Report before = session.report;
    // Worked out anew in each run: a slot that failed earlier and has now been sent no longer
    // counts as pending.
    session.report.pending = session.pending_at_start;
    for (auto& [slot, plan] : session.plans) {
        const auto times = FileTimes::of(slot_file_path(session.context.folder, slot));
        if (!times || (run == Run::periodic && times == plan.settled)) continue;
        // Earlier slots may have taken seconds to send, so the install is looked up again before
        // the next file is read.
        if (!is_still_installed(store, session.context.folder)) return;
        if (!upload_if_new(sync, slot, plan, *device, run)) session.report.pending = true;
    }
    // Saves writing the record when a periodic run changed nothing. An upload raises its count in
    // the report, so a new base digest gets past this line; the final run is recorded in any case.
    if (run == Run::periodic && session.report == before) return;
    if (const auto core = store.lock()) (void)record_automatic_report(**core, session, *device);
}

void automatic_sync_loop(Store& store, net::Client& client, CloudSavesLock& lock, std::stop_token stop) {
    // What the game's runner leaves behind may work in its folder for some seconds: the last upload waits for that.
    const auto finished_session = [&]() -> std::shared_ptr<SyncSession> {
        const auto core = store.lock();
        // While something still holds the game's files, the session stays where it is and is
        // looked for again a second later.
        if (!core || !(*core)->saves->finished || storage::who_has_files(**core, freedoom_phase_1.game)) return nullptr;
        return std::exchange((*core)->saves->finished, {});
    };
    const auto running_session = [&]() -> std::shared_ptr<SyncSession> {
        const auto core = store.lock();
        return core ? (*core)->saves->running : nullptr;
    };
    Bell bell;
    while (bell.wait(stop, 1s)) {
        // Does not wait: if a start or the player is busy with saves, this round is skipped.
        // Because the lock is taken before the sessions are looked up, a finished one cannot be
        // taken out and then left unsent for want of a turn.
        const auto turn = lock.try_lock();
        if (!turn) continue;
        // A running game comes first, so a finished session waits until none runs or the next
        // start takes it. The loop turns every second, but run_automatic_upload lets a periodic
        // run through only every three.
        if (const auto session = running_session())
            run_automatic_upload(store, client, *session, Run::periodic, 8s);
        else if (const auto finished = finished_session())
            run_automatic_upload(store, client, *finished, Run::final, 35s);
    }
}

}
