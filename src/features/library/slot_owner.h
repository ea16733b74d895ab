#pragma once
#include "files/guards.h"
#include "json/table.h"
#include <set>

// Whose saves lie in the game's slots: `save-slots-v1.json` in the data folder. All accounts of this computer share the
// slots, and each copy of the game has slots of its own. Whoever changes this holds the library lock. What cannot be
// written only leaves more for the player to choose.
namespace library {

using files::Path;

struct SlotOwner {
    std::string account;                                      // key of who played or synced last; none: nobody yet
    std::set<Path> folders;                                   // whose saves the account's record speaks of
    bool has_unsent = false;                                  // what was played last may not be in the cloud yet
    bool operator==(const SlotOwner&) const = default;
    static const json::Record table;
};
SlotOwner read_slot_owner(const Path& data_folder);
void write_slot_owner(const Path& data_folder, const SlotOwner& owner);
void note_unsent(const Path& data_folder, bool has_unsent);

// A new copy of the game got all that the player has in the old one, whose folders are given with the new ones. Told
// before the library turns to it; when that never happens, nothing is lost.
void take_saves_along(const Path& data_folder, const files::RelocatedRoots& new_folders);

}
