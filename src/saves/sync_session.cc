#include "saves/sync_session.h"
#include "base/digest.h"

namespace saves {

Standing compare_saves(const Digest& here, const Digest& in_cloud, const Digest& base) {
    using enum Standing;
    if (here == in_cloud) return same;
    if (!here) return newer_in_cloud;
    if (!in_cloud) return base ? conflict : newer_here;
    if (base == here) return newer_in_cloud;
    return base == in_cloud ? newer_here : conflict;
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
        const auto base = device.base.find(slot);
        Digest here = save && *save ? Digest(sha256_hex(**save)) : std::nullopt;
        const Digest there = remote == cloud.end() ? std::nullopt : Digest(remote->second.digest);
        auto standing = compare_saves(here, there, base == device.base.end() ? std::nullopt : Digest(base->second));
        if (!save || standing == Standing::conflict) {
            session.report.conflicts.insert(slot);
            continue;
        }
        if (standing == Standing::newer_in_cloud) {
            if (!fetch(remote->second, here)) {
                session.report.pending = true;
                continue;
            }
            here = there;
            standing = Standing::same;
        }
        if (standing == Standing::same) update_base_digest(device, slot, here);
        SlotPlan& plan = session.plans[slot] = there ? SlotPlan::agreed(remote->second) : SlotPlan();
        plan.planned = here;
    }
    session.pending_at_start = session.report.pending;
}

}
