#pragma once
#include "downloads/fetch_offer.h"
#include "mod_folder/pack_slot.h"
#include "net/client.h"
#include "workshop/download.h"
#include "workshop/game.h"

// From a reviewed publication to the pack that the game loads.
namespace workshop {

// What the service lets be installed of a listing.
struct PublicationPlan {
    std::string storefront_publication_id;                    // that the listing's page shows
    mod_folder::Pack pack;
    bool operator==(const PublicationPlan&) const = default;
};

// Asks for the listing's newest version, or whether it may go back to the earlier one `restored`. Nothing: there is no
// version to install now.
Result<std::optional<PublicationPlan>> fetch_current_publication(
    net::Client& client, std::stop_token stop, const std::string& listing_id,
    const std::optional<std::string>& restored = {});

struct PackInstall {
    Store& store;
    net::Client& client;
    Reports& reports;
    std::stop_token stop;
    WorkshopGame game;                                        // as it was looked at; another one is refused
    std::string listing_id;
    PublicationPlan plan;
    std::optional<std::string> accepted_overlap = {};         // the token that the player was shown
    bool restores = false;                                    // an earlier version
    std::function<Result<>()> before_it_goes_live = {};       // what a kill must not leave out
    downloads::Asker asker = downloads::Asker::player;
};

// What the player has stopped did not fail.
template <class T> Result<T> unless_stopped(const std::stop_token& stop, Result<T> result) {
    if (!result && stop.stop_requested()) return fail("The Workshop install was interrupted.");
    return result;
}

// Downloads the pack where it is not there yet, has it checked against the game's other mods, and puts it into the
// place of the old one. What was cut off goes on at the next call for the same plan.
Result<mod_folder::Pack> install_pack(const mod_folder::PackSlot& slot, const PackInstall& install);
// The same with the pack's slot taken here.
Result<mod_folder::Pack> install_pack_under_lock(const PackInstall& install);

// Puts a pack whose content is at hand beside the mods, ready to go live. A refusal in place of it stays the answer.
Result<> stage_pack_from_bytes(const mod_folder::PackSlot& slot, const mod_folder::Pack& pack,
                               const Result<std::string>& content);

}
