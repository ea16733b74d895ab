/*
 * Keeps one JSON record per account of the saves in which PC and cloud last agreed, and decides
 * whether it still holds for the saves in a folder. An edit usually starts with read_agreement,
 * which drops what no longer holds, and ends with write_agreement, which also makes account and
 * folder the owner of the slots. Switching sync or raising the generation alone leaves the owner
 * as it is.
 */
#include "saves/device_sync.h"
#include "base/clock.h"
#include "library/slot_owner.h"
#include "saves/slot_write.h"
#include "store/state_files.h"
#include <algorithm>
#include <fmt/format.h>

namespace saves {
namespace {

Path file_of(const Path& data_folder, std::string_view account_key) {
    return data_folder / fmt::format(fmt::runtime(store::cloud_saves_file.name), account_key);
}

// Whether no other account has ever synced here.
bool is_only_account(const Path& data_folder) {
    const auto is_record = [](const std::filesystem::directory_entry& file) {
        const std::string name = file.path().filename();
        return name.starts_with("cloud-saves-") && name.ends_with("-v1.json");
    };
    files::Failure failure;
    std::ptrdiff_t records = 0;
    for (std::filesystem::directory_iterator file(data_folder, failure), end; !failure && file != end;
         file.increment(failure))
        records += is_record(*file);
    // One is allowed because the account in question may have a record itself. Two files, such as
    // cloud-saves-a-v1.json and cloud-saves-b-v1.json, count 2 and give false.
    return records <= 1;
}

// An owner with an account decides alone: account and folder must both match. Without one the
// record's own folder counts, and a record that has none passes this part, as value_or then
// compares the folder with itself.
bool speaks_of(const Device& device, const Path& data_folder, std::string_view account_key, const Path& folder) {
    const library::SlotOwner owner = library::read_slot_owner(data_folder);
    if (!owner.account.empty()) return owner.account == account_key && owner.folders.contains(folder);
    return device.folder.value_or(folder) == folder && is_only_account(data_folder);
}

}

constinit const json::Record Report::table = {"Report", json::lenient, {
    json::defaulted("at", &Report::at),
    json::defaulted("uploaded", &Report::uploaded),
    json::defaulted("restored", &Report::restored),
    json::defaulted("conflicts", &Report::conflicts),
    json::defaulted("pending", &Report::pending),
    json::defaulted("manual", &Report::manual)}};

constinit const json::Record Device::table = {"Device", json::lenient, {
    json::defaulted("automatic", &Device::automatic),
    json::defaulted("generation", &Device::generation),
    json::defaulted("base", &Device::base),
    json::defaulted("last", &Device::last),
    json::defaulted("folder", &Device::folder).unless_empty(),
    json::defaulted("seen", &Device::seen).unless_empty(),
    json::defaulted("sent", &Device::sent).unless_empty()}};

std::optional<std::uint64_t> Device::last_seen(Slot slot) const {
    const auto found = seen.find(slot);
    return found != seen.end() && is_credible_time(found->second) ? std::optional(found->second) : std::nullopt;
}

bool Device::has_sent(Slot slot, const std::string& digest) const {
    const auto found = sent.find(slot);
    return found != sent.end() && std::ranges::count(found->second, digest) > 0;
}

// Keeps the digests oldest first and without duplicates: one that is sent again moves to the end.
// When eight are held, a ninth pushes out the first.
void Device::begin_sending(Slot slot, const std::string& digest) {
    constexpr std::size_t most = 8;                           // of all slots, they fit into the file
    auto& digests = sent[slot];
    std::erase(digests, digest);
    digests.push_back(digest);
    if (digests.size() > most) digests.erase(digests.begin());
}

Result<Device> read_device_sync(const Path& data_folder, std::string_view account_key) {
    const Path path = file_of(data_folder, account_key);
    const auto kind = files::kind_of(path);
    if (kind == files::Kind::missing) return Device();
    // Anything else under that name is an error, not a fresh Device, which the next write would
    // store as if nothing had ever been agreed.
    if (kind != files::Kind::file) return fail("Cloud sync settings are unavailable on this PC.");
    return store::read_state_file<Device>(path, store::cloud_saves_file.limit);
}

Result<> write_device_sync(const Path& data_folder, std::string_view account_key, const Device& device) {
    const Path path = file_of(data_folder, account_key);
    if (files::is_link(data_folder) || files::is_link(path))
        return fail("Cloud sync settings require ordinary local storage.");
    const auto text = json::write(device);
    // The same limit is given to read_state_file, so a record too large to be read back is not
    // written.
    if (!text || text->size() > store::cloud_saves_file.limit) return fail("Cloud sync settings could not be saved.");
    return replace_file_with_bytes(path, *text);
}

// For other saves the result keeps a base only where the slot's file has that very digest now.
// With base {0: A, 1: B} and files A and C, only {0: A} is left. The file on disk stays as it was
// until somebody writes the result.
Result<Device> read_agreement(const Path& data_folder, std::string_view account_key, const Path& folder) {
    Device device = TRY(read_device_sync(data_folder, account_key));
    if (speaks_of(device, data_folder, account_key, folder)) return device;
    device.sent.clear();
    std::erase_if(device.base, [&](auto& agreed) {
        const auto here = digest_of_slot(slot_file_path(folder, agreed.first));
        return !here || *here != agreed.second;
    });
    return device;
}

Result<> write_agreement(const Path& data_folder, std::string_view account_key, const Path& folder, Device device) {
    device.folder.reset();
    // The record goes first: when it cannot be stored, the slots do not change their owner.
    TRY(write_device_sync(data_folder, account_key, device));
    library::SlotOwner owner = library::read_slot_owner(data_folder);
    // The flag was about the saves of the account before and must not pass to this one.
    if (owner.account != account_key) owner.has_unsent = false;
    owner.account = account_key;
    owner.folders = {folder};
    library::write_slot_owner(data_folder, owner);
    return {};
}

void update_base_digest(Device& device, Slot slot, const std::optional<std::string>& agreed) {
    // Sent digests only count since the last agreement, so they go in both cases, also when the
    // base is erased.
    device.sent.erase(slot);
    if (agreed) device.base[slot] = *agreed;
    else device.base.erase(slot);
}

void note_seen(Device& device, const Remote& save) {
    if (const auto updated_at = save.updated_at.whole()) device.seen[save.slot] = *updated_at;
}

void note_equal(Device& device, const Remote& save) {
    update_base_digest(device, save.slot, save.digest);
    note_seen(device, save);
}

Result<> set_device_sync(const Path& data_folder, std::string_view account_key, bool automatic) {
    Device device = TRY(read_device_sync(data_folder, account_key));
    // Setting what is set already leaves the generation alone, so a sync under way may still store
    // its result.
    if (device.automatic == automatic) return {};
    device.automatic = automatic;
    ++device.generation;
    return write_device_sync(data_folder, account_key, device);
}

void note_play(const Path& data_folder, const std::string& account_key, const Path& folder, bool is_synced) {
    const library::SlotOwner owner = library::read_slot_owner(data_folder);
    if (is_synced) {
        // This has to come before write_agreement names the new owner. Afterwards speaks_of would
        // accept the record, and bases that do not fit the files would stay.
        auto device = read_agreement(data_folder, account_key, folder);
        const bool is_owner = owner.account == account_key && owner.folders == std::set{folder};
        if (device && !is_owner) (void)write_agreement(data_folder, account_key, folder, std::move(*device));
    } else if (!owner.account.empty() && owner.account != account_key) {
        // With the account alone the owner has no folders, so speaks_of is false for each folder,
        // and the next read_agreement compares the bases with the files.
        library::write_slot_owner(data_folder, {.account = account_key});
    }
}

void record_slot_transfer(const Path& data_folder, std::string_view account_key, const Path& folder, Slot slot,
                          const std::optional<Remote>& equal, Transfer transfer) {
    auto device = read_agreement(data_folder, account_key, folder);
    if (!device) return;
    ++device->generation;
    if (equal) note_equal(*device, *equal);
    else update_base_digest(*device, slot, {});
    // One call stands for one slot, so the comparisons serve as counts: an upload gives uploaded 1
    // and restored 0.
    device->last = Report{.at = now_unix_ms(),
                          .uploaded = transfer == Transfer::uploaded,
                          .restored = transfer == Transfer::restored,
                          .manual = true};
    (void)write_agreement(data_folder, account_key, folder, std::move(*device));
}

void record_equal_slots(const Path& data_folder, std::string_view account_key, const Path& folder,
                        const std::vector<Remote>& equal) {
    auto device = read_device_sync(data_folder, account_key);
    // A look does not change whose saves these are.
    if (!device || !speaks_of(*device, data_folder, account_key, folder)) return;
    bool is_news = false;
    for (const Remote& save : equal) {
        const auto agreed = device->base.find(save.slot);
        // A slot that already has this base is passed over, so a look that brings nothing new
        // writes no file.
        if (agreed != device->base.end() && agreed->second == save.digest) continue;
        note_equal(*device, save);
        is_news = true;
    }
    if (is_news) (void)write_agreement(data_folder, account_key, folder, std::move(*device));
}

void record_sending(const Path& data_folder, std::string_view account_key, const Path& folder, Slot slot,
                    const std::string& digest) {
    auto device = read_agreement(data_folder, account_key, folder);
    if (!device) return;
    device->begin_sending(slot, digest);
    (void)write_agreement(data_folder, account_key, folder, std::move(*device));
}

// Writes the record without write_agreement, because a change in the cloud does not tell whose
// saves lie in the folder.
void bump_sync_generation(const Path& data_folder, std::string_view account_key) {
    auto device = read_device_sync(data_folder, account_key);
    if (!device || !device->automatic) return;
    ++device->generation;
    (void)write_device_sync(data_folder, account_key, *device);
}

}
