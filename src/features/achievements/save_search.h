#pragma once
#include "files/files.h"
#include <set>
#include <vector>

namespace library { struct Entry; }

// Finds the saves of a game. The search is bounded, so that a folder chosen by mistake, such as a whole disk, costs
// little.
namespace achievements {

inline constexpr std::size_t most_saves = 64;                 // of a game

// The folder that the player chose: one in a version of the game follows to the present one.
files::Path present_save_folder(const files::Path& chosen, const library::Entry* entry);

// Where the game may have its saves: only in the folder that the player chose; without one, beside the program and where
// such programs keep them.
std::vector<files::Path> save_folders_for_game(std::string_view game, const files::Path* chosen,
                                               const library::Entry* entry);

// Adds the files of the folder, and of two levels below it, whose names match one of the patterns in either case. Links
// are never followed.
void find_saves(const files::Path& folder, const std::vector<std::string>& patterns, std::set<files::Path>& found);

}
