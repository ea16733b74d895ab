/*
 * Decodes the whole profile first, then makes one reading for each slot in use; a single slot with
 * an unfit episode or level refuses the entire profile.
 */
#include "save_formats/fields.h"
#include "save_formats/message_pack.h"
#include "save_formats/readers.h"

// RigelEngine: a profile in MessagePack.
namespace save_formats {

Result<Readings> read_rigel_profile(std::string_view save) {
    const auto profile = TRY(read_msgpack_save(save));
    const auto* slots = profile.find<json::Array>("saveSlots");
    if (!slots || slots->size() > 8) return fail("Not a supported RigelEngine profile.");
    if (!profile.find<json::Array>("highScoreLists")) return fail("Missing RigelEngine profile identity.");
    Readings readings;
    for (auto& slot : *slots) {
        // A profile whose slots are all null succeeds with no readings.
        if (std::holds_alternative<std::nullptr_t>(slot)) continue;
        const auto episode = TRY(require_unsigned_field(slot, "/episode", 0, 3));
        const auto level = TRY(require_unsigned_field(slot, "/level", 0, 7));
        // Episode 2 gives the name episode2Level. Two slots of one episode stay two separate
        // readings.
        readings.push_back({{fmt::format("episode{}Level", episode), level}});
    }
    return readings;
}

}
