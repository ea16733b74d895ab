/*
 * Keeps the chosen files, the upload records and the single running transfer behind one lock, with
 * the records mirrored in a journal on disk. Starting or resuming first confirms the account with
 * the service, then go_on binds a selection to the record, saves it and hands a copy to the
 * worker. The worker comes back through note, the progress callback and end, each of which takes
 * the lock for itself. Questions to the service and the inspection of files happen before the lock
 * is taken. Where a save fails in begin, go_on or note, the change in memory is undone.
 */
#include "uploads/uploads.h"
#include "base/text.h"
#include "uploads/account.h"
#include "uploads/journal.h"
#include <algorithm>

namespace uploads {
namespace {

// Matches the account key as well as the id, so that one account cannot reach another's record.
// Gives the end of the list if there is none.
auto find_upload(std::vector<Upload>& operations, std::string_view id, std::string_view account_key) {
    return std::ranges::find_if(operations,
                                [&](auto& one) { return one.id == id && one.account_key == account_key; });
}

}

// A selection of another identity counts as unknown. The pointer is good only while the state is
// locked, as the entry may be erased afterwards.
const Selection* State::selection(const std::string& id, std::uint64_t owner) const {
    const auto found = selections.find(id);
    return found != selections.end() && found->second->owner == owner ? found->second.get() : nullptr;
}

Uploads::Uploads(Store& store, net::Client& client, const files::Path& data_folder)
    : store(store), client(client), folder(data_folder / "private-media-uploads-v1") {
    auto operations = load_journal(folder);
    // If the journal cannot be read, the list stays empty and the error is kept for usable(),
    // which commands ask before they get this object.
    if (operations) (*state.lock())->operations = std::move(*operations);
    else is_usable = std::unexpected(std::move(operations.error()));
}

void Uploads::pause_all() {
    // The transfer stays active until its worker reaches end().
    if (auto now = state.lock(); now && (*now)->active) (*now)->active->stop.request_stop();
}

Result<Guarded<State>::Locked> Uploads::hold_for_restart() {
    // The lock itself is the answer. As go_on needs it to start a transfer, none can begin while
    // the caller holds it.
    auto now = TRY(state.lock());
    if (now->active) return fail("Pause project media uploads before restarting the app.");
    return now;
}

// ---- The account

Result<State::MediaAccount> Uploads::ask_account(std::uint64_t identity) {
    const auto answer = TRY(send_service_request(store, client, identity, "account", json::Object()));
    const auto* key = answer.find<std::string>("accountKey");
    if (!key || !is_visible(*key, 1, 128)) return fail("Confirm the connected uploading account.");
    // A key alone is not enough: the account must be connected, must not lack its grant, and must
    // have an active profile.
    if (!answer.has("connected", true) || answer.has("needsCommunityGrant", true) ||
        !answer.has_at("/profile/status", "active"))
        return fail("Reconnect with Project media access and an active profile before uploading.");
    return State::MediaAccount{identity, *key};
}

Result<> Uploads::confirm_account() {
    const auto who = current_uploader(store);
    // The service is asked before the lock is taken, so that a slow answer does not block the
    // state for others.
    auto account = who ? ask_account(who->identity) : std::unexpected(who.error());
    auto now = TRY(state.lock());
    // Selections survive only if the same identity is confirmed again. The first confirmation,
    // with no account stored yet, drops nothing.
    if (!account || (now->account && now->account->identity != account->identity)) now->selections.clear();
    if (account) {
        now->account = std::move(*account);
        return {};
    }
    now->account.reset();
    // Reached only when the account could not be confirmed. If a different one was confirmed, the
    // running transfer ends through its own account check.
    if (now->active) now->active->stop.request_stop();
    return std::unexpected(std::move(account.error()));
}

Result<Uploads::Context> Uploads::context() {
    const auto who = TRY(current_uploader(store));
    const auto account = TRY(state.read([](const State& now) { return now.account; }));
    // The account confirmed last must still be the one signed in now, so confirm_account has to
    // succeed before anything that needs a context.
    if (!account || account->identity != who.identity) return fail("Refresh the current media account before continuing.");
    return Context{who.identity, account::session_tag(*who.token), account->key};
}

Result<std::uint64_t> Uploads::owner() { return TRY(context()).owner; }

Result<Status> Uploads::status() {
    // Without a confirmed account the view is made from an empty state, so it shows no records or
    // selections of anyone.
    const auto who = context();
    return state.read([&](const State& now) { return who ? status_of(now, who->session_tag) : status_of({}, {}); });
}

// ---- What was chosen

Result<SelectionView> Uploads::add_selection(const files::Path& path) {
    const auto who = TRY(context());
    // Checked early to spare the inspection of a file that has no place, and again under the lock,
    // because other selections may have been added in the meantime.
    if (TRY(state.read([](const State& now) { return now.selections.size(); })) >= most_selections)
        return fail("Remove an unused selected file before choosing another (up to eight at once).");
    const Check same_account = [&] { return ensure_same_account(store, who.owner); };
    // Shared, so that a running transfer keeps its selection even if the entry is erased from the
    // map.
    const auto selection =
        std::make_shared<const Selection>(TRY(inspect_media_file(path, who.owner, same_account)));
    auto now = TRY(state.lock());
    TRY(same_account());
    if (now->selections.size() >= most_selections)
        return fail("Remove an unused selected file before choosing another.");
    now->selections.emplace(selection->id, selection);
    return view_of(*selection);
}

Result<> Uploads::release_selection(const std::string& id) {
    const auto who = TRY(context());
    auto now = TRY(state.lock());
    if (std::ranges::any_of(now->operations,
                            [&](auto& one) { return now->is_active(one.id) && one.selection_id == id; }))
        return fail("Pause the active upload before releasing its selected file.");
    // An id that is unknown or belongs to another identity is left alone, and the call still
    // succeeds.
    if (now->selection(id, who.owner)) now->selections.erase(id);
    return {};
}

// ---- What is sent

Result<std::string> Uploads::begin(const std::string& selection_id, const std::string& space_id,
                                   const std::string& project_id) {
    TRY(confirm_account());
    const auto who = TRY(context());
    if (!is_canonical_uuid(space_id) || !is_project_id(project_id))
        return fail("Choose a creator workspace and catalogue project.");

    auto now = TRY(state.lock());
    auto& operations = now->operations;
    // One selection leads to one record per account. Beginning again with the same file and
    // project therefore goes on with the known upload and does not create a second.
    const auto known = std::ranges::find_if(operations, [&](auto& one) {
        return one.selection_id == selection_id && one.account_key == who.account_key;
    });
    std::string id = known != operations.end() ? known->id : Uuid::random().text();
    if (known != operations.end()) {
        if (known->space_id != space_id || known->project_id != project_id)
            return fail("This file selection already belongs to another upload. "
                        "Select it again for a different project.");
    } else {
        if (now->active) return fail("Wait for or pause the current upload first.");
        if (operations.size() >= most_operations)
            return fail("Clear completed local transfer records before starting another upload.");
        const auto* selection = now->selection(selection_id, who.owner);
        if (!selection) return fail("Choose this file again for the current account.");
        // Both request keys are made once and stored with the record, so that later tries repeat
        // the same requests to the service.
        operations.push_back({.id = id,
                              .selection_id = selection_id,
                              .session_tag = who.session_tag,
                              .account_key = who.account_key,
                              .space_id = space_id,
                              .project_id = project_id,
                              .file = selection->info,
                              .reserve_key = Uuid::random().text(),
                              .complete_key = Uuid::random().text()});
        // The record must be in the journal before anything is sent. If that fails it is taken out
        // again, so that memory and disk agree.
        if (auto saved = save_journal(folder, operations); !saved) {
            operations.pop_back();
            return std::unexpected(std::move(saved.error()));
        }
    }
    // Needed because go_on takes the same lock itself.
    now.release();
    TRY(go_on(who, id, {}));
    return id;
}

Result<> Uploads::resume(const std::string& id, const std::optional<std::string>& selection_id) {
    TRY(confirm_account());
    return go_on(TRY(context()), id, selection_id);
}

Result<> Uploads::go_on(const Context& who, const std::string& id, const std::optional<std::string>& selection_id) {
    auto now = TRY(state.lock());
    const auto found = find_upload(now->operations, id, who.account_key);
    if (found == now->operations.end()) return fail("Choose an original transfer for this account.");
    // Nothing is left to do for a finished or running upload, so asking again is a success.
    if (found->phase == "ready" || now->is_active(id)) return {};
    if (now->active) return fail("Pause the active upload before resuming another.");

    const std::string chosen = selection_id.value_or(found->selection_id);
    std::shared_ptr<const Selection> selection;
    // The lookup before it has proved that the id is there, so the square brackets cannot insert
    // an empty entry.
    if (now->selection(chosen, who.owner)) selection = now->selections[chosen];
    // Going on without a file is allowed if the caller named none and a reservation exists: the
    // service may already have all the bytes. A selection named explicitly must be there.
    if (!selection && (selection_id || !found->asset_id))
        return fail("Reselect the original file to resume this private upload.");
    if (selection && !selection->info.same_content(found->file)) {
        found->error = "Choose the exact original file: its type, size and SHA-256 must match this transfer.";
        return fail(*found->error);
    }
    // A selection belongs to one transfer, since begin finds the record by it, and end and forget
    // drop the selection by the id in the record.
    if (std::ranges::any_of(now->operations, [&](auto& one) {
            return one.id != id && one.selection_id == chosen && one.account_key == who.account_key;
        }))
        return fail("This selection is already bound to another transfer. Select the file again.");

    // Kept to restore the record if the journal cannot be written.
    Upload before = *found;
    found->selection_id = chosen;
    found->session_tag = who.session_tag;
    found->phase = "reserving";
    found->error.reset();
    if (auto saved = save_journal(folder, now->operations); !saved) {
        *found = std::move(before);
        return std::unexpected(std::move(saved.error()));
    }
    return start(*now, *found, std::move(selection), who.owner);
}

// Under the lock, which the transfer before it needs no more: freeing its place was the last that it did there.
Result<> Uploads::start(State& now, Upload& upload, std::shared_ptr<const Selection> selection,
                        std::uint64_t owner) {
    std::stop_source stop;
    // Captures the upload by value, so the worker changes its own copy and the shared record
    // follows only through note().
    auto run = [=, this, selection = std::move(selection)](std::stop_token exit) {
        // Joins two ways to stop: the worker's exit and the source kept in the active entry.
        // Copies of a stop source share one state, so either reaches the transfer.
        std::stop_callback at_exit(exit, [stop] { std::stop_source(stop).request_stop(); });
        Transfer transfer{
            .store = store, .client = client, .folder = folder, .upload = upload, .selection = selection,
            .owner = owner, .stop = stop.get_token(),
            .note = [this](const Upload& upload) { return note(upload); },
            .progress = [this](std::uint64_t bytes) { if (auto now = state.lock()) (*now)->transferred = bytes; }};
        // An exception becomes an ordinary error of the upload, so that end() still runs and frees
        // the place for the next transfer.
        try {
            run_transfer(transfer);
        } catch (const std::exception&) {
            transfer.upload.phase = "error";
            transfer.upload.fail_with("The private upload action was interrupted.");
            (void)note(transfer.upload);
        }
        end(transfer.upload);
    };
    // Set before the worker starts and undone if it cannot. The caller holds the lock, so the new
    // thread cannot touch the state before this is settled.
    now.active = {upload.id, stop};
    // Begins with the parts already noted, so that a resumed film does not seem to start from
    // zero.
    now.transferred = bytes_of_parts(upload.parts.size(), upload.file.size_bytes);
    if (worker.start("tolvu-upload", std::move(run))) return {};
    now.active.reset();
    now.transferred = 0;
    upload.phase = "error";
    upload.fail_with("The private upload action was interrupted.");
    (void)save_journal(folder, now.operations);
    return fail(*upload.error);
}

Result<> Uploads::note(const Upload& upload) {
    auto now = TRY(state.lock());
    const auto found = find_upload(now->operations, upload.id, upload.account_key);
    if (found == now->operations.end()) return fail("The original upload record is unavailable.");
    // The whole record is replaced by the worker's copy. If saving fails the old one returns, and
    // the error ends the transfer's current step.
    Upload before = std::exchange(*found, upload);
    auto saved = save_journal(folder, now->operations);
    now->storage_problem.reset();
    if (!saved) {
        *found = std::move(before);
        now->storage_problem = saved.error().text;
    }
    return saved;
}

void Uploads::end(const Upload& upload) {
    auto now = state.lock();
    if (!now) return;
    // A finished upload needs its selection no more. After a pause or an error it stays, so that
    // resuming need not ask for the file again.
    if (upload.phase == "ready") (*now)->selections.erase(upload.selection_id);
    (*now)->active.reset();
    (*now)->transferred = 0;
}

Result<> Uploads::pause(const std::string& id) {
    auto now = TRY(state.lock());
    if (!now->is_active(id)) return fail("This transfer is not active.");
    // Only asks. The phase changes to paused once the transfer notices, and until end() has run no
    // other upload can start.
    now->active->stop.request_stop();
    return {};
}

Result<> Uploads::forget(const std::string& id) {
    const auto who = TRY(context());
    auto now = TRY(state.lock());
    if (now->is_active(id)) return fail("Pause this transfer before clearing its local record.");
    const auto found = find_upload(now->operations, id, who.account_key);
    if (found == now->operations.end()) return fail("Choose one of this account's transfers.");
    // The shortened list is saved as a copy first, so a failed save leaves the record and its
    // selection in place.
    auto rest = now->operations;
    rest.erase(rest.begin() + (found - now->operations.begin()));
    TRY(save_journal(folder, rest));
    // Must come before the list is replaced, because found still points into the old one.
    now->selections.erase(found->selection_id);
    now->operations = std::move(rest);
    return {};
}

}
