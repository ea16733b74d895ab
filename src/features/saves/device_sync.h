#pragma once
#include "saves/cloud_status.h"

// What this computer remembers of an account's cloud saves: `cloud-saves-KEY-v1.json` in the data folder. Whoever
// changes it holds the library lock.
namespace saves {

// What the last automatic run or the player's last transfer did.
struct Report {
    std::uint64_t at = 0;                                     // Unix ms
    std::uint64_t uploaded = 0, restored = 0;
    std::set<Slot> conflicts;                                 // changed here and in the cloud, or unreadable here
    bool pending = false;                                     // something is left for a later run
    bool manual = false;                                      // the player did it
    bool operator==(const Report&) const = default;
    static const json::Record table;
};

struct Device {
    bool automatic = false;                                   // saves are synced around play
    // Raised by whatever the player changes, so that a sync which began before stores nothing any more.
    std::uint64_t generation = 0;
    std::map<Slot, std::string> base;                         // SHA-256 of the save in which PC and cloud last agreed
    std::optional<Report> last;
    std::optional<Path> folder;                               // of these saves, in files from before `SlotOwner`
    std::map<Slot, std::uint64_t> seen;                       // when the cloud got its save, as it told last; Unix ms
    // SHA-256 of saves that began their way to the cloud since PC and cloud last agreed: each may have arrived.
    std::map<Slot, std::vector<std::string>> sent;
    static const json::Record table;

    // Not a time from the future: a clock was wrong then, and what comes from now on is no older than that.
    std::optional<std::uint64_t> last_seen(Slot slot) const;
    bool has_sent(Slot slot, const std::string& digest) const;
    void begin_sending(Slot slot, const std::string& digest);
};

Result<Device> read_device_sync(const Path& data_folder, std::string_view account_key);
Result<> write_device_sync(const Path& data_folder, std::string_view account_key, const Device& device);

// The record as it holds for the saves in the folder. When another account has used the slots since, or this is another
// copy of the game, PC and cloud only agree on saves that are still the same.
Result<Device> read_agreement(const Path& data_folder, std::string_view account_key, const Path& folder);
// From now on it speaks of these saves.
Result<> write_agreement(const Path& data_folder, std::string_view account_key, const Path& folder, Device device);

// With the SHA-256 of the save in which PC and cloud agree; none: in having none, or not at all.
void update_base_digest(Device& device, Slot slot, const std::optional<std::string>& agreed);
// When the cloud got the slot's save: one that is older than this comes from a service that has forgotten the newest.
void note_seen(Device& device, const Remote& save);
// PC and cloud have this save both, now. Whoever learns that says so: only then can the next one come by itself.
void note_equal(Device& device, const Remote& save);

Result<> set_device_sync(const Path& data_folder, std::string_view account_key, bool automatic);

// What follows may fail unnoticed: the next sync then finds out how the slots stand.

// An account begins to play with these saves. Of one that does not sync, only others need to know.
void note_play(const Path& data_folder, const std::string& account_key, const Path& folder, bool is_synced);

enum class Transfer : std::uint8_t { uploaded, restored };
// `equal` is the save that PC and cloud have both now. None: an older one was put back, which the next Play must not
// replace.
void record_slot_transfer(const Path& data_folder, std::string_view account_key, const Path& folder, Slot slot,
                          const std::optional<Remote>& equal, Transfer transfer);
// Somebody looked at both sides, and these saves were the same.
void record_equal_slots(const Path& data_folder, std::string_view account_key, const Path& folder,
                        const std::vector<Remote>& equal);
// Before the player's upload of a save, whose answer may never come.
void record_sending(const Path& data_folder, std::string_view account_key, const Path& folder, Slot slot,
                    const std::string& digest);
// The player changed the cloud's slots.
void bump_sync_generation(const Path& data_folder, std::string_view account_key);

}
