#pragma once
#include "base/result.h"
#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Reads what the player has achieved from the saves of other people's games. Pure functions over a save's bytes.
namespace save_formats {

// What a save tells, by the names that the rules of achievements use.
using ProgressReading = std::map<std::string, std::uint64_t, std::less<>>;
// One for each slot, record or copy that the save holds, in its order; none when all of them are unused.
using Readings = std::vector<ProgressReading>;

struct Adapter {
    std::string_view id;                                      // as the registry of achievements names it
    Result<Readings> (*read)(std::string_view save);
    bool (*fits)(std::uint64_t size);                         // whether a save can have so many bytes
};
std::span<const Adapter> adapters();
const Adapter* find_adapter(std::string_view id);

// Of an unknown adapter, too, the answer tells first when the save is no JSON text.
Result<Readings> read_save_progress(std::string_view adapter, std::string_view save);

}
