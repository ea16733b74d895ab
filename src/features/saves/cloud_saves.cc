/*
 * Carries out one action that a page names. cloud_saves_request finds it in the `actions` table,
 * packs what it needs into a Call and runs it, holding the CloudSavesLock if it changes saves.
 * Actions speak to the service through Call::ask and to the library through Call::lock, and both
 * check the account again. The library is not held during a request: an action asks first and
 * locks afterwards, or releases the lock in between. Whatever was read before such a gap has to be
 * compared again after it, mostly by digest or revision.
 */
#include "saves/cloud_saves.h"
#include "base/base64.h"
#include "base/digest.h"
#include "base/text.h"
#include "downloads/updates.h"
#include "json/read.h"
#include "launch/start.h"
#include "library/slot_owner.h"
#include "saves/automatic_sync.h"
#include "saves/export_file.h"
#include "saves/freedoom.h"
#include "saves/local_saves.h"
#include "saves/save_archive.h"
#include "saves/slot_write.h"
#include "storage/busy.h"
#include <algorithm>

namespace saves {
namespace {

constexpr const char* not_enabled = "Enable cloud saves for Freedoom Phase 1 first.";

// One action while it runs. `action` and `data` refer to the parameters of cloud_saves_request, so
// a Call must not outlive that function.
struct Call {
    Store& store;
    net::Client& client;
    shell::Shell& shell;
    const std::string& action;
    const json::Value& data;
    CloudAccount account;

    Result<json::Value> ask(std::string action, json::Object fields = {}) {
        return send_cloud_save_request(client, store, account, std::move(action), std::move(fields));
    }
    // The library, while the account that asked is still signed in.
    Result<Store::Locked> lock() {
        auto core = TRY(store.lock());
        // The player may sign out or switch accounts during a request or an open dialog, so each
        // new hold on the library checks this anew.
        TRY(check_cloud_account(*core, account));
        return core;
    }
};

// --- What pages send

Result<Slot> read_slot(const json::Value& data, std::string_view field = "slot",
                       const char* refusal = "Choose a valid save slot.") {
    const auto slot = data.whole(field);
    if (!slot || !is_slot(*slot)) return fail(refusal);
    return *slot;
}

// Of the save that the player sees in the slot; none: the slot is empty.
Result<std::optional<std::string>> read_local_digest(const json::Value& data) {
    // A null and a missing field differ: null says that the page showed an empty slot, while a
    // missing or malformed digest is refused.
    auto* value = data.find("localDigest");
    if (value && *value == json::Value(nullptr)) return std::nullopt;
    auto* digest = data.find<std::string>("localDigest");
    if (!digest || !is_sha256_text(*digest)) return fail("Refresh the local save and choose it again.");
    return *digest;
}

// Answers with the parsed id written out again, not with the page's own text, so that it can be
// compared with the text() of a revision from the cloud.
Result<std::string> read_uuid(const json::Value& data, std::string_view field, const char* refusal) {
    auto* text = data.find<std::string>(field);
    const auto id = text ? Uuid::parse_any(*text) : std::nullopt;
    if (!id) return fail(refusal);
    return id->text();
}

// A field that is missing becomes null. Fields that go to the service this way are not judged
// here.
json::Value as_given(const json::Value& data, std::string_view field) {
    auto* value = data.find(field);
    return value ? *value : json::Value(nullptr);
}

// --- How things stand, and settings

// What the next game will find: the slots whose save goes up, comes down, or waits for the player to choose.
json::Object compare_slots(const Device& device, const std::vector<SlotDescription>& saves, const CloudSlots& cloud) {
    // A slot without a file gets a default Result from here[slot] below, so empty slots are
    // compared as well, and an unreadable file goes in as an error. If slot 1 is newer here, slot
    // 2 is newer in the cloud and the others are the same, the result is {"1": "upload", "2":
    // "download"}.
    std::map<Slot, Result<Digest>> here;
    for (auto& save : saves) {
        if (auto* readable = std::get_if<LocalSave>(&save)) here[readable->slot] = readable->digest;
        else here[std::get<UnreadableSave>(save).slot] = fail(std::get<UnreadableSave>(save).error);
    }
    json::Object different;
    for (const Slot slot : all_slots) {
        const auto standing = compare_saves(slot, here[slot], cloud, device);
        if (standing != Standing::same)
            different[std::to_string(slot)] = standing == Standing::newer_here       ? "upload"
                                              : standing == Standing::newer_in_cloud ? "download"
                                                                                     : "choose";
    }
    return different;
}

// Slots with the same digest on both sides. Unreadable saves and slots that the cloud lacks are
// left out, and so are slots that are empty here.
std::vector<Remote> equal_slots(const std::vector<SlotDescription>& saves, const CloudSlots& cloud) {
    std::vector<Remote> equal;
    for (auto& save : saves) {
        auto* here = std::get_if<LocalSave>(&save);
        const auto remote = here ? find_save(cloud, here->slot) : std::nullopt;
        if (remote && remote->digest == here->digest) equal.push_back(*remote);
    }
    return equal;
}

// Needs the service's answer as it came, because it parses the cloud's slots from it. Equal slots
// are recorded before the device's state is read, so that the comparison further down starts from
// them. `cloud` has two layers: the outer one fails for an odd answer, the inner one is none while
// cloud saves are off.
json::Value describe_device(const Core& core, const std::string& key, const Result<Path>& folder,
                            const LocalSaves& here, const json::Value& answer) {
    const auto cloud = parse_cloud_status(answer);
    const bool is_comparable = folder && here.saves && cloud && *cloud;
    if (is_comparable) record_equal_slots(core.data_folder, key, *folder, equal_slots(*here.saves, **cloud));
    const auto device = folder ? read_agreement(core.data_folder, key, *folder)
                               : read_device_sync(core.data_folder, key);
    if (!device) return json::Object{{"automatic", false}, {"error", device.error().text}};
    json::Object description{{"automatic", device->automatic}, {"last", json::free(device->last)}};
    if (device->automatic && is_comparable) {
        // Unsent saves may belong to another account that used these slots before, so the key has
        // to match too.
        const library::SlotOwner owner = library::read_slot_owner(core.data_folder);
        description["next"] = compare_slots(*device, *here.saves, **cloud);
        description["sending"] = owner.has_unsent && owner.account == key;    // by itself, until the cloud has them
    }
    return description;
}

// Runs without the CloudSavesLock, so an upload can finish between its steps. It therefore reads
// the agreed base before and after the request and starts over when the two differ.
Result<json::Value> status(Call& call) {
    const auto agreed = [&](const Core& core) {
        return read_device_sync(core.data_folder, call.account.key).value_or(Device()).base;
    };
    // A save that goes up while the service answers seems to have changed on both sides. Then that is asked again.
    for (int looks = 1;; ++looks) {
        const auto before = agreed(*TRY(call.store.lock()));
        auto answer = TRY(call.ask("status"));
        // The library is held for this statement only; the scan on the next line runs without it.
        const auto folder = locate_freedoom_save_folder(*TRY(call.lock()), Verify::record);
        const auto found = folder ? scan_local_saves(*folder) : LocalSaves{.unavailable = folder.error().text};
        const auto core = TRY(call.lock());
        // Looks 1 and 2 start over after a change, and look 3 is answered as it stands. The loop
        // thus ends after three requests at most, even if saves keep going up.
        if (agreed(*core) != before && looks < 3) continue;

        auto here = json::free(found);
        auto& members = std::get<json::Object>(answer);
        // Has to come before the loop below, in which a local member replaces one of the same name
        // from the service.
        auto description = describe_device(*core, call.account.key, folder, found, answer);
        for (auto& [name, value] : std::get<json::Object>(here)) members[name] = std::move(value);
        members["deviceSync"] = std::move(description);
        return answer;
    }
}

// The service decides first. Only an explicit false that it accepted also ends automatic sync on
// this computer; switching cloud saves on leaves the device's setting alone.
Result<json::Value> configure(Call& call) {
    const json::Value enabled = as_given(call.data, "enabled");
    auto answer = TRY(call.ask("configure", {{"enabled", enabled}}));
    if (enabled != json::Value(false)) return answer;
    const auto core = TRY(call.store.lock());
    // If another account is signed in by now, the device's setting stays as it is and the answer
    // still goes back to the page.
    if (check_cloud_account(*core, call.account)) (void)set_device_sync(core->data_folder, call.account.key, false);
    return answer;
}

// Switching on needs cloud saves enabled for the account and a save folder that can be found.
// Switching off needs neither, so it also works without the service or the game.
Result<json::Value> choose_automatic_sync(Call& call) {
    auto* enabled = call.data.find<bool>("enabled");
    if (!enabled) return fail("Choose whether to sync automatically on this PC.");
    if (*enabled) {
        if (as_given(TRY(call.ask("status")), "enabled") != json::Value(true)) return fail(not_enabled);
        // Takes the store and not a locked core, so it goes before call.lock(), here as in the
        // other actions.
        read_install_ahead(call.store, freedoom_phase_1);
    }
    const auto core = TRY(call.lock());
    if (*enabled) TRY(locate_freedoom_save_folder(*core, Verify::content));
    TRY(set_device_sync(core->data_folder, call.account.key, *enabled));
    return json::Object{{"accountKey", call.account.key}, {"enabled", *enabled}};
}

// --- Between this computer and the cloud

Result<json::Value> upload(Call& call) {
    // The slot is read and checked under the library's lock, sent without it, and recorded under a
    // new one. The bytes in `save` are the ones that were checked, so a game that writes the slot
    // meanwhile does not change what is sent.
    const Slot slot = TRY(read_slot(call.data));
    const auto digest = TRY(read_local_digest(call.data));
    read_install_ahead(call.store, freedoom_phase_1);
    auto core = TRY(call.lock());
    const Path folder = TRY(locate_freedoom_save_folder(*core, Verify::content));
    const auto save = TRY(inspect_save_slot(slot_file_path(folder, slot)));
    // A page that saw an empty slot gives a digest of none, which equals no hash and ends here.
    // From here on *digest has a value.
    if (!save || sha256_hex(*save) != digest) return fail(save_changed);
    // Written before the request leaves and while the library is still held. If the upload fails,
    // this is the only record that it leaves.
    record_sending(core->data_folder, call.account.key, folder, slot, *digest);
    // Others can use the library during the request. Those that change slots still wait, as
    // cloud_saves_request holds the CloudSavesLock until the action ends.
    core.release();

    const auto answer = TRY(call.ask(
        "upload", {{"slot", slot}, {"revision", as_given(call.data, "revision")}, {"contents", base64(*save)}}));
    // The transfer is recorded only if the answer names this slot and this digest.
    const auto saved = uploaded_save(answer, slot, *digest);
    if (!saved) return fail("The save backup could not be verified.");
    const auto core_again = TRY(call.lock());
    record_slot_transfer(core_again->data_folder, call.account.key, folder, slot, saved, Transfer::uploaded);
    return answer;
}

// Lets `write` put another save into the slot that the page names. It answers whether the one before is kept. `equal` is
// the same save in the cloud, if it is the slot's newest one there.
template <class F>
Result<json::Value> change_slot(Call& call, Slot slot, const std::optional<Remote>& equal, F&& write) {
    // `write` runs with the library locked and only while the game is not played. When it fails,
    // nothing is recorded, so the record does not run ahead of the file.
    read_install_ahead(call.store, freedoom_phase_1);
    const auto core = TRY(call.lock());
    const Path folder = TRY(locate_freedoom_save_folder(*core, Verify::content));
    TRY(storage::ensure_game_not_played(*core, freedoom_phase_1.game));
    const bool is_kept = TRY(write(slot_file_path(folder, slot)));
    record_slot_transfer(core->data_folder, call.account.key, folder, slot, equal, Transfer::restored);
    return json::Object{{"slot", slot}, {"restored", true}, {"previousLocalCopy", is_kept}};
}

// None also when the service does not tell.
std::optional<Remote> newest_in_cloud(Call& call, Slot slot) {
    const auto answer = call.ask("status");
    // An answer that cannot be parsed is flattened to the same none as cloud saves that are off.
    const auto cloud = answer ? parse_cloud_status(*answer).value_or(std::nullopt) : std::nullopt;
    return cloud ? find_save(*cloud, slot) : std::nullopt;
}

// Both requests are done before change_slot locks the library. `digest` goes along to the write,
// as the slot may have changed since the page was drawn.
Result<json::Value> restore(Call& call) {
    const Slot slot = TRY(read_slot(call.data));
    const auto digest = TRY(read_local_digest(call.data));
    const json::Value revision = as_given(call.data, "revision");
    const auto answer = TRY(call.ask("download", {{"slot", slot}, {"revision", revision}}));
    const std::string save = TRY(verify_downloaded_save(answer, slot, revision));
    auto newest = newest_in_cloud(call, slot);
    // Compared by content and not by revision: an older revision with the same bytes as the newest
    // still counts as equal to the cloud. With other bytes the slot is recorded without a cloud
    // save.
    if (newest && newest->digest != sha256_hex(save)) newest.reset();         // the player chose an older one
    return change_slot(call, slot, newest,
                       [&](const Path& file) { return write_slot_with_retention(file, save, digest); });
}

// The function that restores is a template argument, so each instance is a plain function that
// fits into the `actions` table. No cloud save is passed on as equal, because none was compared.
template <auto restore_copy> Result<json::Value> restore_local(Call& call) {
    const Slot slot = TRY(read_slot(call.data));
    const auto digest = TRY(read_local_digest(call.data));
    auto* given = call.data.find<std::string>("backupDigest");
    const std::string backup = given ? *given : "";
    return change_slot(call, slot, {}, [&](const Path& file) { return restore_copy(file, digest, backup); });
}

// --- Playing on from the cloud

// The save that the player chose, if it still is the slot's newest one in the cloud.
struct Chosen {
    Remote remote;
    std::string save;
    // All slots and not just the chosen one, since plan_launch_sync compares them all.
    CloudSlots cloud;
};
// The status is asked after the download. If another computer uploads in between, the slot shows a
// new revision and the player is asked to choose again.
Result<Chosen> download_chosen(Call& call, Slot slot, const std::string& revision) {
    const auto answer = TRY(call.ask("download", {{"slot", slot}, {"revision", revision}}));
    std::string save = TRY(verify_downloaded_save(answer, slot, revision));
    auto cloud = TRY(parse_cloud_status(TRY(call.ask("status"))));
    if (!cloud) return fail(not_enabled);
    const auto remote = cloud->find(slot);
    if (remote == cloud->end() || remote->second.revision.text() != revision ||
        remote->second.digest != sha256_hex(save))
        return fail("The cloud save changed. Refresh and choose the current copy.");
    // The page's digest has to match as well, so the save is the one that the player saw and not
    // merely the one that the service now gives for this revision.
    if (as_given(call.data, "digest") != json::Value(remote->second.digest))
        return fail("The selected cloud save could not be verified.");
    return Chosen{remote->second, std::move(save), std::move(*cloud)};
}

// Everything that needs the service comes first: the update check, the download and the plan for
// syncing. Then one hold on the library lasts from finding the slot's file until the game is
// started, so nobody else who needs that lock comes between the write and the start.
Result<json::Value> resume(Call& call) {
    const std::string game(freedoom_phase_1.game);
    const Slot slot = TRY(read_slot(call.data));
    const std::string revision = TRY(read_uuid(call.data, "revision", "Choose a current cloud save."));
    const auto digest = TRY(read_local_digest(call.data));
    // An early look, so that a missing save folder ends this before anything is downloaded. The
    // folder is located again below, by content, under the lock that stays.
    TRY(locate_freedoom_save_folder(*TRY(call.lock()), Verify::record));
    TRY(downloads::require_reviewed_update_before_play(call.store, call.client, game));
    const Chosen chosen = TRY(download_chosen(call, slot, revision));
    const auto planned = plan_launch_sync(call.store, call.account.key, chosen.cloud, chosen.remote);
    read_install_ahead(call.store, freedoom_phase_1);

    const auto core = TRY(call.lock());
    const Path file = slot_file_path(TRY(locate_freedoom_save_folder(*core, Verify::content)), slot);
    const auto entry = TRY(launch::entry_to_start(*core, game));
    // False if the slot already held the chosen save when the page was drawn. An empty slot has no
    // digest, so it always counts as restored.
    const bool restored = digest != chosen.remote.digest;
    const bool is_kept = TRY(write_slot_with_retention(file, chosen.save, digest));
    launch::Launch launch{.engine_arguments = {"-loadgame", std::to_string(slot)}};
    // With a plan, its session is told whether the slot got another save. Without one, the
    // transfer is recorded directly, and only if the slot was to change.
    if (planned) record_launch_sync(*core, *planned, restored);
    else if (restored)
        record_slot_transfer(core->data_folder, call.account.key, file.parent_path(), slot, chosen.remote,
                             Transfer::restored);
    launch.add(keep_for_launch(*core, game, call.account.key, planned ? planned->session : nullptr));
    // The engine loads the slot by its number, so the file is read once more and must hold exactly
    // the chosen bytes before the game starts.
    if (TRY(inspect_save_slot(file)) != chosen.save) return fail(save_changed);
    auto pid = launch::start_entry(*core, entry, std::move(launch));
    // The slot has its new save by now even though the start failed, and the message tells the
    // player so.
    if (!pid && restored) pid.error().text.insert(0, "The save is on this PC. ");
    const std::uint64_t number = TRY(std::move(pid));
    return json::Object{{"slot", slot}, {"pid", number}, {"restored", restored}, {"previousLocalCopy", is_kept}};
}

// --- In the cloud alone

// A page that will put the save into this computer's slot tells what it saw there. Then the cloud stays as it is until
// that can be done.
Result<> check_slot_here(Call& call) {
    // A null still counts as given and means that the slot must be empty; only a missing field
    // skips the check. Nothing is written here.
    if (!call.data.find("localDigest")) return {};
    const Slot slot = TRY(read_slot(call.data));
    const auto digest = TRY(read_local_digest(call.data));
    read_install_ahead(call.store, freedoom_phase_1);
    const auto core = TRY(call.lock());
    TRY(inspect_expected_slot(slot_file_path(TRY(locate_freedoom_save_folder(*core, Verify::content)), slot), digest));
    return {};
}

// How one action becomes a request. `given` and `checked` are lists of words with spaces between
// them. For move-to-recovery, `id` must be a UUID and `slot` a valid slot, while
// `previousRevision` is sent as the page gave it.
struct CloudChange {
    std::string_view action;
    const char* given;                                        // fields that are passed on as they are
    const char* checked;                                      // and those that are looked at first
    bool moves_saves = false;                                 // into a slot or out of it
};
constexpr CloudChange cloud_changes[] = {
    {"delete", "revision", "slot", true},
    {"copy-slot", "revision", "slot destinationSlot"},
    {"delete-history", "revision previousRevision", "slot"},
    {"promote-history", "revision previousRevision", "slot"},
    {"move-to-recovery", "previousRevision", "id slot", true},
    {"restore-from-recovery", "", "id slot", true},
    {"purge-recovery", "", "id"},
};

Result<json::Value> change_cloud(Call& call) {
    // Dereferenced without a check, so each name that `actions` maps to change_cloud needs a row
    // in cloud_changes.
    const CloudChange& change = *std::ranges::find(cloud_changes, call.action, &CloudChange::action);
    json::Object fields;
    if (account::has_word(change.checked, "id"))
        fields["id"] = TRY(read_uuid(call.data, "id", "Choose a recovery entry."));
    if (account::has_word(change.checked, "slot")) fields["slot"] = TRY(read_slot(call.data));
    if (account::has_word(change.checked, "destinationSlot")) {
        constexpr const char* refusal = "Choose a different empty cloud slot.";
        fields["destinationSlot"] = TRY(read_slot(call.data, "destinationSlot", refusal));
        // Relies on `slot` having been read above: a row that checks destinationSlot must check
        // slot too. Whether the destination is empty is not looked at here.
        if (fields["destinationSlot"] == fields["slot"]) return fail(refusal);
    }
    for (auto field : words(change.given)) fields[std::string(field)] = as_given(call.data, field);

    if (change.action == "promote-history") TRY(check_slot_here(call));
    auto answer = TRY(call.ask(call.action, std::move(fields)));
    // Only after the service has accepted the change, and only for rows that take a save out of a
    // slot or put one in.
    if (change.moves_saves) bump_sync_generation(TRY(call.lock())->data_folder, call.account.key);
    return answer;
}

// --- Out of the cloud into files

Result<json::Value> export_to(Call& call, ExportDialog dialog, std::string_view content) {
    // Copied first, because the dialog is moved away on the next line and the extension is needed
    // again for writing.
    const std::string extension = dialog.extension;
    const auto path = TRY(choose_export_file(call.shell, std::move(dialog)));
    // Closing the dialog without a choice is an answer of its own and not an error.
    if (!path) return json::Object{{"exported", false}};
    // The dialog may have been open for long, so the account is checked again. The lock is given
    // back at once, before write_export_file gets the store.
    TRY(call.lock());
    TRY(write_export_file(call.store, *path, content, extension));
    return json::Object{{"exported", true}};
}

Result<json::Value> export_cloud_save(Call& call) {
    const Slot slot = TRY(read_slot(call.data));
    const std::string revision = TRY(read_uuid(call.data, "revision", "Choose a cloud save version."));
    json::Object fields{{"slot", slot}, {"revision", revision}};
    if (call.action == "export-recovery") fields["id"] = TRY(read_uuid(call.data, "id", "Choose a recovery entry."));
    const auto answer = TRY(call.ask(call.action, std::move(fields)));
    const std::string save = TRY(verify_downloaded_save(answer, slot, revision));
    // The answer's own digest and size have just been verified against the bytes. A page that
    // leaves one of them out gives null here, which matches neither, and is refused.
    for (auto field : {"digest", "bytes"})
        if (as_given(answer, field) != as_given(call.data, field))
            return fail("The selected cloud save could not be verified.");
    // Parsing cannot fail here, as `revision` is the text of an id that read_uuid has parsed.
    return export_to(call, {"Download a verified Freedoom save",
                            archive_member_name(freedoom_games[0], slot, *Uuid::parse(revision)), "Crispy Doom save",
                            "dsg", "Choose a local save file."}, save);
}

// The account is checked before the download, after it, and once more in export_to when the dialog
// has closed. The archive is checked before the player is asked for a file. The token can be
// dereferenced because cloud_saves_request turns away callers without one.
Result<json::Value> export_all_cloud_saves(Call& call) {
    TRY(call.lock());
    auto& [key, caller] = call.account;
    const std::string archive = TRY(account::for_same_caller(
        call.store, caller, account::cloud_saves.account_changed, [&] {
            return service::download_cloud_save_archive(call.client, std::string(freedoom_phase_1.game), key,
                                                          *caller.token, largest_save_archive);
        }));
    TRY(check_cloud_save_archive(archive));
    TRY(call.lock());
    return export_to(call, {"Download your Freedoom cloud saves", "tolvu-freedoom-cloud-saves.zip",
                            "Tolvu save archive", "zip", "Choose a local ZIP file."}, archive);
}

// An action that leaves `changes_saves` at true runs one at a time with everything else that takes
// the CloudSavesLock. The others must cope with saves that change while they run, as `status` does
// by looking again.
struct Action {
    std::string_view name;
    Result<json::Value> (*run)(Call&);
    bool changes_saves = true;                                // and so waits for others that do
};
constexpr Action actions[] = {
    {"status", status, false},
    {"configure", configure, false},
    {"set-device-sync", choose_automatic_sync, false},
    {"upload", upload},
    {"restore", restore},
    {"restore-local-backup", restore_local<restore_previous_local_copy>},
    {"restore-local-history", restore_local<restore_local_history_entry>},
    {"delete", change_cloud},
    {"copy-slot", change_cloud},
    {"delete-history", change_cloud},
    {"promote-history", change_cloud},
    {"move-to-recovery", change_cloud},
    {"restore-from-recovery", change_cloud},
    {"purge-recovery", change_cloud},
    {"resume", resume},
    {"export", export_cloud_save, false},
    {"export-recovery", export_cloud_save, false},
    {"export-all", export_all_cloud_saves, false},
};

}

// Only the form of the account key is checked here. That it belongs to whoever is signed in shows
// later, in Call::ask and Call::lock, so an action has to go through one of them before it relies
// on the key.
Result<json::Value> cloud_saves_request(Store& store, net::Client& client, CloudSavesLock& lock, shell::Shell& shell,
                                        std::string name, json::Value data) {
    const auto caller = TRY(account::community_caller(store));
    if (!caller.token) return fail("Sign in to use cloud saves.");
    auto* key = data.find<std::string>("accountKey");
    if (!key || !is_account_key(*key)) return fail("Open cloud saves from your signed-in account.");
    const auto action = std::ranges::find(actions, name, &Action::name);
    if (action == std::end(actions)) return fail("Unknown cloud save action.");

    Call call{store, client, shell, name, data, {*key, caller}};
    if (!action->changes_saves) return action->run(call);
    // Kept until the action returns, also while it waits for the service.
    const auto turn = TRY(lock.lock());
    return action->run(call);
}

}
