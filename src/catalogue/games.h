#pragma once
#include "base/result.h"
#include "json/table.h"
#include <span>
#include <string>

// What there is to play: every project that the launcher knows.
namespace catalogue {

struct Game {
    std::string id;                                           // lower-case letters, digits and hyphens
    std::string title;
    std::string source;                                       // address of the project; empty when it is unknown
    std::string category;                                     // "Games", "Emulators", "Tools" or "Apps"
    std::string status;                                       // "available", "source-only", "experimental", "build-kit" or "development"
    std::string kind;                                         // "Source port", "Engine recreation" and so on
    std::string original;                                     // the platform on which the game first appeared
    std::optional<std::string> discovery_title;               // games that share it count as one when something is suggested
    std::optional<std::string> discovery_system;
    std::string requirements;                                 // what the player must supply
    std::optional<std::string> setup_guide;
    std::string description;
    std::string genre;
    std::string image, hero;                                  // artwork among the pages' files
    std::string developer;
    static const json::Record table;
};

// All games in the document's order, or "Bundled catalogue unavailable.". They live as long as the program.
Result<std::span<const Game>> catalogue_list();
// The game, or a sentence for the player.
Result<const Game*> catalogue_game(std::string_view id);
// The game, or nothing when the catalogue does not know the id.
const Game* find_game(std::string_view id);

}
