/*
 * Decides for each slot whether this computer's save or the cloud's counts, and prepares the
 * session's plans from that. `compare_saves` only judges, by the digest on which both last agreed;
 * `plan_slots` fetches what is newer in the cloud and records the agreement. Conflicts are
 * reported and otherwise left alone.
 */
#include "saves/sync_session.h"

namespace saves {
namespace {

// A service that lost its newest saves shows older ones again.
bool has_gone_back(const Remote& remote, const Device& device) {
    const auto updated_at = remote.updated_at.whole();
    // An equal time counts as well: the save differs from the agreed one although its time has not
    // moved on. A time that cannot be read proves nothing.
    return updated_at && updated_at <= device.last_seen(remote.slot);
}

}

Standing compare_saves(Slot slot, const Result<Digest>& here, const CloudSlots& cloud, const Device& device) {
    using enum Standing;
    if (!here) return conflict;
    const Digest& save = *here;
    const auto found = cloud.find(slot);
    const auto agreed = device.base.find(slot);
    const Digest base = agreed == device.base.end() ? std::nullopt : Digest(agreed->second);
    // A slot once agreed on but now absent from the cloud is a conflict; without such a record the
    // save is simply new.
    if (found == cloud.end()) return !save ? same : base ? conflict : newer_here;
    const Remote& remote = found->second;
    if (save == remote.digest) return same;
    if (!save) return newer_in_cloud;
    if (save == base) return has_gone_back(remote, device) ? conflict : newer_in_cloud;
    // The cloud still has the agreed save or one sent from here, so only this computer has moved
    // on.
    if (base == remote.digest || device.has_sent(slot, remote.digest)) return newer_here;
    // Say B was sent from here and the cloud now has C, with B among its earlier saves: C followed
    // B, so fetching it loses nothing. Without both signs the two saves are rivals.
    const bool has_arrived = device.has_sent(slot, *save) && remote.earlier.contains(*save);
    return has_arrived ? newer_in_cloud : conflict;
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

void SyncSession::turn_to(SyncContext now) {
    if (context == now) return;
    context = std::move(now);
    phase = Phase::begun;
    // Plans hold revisions and digests of the former context and would be wrong in the new one.
    plans.clear();
}

void plan_slots(SyncSession& session, Device& device, const CloudSlots& cloud, const Fetch& fetch) {
    session.report.conflicts.clear();
    session.report.pending = false;
    for (const Slot slot : all_slots) {
        auto here = digest_of_slot(slot_file_path(session.context.folder, slot));
        const auto remote = cloud.find(slot);
        auto standing = compare_saves(slot, here, cloud, device);
        if (standing == Standing::conflict) {
            session.report.conflicts.insert(slot);
            // An unreadable slot ends here too, so `here` has a value in all that follows.
            continue;
        }
        if (standing == Standing::newer_in_cloud) {
            if (!fetch(remote->second, *here)) {
                session.report.pending = true;
                continue;
            }
            here = remote->second.digest;
            standing = Standing::same;
        }
        SlotPlan& plan = session.plans[slot];
        if (standing == Standing::same) update_base_digest(device, slot, *here);
        if (remote != cloud.end()) {
            // For a save that is newer here, say B over the cloud's A, the plan ends with A
            // acknowledged, B planned and A's revision to replace.
            plan = SlotPlan::agreed(remote->second);
            device.base[slot] = remote->second.digest;        // which may have come from here without an answer
            note_seen(device, remote->second);
        }
        plan.planned = *here;
    }
    session.phase = SyncSession::Phase::compared;
    session.pending_at_start = session.report.pending;
}

}
