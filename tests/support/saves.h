#pragma once
#include "base/cursor.h"
#include <vector>

// Saves of other people's games, with as much in them as their readers look at.
namespace saves_made_up {

template <std::unsigned_integral T> std::string little(std::type_identity_t<T> number) {
    std::string bytes;
    append_number<T>(bytes, number);
    return bytes;
}
template <std::unsigned_integral T> std::string big(std::type_identity_t<T> number) {
    const auto bytes = little<T>(number);
    return {bytes.rbegin(), bytes.rend()};
}
inline std::string le16(std::uint16_t number) { return little<std::uint16_t>(number); }
inline std::string le32(std::uint32_t number) { return little<std::uint32_t>(number); }

// Zeros, but for the pieces.
struct Piece { std::size_t place; std::string bytes; };
std::string file(std::size_t size, const std::vector<Piece>& pieces);

std::string flash(std::size_t slot, std::uint16_t health, bool counts_whole_slot = false);
std::string kart(std::string cups, std::string other_cups = {});                 // each "" or 5 bytes
std::string starship(std::string missions, std::string other_missions = {});     // each "" or up to 24 bytes

struct LodFile { std::string name, data; std::uint32_t place = 0; std::uint16_t odd = 0; };
std::string lod(const std::vector<LodFile>& files);
std::string mm7_header(std::string location);
std::string mm7_party(std::vector<std::uint16_t> levels, std::string taverns = std::string("\1\0\1\1", 4));

std::string esm(std::string name, std::string data);          // a record
std::string esm_part(std::string name, std::string data);     // of a record's data
std::string openmw(std::string character);

struct Bank { std::uint32_t identity; std::size_t payload; std::vector<float> progress; };
std::string opengoal(const Bank& bank);                       // the progress stands behind the first 20 bytes

std::string bson(std::string elements);
std::string bson_element(char type, std::string key, std::string value);
std::string trx(std::string document, std::uint32_t size, std::uint16_t version = 20);

// One that reads well.
std::string good(std::string_view adapter);

}
