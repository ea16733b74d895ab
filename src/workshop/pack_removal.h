#pragma once
#include "workshop/pack_slot.h"

// How a pack leaves the mods folder, and how a file of the player's in its place makes room for a repair: for the
// Workshop's packs and for single mods. Whoever calls this holds a `storage::Operation` on the game, so that nobody
// starts it meanwhile.
namespace workshop {

enum class PackRemoval : std::uint8_t {
    removed,
    kept_local_copy,                                          // the player's file stays, and the launcher forgets it
    was_absent
};

// Held back while another mod requires the pack. `mod_game` names the game as mods do.
Result<PackRemoval> remove_pack(const PackSlot& slot, std::string_view mod_game);

Result<> back_up_for_repair(const PackSlot& slot);

}

template <> inline constexpr json::Spelling json::names<workshop::PackRemoval>[] = {
    "removed", "preservedLocalCopy", "alreadyAbsent"};
