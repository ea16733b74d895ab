/*
 * Turns the service's status answer into a map from each slot to its newest save, together with
 * the digests of earlier ones. One bad current save makes the whole answer fail, so callers do not
 * compare against half of the slots.
 */
#include "saves/cloud_status.h"
#include "base/text.h"
#include "json/read.h"
#include "saves/freedoom.h"

namespace saves {
namespace {

struct Cloud {
    std::string game_id;
    bool enabled = false;
    std::vector<Remote> saves;
    static const json::Record table;
};

constinit const json::Record Cloud::table = {"Cloud", json::lenient, {
    json::required("gameId", &Cloud::game_id),
    json::required("enabled", &Cloud::enabled),
    json::required("saves", &Cloud::saves)}};

}

constinit const json::Record Remote::table = {"Remote", json::lenient, {
    json::required("slot", &Remote::slot),
    json::required("revision", &Remote::revision),
    json::required("digest", &Remote::digest),
    json::defaulted("updatedAt", &Remote::updated_at)}};

std::optional<Remote> find_save(const CloudSlots& cloud, Slot slot) {
    const auto save = cloud.find(slot);
    return save == cloud.end() ? std::nullopt : std::optional(save->second);
}

Result<std::optional<CloudSlots>> parse_cloud_status(const json::Value& answer) {
    const auto odd = fail("Cloud save revisions could not be verified.");
    const auto cloud = json::read_free<Cloud>(answer);
    if (!cloud || cloud->game_id != freedoom_phase_1.game || cloud->saves.size() > all_slots.size()) return odd;
    // Cloud saves that are off give none, while an account without saves gives an empty map;
    // callers tell the two apart.
    if (!cloud->enabled) return std::nullopt;
    CloudSlots slots;
    for (const Remote& save : cloud->saves) {
        const bool is_good = is_slot(save.slot) && is_sha256_text(save.digest);
        // emplace does not replace an entry, so a second save for the same slot fails the answer.
        if (!is_good || !slots.emplace(save.slot, save).second) return odd;
    }
    if (auto* history = answer.find<json::Array>("history"))
        for (const json::Value& save : *history) {
            // History is read more loosely: an entry without a digest, or for a slot that has no
            // current save, is skipped.
            const auto newest = slots.find(save.whole("slot").value_or(~Slot{}));
            auto* digest = save.find<std::string>("digest");
            if (newest != slots.end() && digest) newest->second.earlier.insert(*digest);
        }
    return slots;
}

}
