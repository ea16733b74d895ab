#include "save_formats/adapters.h"
#include <algorithm>

namespace save_formats {
namespace {

template <std::uint64_t... sizes> bool one_of(std::uint64_t size) { return ((size == sizes) || ...); }
template <std::uint64_t least, std::uint64_t most> bool between(std::uint64_t size) { return size >= least && size <= most; }
bool any_size(std::uint64_t) { return true; }

Result<Readings> not_yet(std::string_view) { return fail("Saves of this format cannot be read yet."); }

constexpr Adapter table[] = {
    {"mm7-lod", not_yet, any_size},
    {"openmw-esm", not_yet, any_size},
    {"opengoal-bank", not_yet, one_of<67'584, 124'928, 133'120>},
    {"trx-bson", not_yet, any_size},
    {"rigel-msgpack", not_yet, any_size},
    {"mm-flash", not_yet, one_of<131'072>},
    {"kart-eeprom", not_yet, one_of<512>},
    {"starship-eeprom", not_yet, one_of<512>},
    {"rsdk-udata", not_yet, one_of<768>},
    {"mania-achievements", not_yet, one_of<1'024>},
    {"cavestory-profile", not_yet, between<1'540, 1'600>},
    {"darkforces-pilot", not_yet, one_of<14'943>},
    {"openrct2-scores", not_yet, any_size},
    {"paperboat-json", not_yet, any_size},
    {"ghost-json", not_yet, any_size},
    {"2ship-json", not_yet, any_size},
    {"soh-json", not_yet, any_size},
    {"dfu-json", not_yet, any_size}};

}

std::span<const Adapter> adapters() { return table; }

const Adapter* find_adapter(std::string_view id) {
    const auto found = std::ranges::find(table, id, &Adapter::id);
    return found == std::end(table) ? nullptr : found;
}

Result<Readings> read_save_progress(std::string_view adapter, std::string_view save) {
    const Adapter* reader = find_adapter(adapter);
    return reader ? reader->read(save) : fail("No reviewed reader is available for this save format.");
}

}
