#pragma once
#include "base/uuid.h"
#include "json/table.h"
#include "saves/slots.h"
#include <map>
#include <set>

namespace saves {

// The save that a slot has in the cloud.
struct Remote {
    Slot slot = 0;
    Uuid revision;                                            // another one after each change
    std::string digest;                                       // its SHA-256
    json::Value updated_at;                                   // Unix ms of the service's clock, when it tells that
    std::set<std::string> earlier;                            // SHA-256 of saves that it took the place of, as far as told
    static const json::Record table;
};
using CloudSlots = std::map<Slot, Remote>;
std::optional<Remote> find_save(const CloudSlots& cloud, Slot slot);

// What the service's "status" says of the slots, all or nothing of it; none: the player has cloud saves turned off.
Result<std::optional<CloudSlots>> parse_cloud_status(const json::Value& answer);

}
