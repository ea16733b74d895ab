/*
 * Keeps one JSON record per account in the data folder: whether its saves sync by themselves, and
 * on which digests this PC and the cloud last agreed. A change reads the whole record, alters it
 * in memory and writes it back whole. No lock is taken here, so callers must keep two changes of
 * one record from overlapping. The time of each write matters too, because the records of other
 * accounts are compared with it.
 */
#include "saves/device_sync.h"
#include "base/clock.h"
#include "saves/slot_write.h"
#include "store/state_files.h"
#include <fmt/format.h>

namespace saves {
namespace {

Path file_of(const Path& data_folder, std::string_view account_key) {
    return data_folder / fmt::format(fmt::runtime(store::cloud_saves_file.name), account_key);
}

// All accounts of this computer share the game's slots: whether another one's saves went through them since.
bool has_changed_hands(const Path& record) {
    files::Failure failure, unknown;
    const auto written = std::filesystem::last_write_time(record, failure);
    std::filesystem::directory_iterator file(record.parent_path(), failure);
    for (; !failure && file != std::filesystem::directory_iterator(); file.increment(failure)) {
        const std::string name = file->path().filename();
        // Has to keep matching the names that `file_of` makes, or the records of other accounts go
        // unnoticed.
        const bool is_record = name.starts_with("cloud-saves-") && name.ends_with("-v1.json");
        // The own record needs no exception, as it is not later than itself. A time that cannot be
        // read comes back as the earliest possible one, and `unknown` keeps that failure from
        // ending the loop.
        if (is_record && std::filesystem::last_write_time(file->path(), unknown) > written) return true;
    }
    return false;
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
    json::defaulted("seen", &Device::seen).unless_empty()}};

Result<Device> read_device_sync(const Path& data_folder, std::string_view account_key) {
    const Path path = file_of(data_folder, account_key);
    const auto kind = files::kind_of(path);
    if (kind == files::Kind::missing) return Device();
    if (kind != files::Kind::file) return fail("Cloud sync settings are unavailable on this PC.");
    Device device = TRY(store::read_state_file<Device>(path, store::cloud_saves_file.limit));
    // Example: base A, cloud A, and another account left B in the slot. With the base,
    // `compare_saves` would answer newer_here for a save that is not this account's; without it
    // the answer is conflict.
    if (has_changed_hands(path)) device.base.clear();
    return device;
}

Result<> write_device_sync(const Path& data_folder, std::string_view account_key, const Device& device) {
    const Path path = file_of(data_folder, account_key);
    if (files::is_link(data_folder) || files::is_link(path))
        return fail("Cloud sync settings require ordinary local storage.");
    // Encoded before the file is touched, so a failure here leaves the old record in place.
    const auto text = json::write(device);
    if (!text) return fail("Cloud sync settings could not be saved.");
    return replace_file_with_bytes(path, *text);
}

void turn_to_folder(Device& device, const Path& folder) {
    // Digests agreed for one folder say nothing about another. A record that had no folder yet
    // keeps its base.
    if (device.folder && device.folder != folder) device.base.clear();
    device.folder = folder;
}

void update_base_digest(Device& device, Slot slot, const std::optional<std::string>& agreed) {
    // Without a digest the entry goes away, which `compare_saves` reads as never agreed.
    if (agreed) device.base[slot] = *agreed;
    else device.base.erase(slot);
}

Result<> set_device_sync(const Path& data_folder, std::string_view account_key, bool automatic) {
    Device device = TRY(read_device_sync(data_folder, account_key));
    // Without a change nothing is written: the generation stands still, and the file's time does
    // not make other accounts drop their base.
    if (device.automatic == automatic) return {};
    device.automatic = automatic;
    ++device.generation;
    return write_device_sync(data_folder, account_key, device);
}

void record_slot_transfer(const Path& data_folder, std::string_view account_key, const Path& folder, Slot slot,
                          const std::optional<std::string>& agreed, Transfer transfer) {
    auto device = read_device_sync(data_folder, account_key);
    if (!device) return;
    ++device->generation;
    // Must come before the new digest is stored, since a change of folder clears the whole base.
    turn_to_folder(*device, folder);
    update_base_digest(*device, slot, agreed);
    // Replaces the last report as a whole, so conflicts and pending slots of an earlier one do not
    // linger.
    device->last = Report{.at = now_unix_ms(),
                          .uploaded = transfer == Transfer::uploaded,
                          .restored = transfer == Transfer::restored,
                          .manual = true};
    (void)write_device_sync(data_folder, account_key, *device);
}

void bump_sync_generation(const Path& data_folder, std::string_view account_key) {
    auto device = read_device_sync(data_folder, account_key);
    if (!device || !device->automatic) return;
    ++device->generation;
    (void)write_device_sync(data_folder, account_key, *device);
}

}
