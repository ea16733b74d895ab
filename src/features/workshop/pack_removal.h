#pragma once
#include "core/core.h"
#include "workshop/mods_change.h"
#include "workshop/subscriptions.h"

// How a pack leaves the mods folder, and how a file of the player's in its place makes room for a repair: for the
// Workshop's packs and for single mods.
namespace workshop {

enum class PackRemoval : std::uint8_t {
    removed,
    kept_local_copy,                                          // the player's file stays, and the launcher forgets it
    was_absent
};

// Held back while another mod requires the pack, if that is asked: `mod_game` names the game as mods do.
Result<PackRemoval> remove_pack(const ModsChange& change, std::optional<std::string_view> mod_game);

// Takes the pack of a listing that nobody follows any more out of the folder where it was last seen, and out of the
// versions that "Go back" can bring. Other mods are asked only where the game looks for them.
Result<PackRemoval> remove_unsubscribed_pack(Store& store, std::string_view listing_id, const Path& mods);

// The same for all packs that the player had left and that the game has again: a backup, an update, "Go back" or a new
// install brought them. One that another mod requires stays, and its subscription says so.
void take_out_left_packs(Store& store, LockedSubscriptions& state);
// Before the game is played. Nobody waits for a download.
void take_out_left_packs(Store& store, std::string_view game);

Result<> back_up_for_repair(const ModsChange& change);

}

template <> inline constexpr json::Spelling json::names<workshop::PackRemoval>[] = {
    "removed", "preservedLocalCopy", "alreadyAbsent"};
