#pragma once
#include "files/files.h"
#include <string>
#include <vector>

// The packs that the player has left, in `workshop-left-v1.json`: a copy of the game from before may bring one back.
namespace workshop {

using LeftListings = std::vector<std::string>;                // the first to leave first
LeftListings read_left_listings(const files::Path& data_folder);
Result<> remember_left_listing(const files::Path& data_folder, std::string_view listing_id);
void forget_left_listing(const files::Path& data_folder, std::string_view listing_id);        // he follows it again

}
