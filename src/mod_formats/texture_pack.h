#pragma once
#include "mod_formats/manifest.h"

namespace mod_formats {

// The textures that a pack replaces by pictures that it really has.
struct PackTextures {
    CheckedManifest manifest;
    std::uint32_t hash_version = 5;                           // hashes of different versions say nothing of each other
    std::vector<std::uint64_t> hashes;                        // sorted, each once
};

// A pack of textures must have its database, `rt64.json`; other mods may.
Result<PackTextures> read_pack_textures(const PackArchive& pack, const Path& path, PackKind kind);

std::uint64_t count_shared_textures(const PackTextures& a, const PackTextures& b);

}
