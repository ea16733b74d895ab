#pragma once
#include "support/zip.h"
#include <fmt/format.h>

// Mods and texture packs of the Workshop's game, as text.

// `more` stands in the manifest as it is: R"(, "dependencies": ["sky"])"
inline std::string mod_manifest(std::string_view id, std::string_view version = "1.0.0", std::string_view more = {}) {
    return fmt::format(R"({{"id": "{}", "version": "{}", "minimum_raradu_version": "0.0.0", "game_id": "mm",
                           "display_name": "The {}", "authors": []{}}})", id, version, id, more);
}

inline std::string make_mod(std::string_view manifest) { return make_zip({{"mod.json", std::string(manifest)}}); }

// With a picture for each hash.
inline std::string make_texture_pack(const std::vector<std::uint64_t>& hashes, int hash_version = 5) {
    std::string textures;
    std::vector<ZipMember> members = {{"rt64.json", ""}};
    for (auto hash : hashes) {
        textures += fmt::format(R"({}{{"path": "sea\\{:x}", "hashes": {{"rt64": "{:x}"}}}})",
                                textures.empty() ? "" : ", ", hash, hash);
        members.push_back({fmt::format("sea/{:x}.png", hash), ""});
    }
    members[0].content = fmt::format(R"({{"configuration": {{"hashVersion": {}}}, "textures": [{}]}})", hash_version,
                                     textures);
    return make_zip(members);
}
