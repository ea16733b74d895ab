/*
 * Builds the bytes of save files for many games in memory. The binary builders put pieces at fixed
 * places in a block of zeros or join them end to end, and work out sums and sizes from the
 * finished content. good picks a complete example by the name of its adapter, while the builders
 * can also be called with other values.
 */
#include "support/saves.h"
#include <algorithm>
#include <bit>
#include <stdexcept>
#include <zlib.h>

namespace saves_made_up {
namespace {

// Wraps at 65,536. The bytes are read as unsigned, or those from 0x80 up would be subtracted where
// char is signed.
std::uint16_t sum(std::string_view bytes) {
    std::uint16_t sum = 0;
    for (unsigned char byte : bytes) sum += byte;
    return sum;
}

// Needs five bytes when not empty. FF 00 00 00 00 weighs 255, so the last two bytes are 280 and
// 370 cut to a byte: 18 and 72. The empty record is eight zeros, which do not fit this sum.
std::string kart_record(std::string cups) {
    if (cups.empty()) return std::string(8, '\0');
    unsigned weighed = 0;
    for (unsigned i = 0; i < 5; ++i) weighed += (i + 1) * std::uint8_t(cups[i]);
    return cups + '\0' + char(weighed + 25) + char(weighed + 115);
}

// Cut or filled to 254 bytes, then the hash and 0x95 make 256. The filling counts too, as each
// zero still turns the hash by one bit: C8 80 48 gives D4 after three bytes and A6 at the end.
std::string starship_copy(std::string missions) {
    if (missions.empty()) return std::string(256, '\0');
    missions.resize(254);
    std::uint8_t hash = 0;
    for (unsigned char byte : missions) hash = std::rotl(std::uint8_t(hash ^ byte), 1);
    return missions + char(hash) + '\x95';
}

std::string zlib(std::string_view content) {
    uLongf size = compressBound(content.size());
    std::string packed(size, '\0');
    compress(reinterpret_cast<Bytef*>(packed.data()), &size, reinterpret_cast<const Bytef*>(content.data()),
             content.size());
    // compress has set size to what it really used, which is at most the bound.
    packed.resize(size);
    return packed;
}

}

// Later pieces overwrite earlier ones. A piece must end within the size, or the result grows; one
// that starts beyond it throws.
std::string file(std::size_t size, const std::vector<Piece>& pieces) {
    std::string bytes(size, '\0');
    for (auto& [place, piece] : pieces) bytes.replace(place, piece.size(), piece);
    return bytes;
}

std::string flash(std::size_t slot, std::uint16_t health, bool counts_whole_slot) {
    auto save = file(131'072, {{slot + 36, "ZELDA3"}, {slot + 52, big<std::uint16_t>(health)},
                               {slot + 188, big<std::uint32_t>(0x0001'0040)}, {slot + 4200, "not always counted"}});
    // Summed while the two bytes of the sum are still zero. The text at 4200 lies behind the first
    // 4106 bytes, so the two ways of counting give different sums.
    const auto counted = save.substr(slot, counts_whole_slot ? 15'520 : 4106);
    return save.replace(slot + 4106, 2, big<std::uint16_t>(sum(counted)));
}

std::string kart(std::string cups, std::string other_cups) {
    // The second record ends exactly at 512.
    return file(512, {{384, kart_record(cups)}, {504, kart_record(other_cups)}});
}

std::string starship(std::string missions, std::string other_missions) {
    return starship_copy(missions) + starship_copy(other_missions);
}

std::string lod(const std::vector<LodFile>& files) {
    std::string directory, data;
    for (auto& [name, content, place, odd] : files) {
        // Places count from the start of the directory, not of the file, and a place of 0 means
        // right behind the data so far. With three files the first begins at 96; if it has 100
        // bytes, the second begins at 196.
        const auto begin = place ? place : std::uint32_t(32 * files.size() + data.size());
        const auto size = std::uint32_t(content.size());
        directory += file(32, {{0, name}, {16, le32(begin)}, {20, le32(size)}, {28, le16(odd)}});
        data += content;
    }
    const auto size = std::uint32_t(directory.size() + data.size());
    return file(288, {{0, "LOD"}, {4, "MMVII"}, {172, le32(1)}, {272, le32(288)}, {276, le32(size)},
                      {284, le16(std::uint16_t(files.size()))}}) + directory + data;
}

std::string mm7_header(std::string location) { return file(100, {{20, location}}); }

std::string mm7_party(std::vector<std::uint16_t> levels, std::string taverns) {
    std::vector<Piece> pieces{{1844, le32(70'000)}, {1957, taverns}};
    // Members are 6972 bytes apart: the second has its name at 9648 and its level at 9698.
    // Thirteen levels fit.
    for (std::size_t i = 0; i < levels.size(); ++i) {
        pieces.push_back({2676 + i * 6972, "Zoltan"});
        pieces.push_back({2676 + i * 6972 + 50, le16(levels[i])});
    }
    return file(90'680, pieces);
}

// The size counts only the data, without the eight zeros before it. esm_part has no such zeros and
// is used inside the data.
std::string esm(std::string name, std::string data) {
    return name + le32(std::uint32_t(data.size())) + std::string(8, '\0') + data;
}
std::string esm_part(std::string name, std::string data) { return name + le32(std::uint32_t(data.size())) + data; }
std::string openmw(std::string character) { return esm("TES3", "about") + esm("SAVE", character); }

std::string opengoal(const Bank& bank) {
    std::vector<Piece> pieces{{4, le32(bank.identity)}, {12, le32(500)}};
    for (std::size_t i = 0; i < bank.progress.size(); ++i)
        pieces.push_back({20 + 4 * i, le32(std::bit_cast<std::uint32_t>(bank.progress[i]))});
    const auto payload = file(bank.payload, pieces);
    std::uint32_t sum = 0;
    for (Cursor words(payload); !words.rest().empty();) {
        // The top bit has to be read before the shift drops it; it decides whether the new sum is
        // inverted. A first word of 0 gives 0x12345678.
        const bool carry = sum >> 31;
        sum = sum << 1 ^ words.number<std::uint32_t>() ^ 0x1234'5678;
        if (carry) sum = ~sum;
    }
    const auto header = file(1024, {{0, le32(7)}, {4, le32(sum ^ 0xEDD1'E666)}, {8, le32(0x1234'5678)},
                                    {12, payload.substr(16, 64)}, {1020, le32(7)}});
    // The same header stands before and after the payload, so 65,536 bytes of payload make a file
    // of 67,584.
    return header + payload + header;
}

// The 5 is for the size itself and the closing zero: an empty document is 05 00 00 00 00.
std::string bson(std::string elements) { return le32(std::uint32_t(elements.size() + 5)) + elements + '\0'; }
std::string bson_element(char type, std::string key, std::string value) { return type + key + '\0' + value; }

// The unpacked size is written as given and not compared with the document, so the caller has to
// pass the right one for a valid file.
std::string trx(std::string document, std::uint32_t size, std::uint16_t version) {
    const auto packed = zlib(document);
    return std::string("T1MB") + le16(0) + le16(version) + le32(std::uint32_t(packed.size())) + le32(size) + packed;
}

std::string good(std::string_view adapter) {
    if (adapter == "mm7-lod")
        return lod({{"Header.bin", mm7_header("Out01.odm")},
                    {"party.bin", mm7_party({5, 12, 7, 9})},
                    {"clock.bin", "12"}});
    // Texts with zeros inside need their length given, or they would end at the first zero.
    if (adapter == "openmw-esm")
        return openmw(esm_part("DEPE", std::string("Morrowind.esm\0\0", 15)) + esm_part("PLNA", "Nerev") +
                      esm_part("PLLE", le32(12)));
    if (adapter == "opengoal-bank") return opengoal({1, 65'536, {45, 1200, 112, 67.5}});
    if (adapter == "trx-bson") {
        const auto document =
            bson(bson_element(3, "misc", bson(bson_element(0x10, "game_version", le32(2)))) +
                 bson_element(0x12, "level_num", little<std::uint64_t>(9)) +
                 bson_element(2, "level_title", le32(6) + std::string("Opera\0", 6)));
        return trx(document, std::uint32_t(document.size()));
    }
    // The literal is split after A7 because a hex escape takes in all hex digits that follow, and
    // the e of "episode" is one.
    if (adapter == "rigel-msgpack")
        return "\x82\xA9saveSlots\x92\xC0\x82\xA7""episode\x02\xA5level\x05\xAEhighScoreLists\x90";
    if (adapter == "mm-flash") return flash(8192, 48);
    if (adapter == "kart-eeprom") return kart(std::string("\xFF\0\0\0\0", 5));
    if (adapter == "starship-eeprom") return starship("\xC8\x80\x48");
    if (adapter == "rsdk-udata") return file(768, {{4, le32(7)}, {8, le32(100)}, {256, "not read"}});
    if (adapter == "mania-achievements") return file(1024, {{4 * 255, le32(1)}});
    if (adapter == "cavestory-profile")
        return file(1540, {{0, "Do041220"}, {28, le16(3)}, {536, "FLAG"},
                           {56, le32(2)}, {96, le32(2) + le32(3)}, {196, le32(13)}});
    // The places are written as 5 + 1067 because the opening piece is five bytes long.
    if (adapter == "darkforces-pilot")
        return file(14'943, {{0, "PCF\x12\x0E"}, {5 + 1067, "Kyle"}, {5 + 1067 + 41, std::string("\3\0\1", 3)}});
    if (adapter == "openrct2-scores")
        return le32(2) + le32(1) + std::string("forest\0me\0", 10) + std::string(16, 'x');
    if (adapter == "paperboat-json")
        return R"({"magicString":"Mario Story 006","saveSlot":3,"majorVersion":1,)"
               R"("player":{"level":27},"summary":{"spiritsRescued":7}})";
    if (adapter == "ghost-json")
        return R"({"version":2,"shipSaveData":{"features":{"rando":1}},)"
               R"("courseStars":{"BOB":255,"CG":"x"},"flags":2130706432})";
    if (adapter == "2ship-json")
        return R"({"version":4,"owlSave":{"save":{"saveInfo":{)"
               R"("playerData":{"newf":[90,69,76,68,65,51,"!"],"healthCapacity":16},)"
               R"("inventory":{"questItems":4294967295}}}}})";
    if (adapter == "soh-json")
        return R"({"version":1,"sections":{"base":{"version":4,"data":{"healthCapacity":48,)"
               R"("inventory":{"equipment":4369,"questItems":63,"gsTokens":100}}}}})";
    if (adapter == "dfu-json")
        return R"({"header":{"description":"Daggerfall Unity Save Game v1"},)"
               R"("playerData":{"playerEntity":{"name":"Lysandus","level":8}}})";
    // A misspelled adapter ends the test here instead of giving it an empty save.
    throw std::invalid_argument("no save of " + std::string(adapter));
}

}
