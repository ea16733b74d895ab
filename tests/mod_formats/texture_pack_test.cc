/*
 * Checks which texture hashes a pack replaces according to its rt64.json. A mapping counts only if
 * its picture is in the archive, found by an explicit path or by a name made from its hashes. The
 * helpers build a small archive from JSON fragments and picture names and return the hashes that
 * were read. Further cases cover malformed hashes, the hash version, the size limits, and counting
 * what two packs have in common.
 */
#include "mod_formats/texture_pack.h"
#include "support/packs.h"
#include <doctest/doctest.h>

using namespace mod_formats;

namespace {

using Hashes = std::vector<std::uint64_t>;

Result<PackTextures> read_pack(const std::string& archive, const char* path = "pack.rtz") {
    // Only the ending of the path matters here; no file of that name has to exist.
    return read_pack_textures(TRY(PackArchive::of(archive::Input(archive))), path, kind_of_pack(path));
}

// What a pack with these pictures replaces by the mappings.
Hashes replaced(std::string_view configuration, std::string_view textures, const std::vector<std::string>& pictures) {
    // The configuration goes in as it is before "textures", so it must be empty or end with a
    // comma.
    std::vector<ZipMember> members = {{"rt64.json", fmt::format(R"({{{}"textures": [{}]}})", configuration, textures)}};
    // The pictures are empty, since only their names are looked at.
    for (auto& picture : pictures) members.push_back({picture, ""});
    return read_pack(make_zip(members)).value().hashes;
}

}

TEST_CASE("a texture counts when the pack has its picture") {
    const auto at = [](std::string_view path, const std::vector<std::string>& pictures) {
        return !replaced("", fmt::format(R"({{"path": "{}", "hashes": {{"rt64": "a"}}}})", path), pictures).empty();
    };
    // In JSON the doubled backslash is a single one, and it matches the slash in the archive.
    CHECK(at(R"(tex\\Link\\Eye)", {"tex/Link/Eye.dds"}));
    CHECK(at(R"(tex\\Link\\Eye)", {"tex/Link/Eye.png"}));
    // An ending in the path is replaced by those that are looked for. The picture's own ending has
    // to be in lower case, as the next line shows.
    CHECK(at("tex/Link/Eye.PNG", {"tex/Link/Eye.dds"}));
    CHECK_FALSE(at("tex/Link/Eye", {"tex/Link/Eye.DDS"}));
    CHECK_FALSE(at("tex/Link/Eye", {"Eye.dds", "tex/Link/Eye.jpg"}));
}

TEST_CASE("pictures without a path are named after their texture") {
    const std::string_view rice = R"("configuration": {"autoPath": "rice"}, )";
    const std::string_view mapping = R"({"hashes": {"rt64": "AB", "rice": "1A2B3C4D#0#2"}})";
    // The rice name stands between the first # and the _all. The hash that is reported is still
    // the rt64 one.
    CHECK(replaced(rice, mapping, {"textures/ZELDA#1A2B3C4D#0#2_all.png"}) == Hashes{0xab});
    CHECK(replaced(rice, mapping, {"textures/ZELDA#1A2B3C4D#0#2_ci_all.png"}).empty());
    // With rice names in force, neither the rt64 hash nor a bare rice name finds a picture.
    CHECK(replaced(rice, mapping, {"AB.png", "1A2B3C4D#0#2.png"}).empty());
    // Without a configuration the rt64 hash is the name, in any folder and up to the first dot.
    CHECK(replaced("", mapping, {"any/AB.mip.png"}) == Hashes{0xab});
    CHECK(replaced("", fmt::format("{}, {}", mapping, mapping), {"AB.png"}) == Hashes{0xab});
    CHECK(replaced("", mapping, {"any/ab.png"}).empty());     // exactly as written
}

TEST_CASE("hashes are 64 bits, and those that are none say nothing") {
    const auto hashes = [](std::string_view members) {
        return replaced("", fmt::format(R"({{"path": "a", "hashes": {{{}}}}})", members), {"a.png"});
    };
    CHECK(hashes(R"("rt64": "ffffFFFFffffFFFF")") == Hashes{~0ull});
    // A valid rt64 hash goes before rt64v1, which is used only when the former is null, as below.
    CHECK(hashes(R"("rt64": "+1", "rt64v1": "2")") == Hashes{1});
    CHECK(hashes(R"("rt64": null, "rt64v1": "2")") == Hashes{2});
    // A malformed rt64 hash does not fall back to rt64v1, and the mapping is skipped without an
    // error. The last text has 17 digits, one more than 64 bits hold.
    for (auto text : {"", "+", "-", "-1", "++1", "0x1", "1 ", "10000000000000000"})
        CHECK(hashes(fmt::format(R"("rt64": "{}", "rt64v1": "2")", text)).empty());
    CHECK(hashes("").empty());
}

TEST_CASE("a pack of textures must have its database, of a version that is known") {
    const auto version = [](std::string_view database) {
        const auto read = read_pack(make_zip({{"rt64.json", std::string(database)}}));
        // 0 stands for a refused database, as no accepted one has that version.
        return read ? read->hash_version : 0;
    };
    // Without a configuration the version is 5, but a configuration that does not name one means
    // 1.
    CHECK(version(R"({"textures": []})") == 5);
    CHECK(version(R"({"configuration": {}, "textures": []})") == 1);
    CHECK(version(R"({"configuration": {"hashVersion": 3}, "textures": []})") == 3);
    for (auto wrong : {"0", "6", "-1", "1.5", "4294967296", "\"1\""})
        CHECK(version(fmt::format(R"({{"configuration": {{"hashVersion": {}}}, "textures": []}})", wrong)) == 0);
    CHECK(version(R"({"configuration": {"autoPath": "other"}, "textures": []})") == 0);
    // A mapping without hashes makes the whole database invalid, whereas empty hashes are merely
    // skipped.
    CHECK(version(R"({"textures": [{"path": "a"}]})") == 0);
    CHECK(version("{}") == 0);

    const std::string mod = make_mod(mod_manifest("sky"));
    // The same archive passes as a mod, which needs no database, and fails as a pack of textures.
    CHECK(read_pack(mod, "sky.nrm").value().hashes.empty());
    CHECK(read_pack(mod, "sky.rtz").error().text == "The pack's metadata could not be checked.");
}

TEST_CASE("a database has up to 100,000 mappings and 8 MiB") {
    // The first mapping is written here, so the loop starts at 1 to reach 100,000. The JSON stays
    // open until "]}" is added.
    std::string textures = R"({"textures": [{"hashes":{}})";
    for (int i = 1; i < 100'000; ++i) textures += R"(,{"hashes":{}})";
    const auto reads = [](const std::string& database) {
        return read_pack(make_zip({{"rt64.json", database, true}})).has_value();
    };
    const std::string most = textures + "]}";
    CHECK(reads(most));
    CHECK_FALSE(reads(textures + R"(,{"hashes":{}}]})"));
    // Spaces after the JSON fill it up to 8 MiB exactly, so the number of mappings stays within
    // its own limit.
    CHECK(reads(most + std::string(8'388'608 - most.size(), ' ')));
    CHECK_FALSE(reads(most + std::string(8'388'609 - most.size(), ' ')));
}

TEST_CASE("packs share the textures that both replace, if their hashes are of one kind") {
    const auto pack = [](const Hashes& hashes, int version = 5) {
        return read_pack(make_texture_pack(hashes, version)).value();
    };
    CHECK(count_shared_textures(pack({5, 3, 1}), pack({2, 3, 5, 9})) == 2);
    CHECK(count_shared_textures(pack({}), pack({1})) == 0);
    // Both packs have the hash 1, but hashes of versions 4 and 5 cannot be compared.
    CHECK(count_shared_textures(pack({1}, 4), pack({1})) == 0);
}
