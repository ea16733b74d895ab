#pragma once
#include "base/clock.h"
#include "saves/cloud_requests.h"
#include "saves/device_sync.h"

// What is known of Freedoom's saves while it is played, so that new ones go to the cloud by themselves.
namespace saves {

using Digest = std::optional<std::string>;                    // a save's SHA-256; none: there is no save

// Which save of a slot counts, by the one in which this computer and the cloud last agreed. One that cannot be read here
// is for the player to settle.
enum class Standing : std::uint8_t { same, newer_here, newer_in_cloud, conflict };
Standing compare_saves(Slot slot, const Result<Digest>& here, const CloudSlots& cloud, const Device& device);

// For whom and where saves are synced. When any of it changes, the saves are compared anew.
struct SyncContext {
    CloudAccount account;
    Path folder = {};
    std::uint64_t generation = 0;                             // of the device's record
    bool operator==(const SyncContext&) const = default;
};

// Tells a changed file without reading it.
struct FileTimes {
    std::uint64_t bytes = 0;
    std::filesystem::file_time_type written;
    static std::optional<FileTimes> of(const Path& file);
    bool operator==(const FileTimes&) const = default;
};

// A slot whose saves go up. The others are left alone.
struct SlotPlan {
    Digest acknowledged;                                      // what the cloud has
    Digest planned;                                           // what was here when the game started
    std::optional<Uuid> revision;                             // that the next upload takes the place of
    std::chrono::steady_clock::time_point retry = steady_now();
    bool conflict = false;                                    // somebody else has changed the cloud's save meanwhile
    std::optional<FileTimes> settled;                         // of a save that needs no upload

    static SlotPlan agreed(const Remote& save);               // which is here too
};

// From one start of the game to its last upload. Its saves are compared before the game starts, or else as soon as the
// cloud answers. Only who holds the `CloudSavesLock` looks into it.
struct SyncSession {
    enum class Phase : std::uint8_t { begun, compared, off }; // off: the player has turned cloud saves or their sync off

    explicit SyncSession(std::string account_key) : context{.account = {std::move(account_key), {}}} {}
    void turn_to(SyncContext now);                            // begins anew when anything has changed

    SyncContext context;
    Phase phase = Phase::begun;
    Report report;
    std::map<Slot, SlotPlan> plans;
    bool pending_at_start = false;
    std::chrono::steady_clock::time_point next_check = steady_now() + std::chrono::seconds(3);
    std::chrono::seconds patience{15};                        // after last uploads that failed; grows
};

// Compares every slot. `fetch` is asked for each save that is newer in the cloud, and may refuse. What both sides agree
// on is noted in the device's record.
using Fetch = std::function<Result<>(const Remote& save, const Digest& here)>;
void plan_slots(SyncSession& session, Device& device, const CloudSlots& cloud, const Fetch& fetch);

}
