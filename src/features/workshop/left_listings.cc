/*
 * Keeps the listings that the player has left in one small state file. Each change reads the whole
 * list, alters it in memory and writes it back, and a call that would alter nothing writes
 * nothing.
 */
#include "workshop/left_listings.h"
#include "base/text.h"
#include "store/state_files.h"
#include <algorithm>

namespace workshop {
namespace {

constexpr auto file = store::workshop_left_file;
constexpr std::size_t most_listings = 1'000;

Result<> validate(const LeftListings& listings) {
    if (std::ranges::all_of(listings, is_canonical_uuid)) return {};
    return fail("The list of Workshop packs that were left is invalid.");
}

}

LeftListings read_left_listings(const files::Path& data_folder) {
    // Without a usable list the answer is an empty one, so callers have no error to handle.
    return store::load_or_begin_anew<LeftListings>(data_folder / file.name, file.limit, validate)
        .value_or(LeftListings());
}

Result<> remember_left_listing(const files::Path& data_folder, std::string_view listing_id) {
    LeftListings listings = read_left_listings(data_folder);
    if (std::ranges::find(listings, listing_id) != listings.end()) return {};
    // New ones go to the end, so the front holds the one that left first. The 1,001st listing
    // pushes that one out.
    if (listings.size() >= most_listings) listings.erase(listings.begin());
    listings.emplace_back(listing_id);
    return store::write_state_file(data_folder / file.name, listings, file.limit);
}

void forget_left_listing(const files::Path& data_folder, std::string_view listing_id) {
    LeftListings listings = read_left_listings(data_folder);
    if (std::erase(listings, listing_id) > 0)
        (void)store::write_state_file(data_folder / file.name, listings, file.limit);
}

}
