#pragma once
#include "base/result.h"
#include <cstdint>
#include <vector>

// Refusals that stay until the player does something about them. The builders are used as `fail` is.
namespace workshop {

inline constexpr char compatibility_code[] = "workshop_compatibility_held";
inline constexpr char requirements_code[] = "workshop_requirements_held";
inline constexpr char removal_code[] = "workshop_removal_held";

std::unexpected<Error> compatibility_held(std::string sentence);                // another mod is in the way
std::unexpected<Error> requirements_held(std::string sentence);                 // a mod lacks what it requires
std::unexpected<Error> removal_held(std::string sentence);                      // another mod requires the pack

// Other packs that replace some of the same textures. Who has read it may accept it by its token.
struct Overlap {
    struct Item {
        std::string file_name;
        std::uint64_t shared_textures = 0;
    };
    std::vector<Item> items;
    std::string token;
};
std::unexpected<Error> overlap_held(std::string sentence, const Overlap& overlap);

}
