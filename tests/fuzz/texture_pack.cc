/*
 * Reads the textures of a pack and checks what the result promises: a known range of versions, and
 * hashes that are sorted and unique.
 */
#include "fuzz/targets.h"
#include "mod_formats/texture_pack.h"
#include "support/zip.h"
#include <algorithm>

// The input is a pack, or the database in one with a few pictures.
void fuzz_texture_pack(std::string_view input) {
    using namespace mod_formats;
    const bool is_pack = input.starts_with("PK");
    const std::string made = make_zip({{"rt64.json", std::string(is_pack ? "" : input)}, {"sea/sail.png", ""},
                                       {"2a.dds", ""}, {"sea#1A2B#0#2_all.png", ""}});
    const auto pack = PackArchive::of(archive::Input(is_pack ? input : made));
    // The pack made here is well formed, so only one given as input may fail to open.
    if (!pack) return must(is_pack);
    const auto read = read_pack_textures(*pack, "mods/sails.rtz", PackKind::textures);
    if (!read) return must(!read.error().text.empty());
    must(read->hash_version >= 1 && read->hash_version <= 5);
    // Finds no neighbours where the first is greater or equal, so 3, 3 would fail as well as 4, 3.
    must(std::ranges::adjacent_find(read->hashes, std::greater_equal()) == read->hashes.end());
    // Compared with itself, a pack shares each of its hashes once.
    must(count_shared_textures(*read, *read) == read->hashes.size());
}
