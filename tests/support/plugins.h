#pragma once
#include "base/cursor.h"
#include <string>
#include <vector>

// A plugin of Morrowind with nothing but its header, which names these masters.
inline std::string make_plugin(const std::vector<std::string>& masters = {}) {
    std::string records;
    const auto add = [&](std::string_view tag, const std::string& data) {
        records += tag;
        append_number<std::uint32_t>(records, data.size());
        records += data;
    };
    add("HEDR", std::string(300, '\0'));
    for (auto& master : masters) add("MAST", master + '\0'), add("DATA", std::string(8, '\1'));
    std::string plugin = "TES3";
    append_number<std::uint32_t>(plugin, records.size());
    return plugin + std::string(8, '\0') + records;
}
