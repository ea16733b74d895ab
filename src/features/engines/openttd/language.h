#pragma once
#include "core/core.h"
#include "library/records.h"

// The language that OpenTTD speaks. It stands in the settings file that the game will read when the launcher starts it;
// where that cannot be told for certain, nothing is changed.
namespace engines::openttd {

using files::Path;

struct LanguagePack {
    std::string file, name, local_name;                       // "german.lng", "German", "Deutsch"
    static const json::Record table;
};

struct Languages {
    std::vector<LanguagePack> languages;                      // those that are installed and unchanged, by name
    std::string current;                                      // the file of the one that the game speaks; or it chooses
    std::string revision;                                     // tells all that this was read from
    bool shared = false;                                      // by all players of the computer, who need not agree
    static const json::Record table;
};

// Where Windows programs look for the player's documents, and for those of all players.
struct Documents { std::optional<Path> own, shared; };
Documents find_documents();

// `entry` is the game as its launch profile starts it.
Result<Languages> read_languages(const library::Entry& entry, const Documents& documents = find_documents());
// `language` is the file of one of them, or empty. `expected` is the revision that the player saw.
Result<Languages> change_language(Store& store, const library::Entry& entry, std::string_view language,
                                  std::string_view expected, const Documents& documents = find_documents());

}
