/*
 * Finds the reader for a save format by its name and runs it. Binary readers get the bytes as they
 * are, while JSON readers are wrapped in as_json, which parses the text first. The size test of an
 * adapter is a separate step for callers: read_save_progress does not make it.
 */
#include "save_formats/readers.h"
#include <algorithm>

namespace save_formats {
namespace {

template <std::uint64_t... sizes> bool one_of(std::uint64_t size) { return ((size == sizes) || ...); }
template <std::uint64_t least, std::uint64_t most> bool between(std::uint64_t size) {
    return size >= least && size <= most;
}
bool any_size(std::uint64_t) { return true; }

// The reader is a template argument, so each instance is a plain function that fits the read
// pointer of Adapter.
template <Result<Readings> (*read)(const json::View&)> Result<Readings> as_json(std::string_view save) {
    // The limit is 16,777,216 bytes, tested before parsing so that a larger text costs no work.
    if (save.size() > 16 << 20) return fail("This JSON save exceeds the reader's size limit.");
    const auto document = json::View::of(save);
    if (!document) return fail("The game is writing this save, or its JSON format is not supported yet.");
    return read(*document);
}

Result<Readings> no_reader(const json::View&) { return fail("No reviewed reader is available for this save format."); }

// Sizes given here must agree with the length checks in the readers. For instance, 14'943 is 5 +
// 14 * 1067, as read_dark_forces_pilots computes it.
constexpr Adapter table[] = {
    {"mm7-lod", read_mm7, any_size},
    {"openmw-esm", read_openmw, any_size},
    {"opengoal-bank", read_opengoal_bank, one_of<67'584, 124'928, 133'120>},
    {"trx-bson", read_trx, any_size},
    {"rigel-msgpack", read_rigel_profile, any_size},
    {"mm-flash", read_mm_flash, one_of<131'072>},
    {"kart-eeprom", read_kart_eeprom, one_of<512>},
    {"starship-eeprom", read_starship_eeprom, one_of<512>},
    {"rsdk-udata", read_rsdk_achievements, one_of<768>},
    {"mania-achievements", read_mania_achievements, one_of<1'024>},
    {"cavestory-profile", read_cave_story, between<1'540, 1'600>},
    {"darkforces-pilot", read_dark_forces_pilots, one_of<14'943>},
    {"openrct2-scores", read_openrct2_scores, any_size},
    {"paperboat-json", as_json<read_paperboat>, any_size},
    {"ghost-json", as_json<read_ghostship>, any_size},
    {"2ship-json", as_json<read_2ship>, any_size},
    {"soh-json", as_json<read_ship_of_harkinian>, any_size},
    {"dfu-json", as_json<read_daggerfall_unity>, any_size}};

}

std::span<const Adapter> adapters() { return table; }

const Adapter* find_adapter(std::string_view id) {
    const auto found = std::ranges::find(table, id, &Adapter::id);
    // The pointer leads into the constant table, so it stays valid as long as the program runs.
    return found == std::end(table) ? nullptr : found;
}

Result<Readings> read_save_progress(std::string_view adapter, std::string_view save) {
    const Adapter* reader = find_adapter(adapter);
    return reader ? reader->read(save) : as_json<no_reader>(save);
}

}
