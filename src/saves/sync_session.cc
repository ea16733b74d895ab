/*
 * Decides for each slot whether this PC or the cloud has the newer save, fetches what is newer in
 * the cloud and notes what is left to upload. The verdict compares three digests: the save here,
 * the one in the cloud and the base on which both last agreed. Whichever side still equals the
 * base is the older one.
 */
#include "saves/sync_session.h"
#include "base/digest.h"

namespace saves {
namespace {

// A service that lost its newest saves shows older ones again.
bool has_gone_back(const Remote& remote, const Device& device) {
    const auto seen = device.seen.find(remote.slot);
    const auto updated_at = remote.updated_at.whole();
    // An equal time counts as well: this is asked only when the digest differs from the base, and
    // a newer save would bear a later time.
    return seen != device.seen.end() && updated_at && *updated_at <= seen->second;
}

}

Standing compare_saves(Slot slot, const Digest& here, const CloudSlots& cloud, const Device& device) {
    using enum Standing;
    const auto remote = cloud.find(slot);
    const auto agreed = device.base.find(slot);
    const Digest base = agreed == device.base.end() ? std::nullopt : Digest(agreed->second);
    // A base without a cloud save means that the cloud once had one and lost it, so the player
    // decides. Without a base this is a first upload.
    if (remote == cloud.end()) return !here ? same : base ? conflict : newer_here;
    if (here == remote->second.digest) return same;
    if (!here) return newer_in_cloud;
    // Base A, here A, cloud B: only the cloud moved on. With base A, here B, cloud A the next line
    // answers newer_here, and three different digests are a conflict.
    if (base == here) return has_gone_back(remote->second, device) ? conflict : newer_in_cloud;
    return base == remote->second.digest ? newer_here : conflict;
}

std::optional<FileTimes> FileTimes::of(const Path& file) {
    files::Failure failure;
    const std::uint64_t bytes = std::filesystem::file_size(file, failure);
    if (failure) return std::nullopt;
    const auto written = std::filesystem::last_write_time(file, failure);
    return failure ? std::nullopt : std::optional(FileTimes{bytes, written});
}

SlotPlan SlotPlan::agreed(const Remote& save) {
    return {.acknowledged = save.digest, .planned = save.digest, .revision = save.revision};
}

void plan_slots(SyncSession& session, Device& device, const CloudSlots& cloud, const Fetch& fetch) {
    for (const Slot slot : all_slots) {
        const auto save = inspect_save_slot(slot_file_path(session.context.folder, slot));
        const auto remote = cloud.find(slot);
        Digest here = save && *save ? Digest(sha256_hex(**save)) : std::nullopt;
        auto standing = compare_saves(slot, here, cloud, device);
        // A slot that could not be read is treated like a conflict: it gets no plan, and nothing
        // is fetched over it.
        if (!save || standing == Standing::conflict) {
            session.report.conflicts.insert(slot);
            continue;
        }
        if (standing == Standing::newer_in_cloud) {
            if (!fetch(remote->second, here)) {
                session.report.pending = true;
                continue;
            }
            // The fetched save is now the one here, so the slot goes on as agreed and its base
            // moves along.
            here = remote->second.digest;
            standing = Standing::same;
        }
        if (standing == Standing::same) update_base_digest(device, slot, here);
        SlotPlan& plan = session.plans[slot];
        if (remote != cloud.end()) {
            plan = SlotPlan::agreed(remote->second);
            if (const auto updated_at = remote->second.updated_at.whole()) device.seen[slot] = *updated_at;
        }
        // For a newer save here this differs from `acknowledged`: cloud A and here B give
        // acknowledged A, planned B. The base stays at A, as nothing has gone up yet.
        plan.planned = here;
    }
    session.pending_at_start = session.report.pending;
}

}
