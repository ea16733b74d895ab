#pragma once
#include "store/document.h"
#include <map>

// What the player's saves have shown: `automatic-progress-v1.json`. An achievement that stands there stays.
namespace achievements {

struct Unlock {
    std::uint64_t detected_at = 0;                            // Unix ms
    std::string adapter_id;                                   // who read the save
    std::uint32_t adapter_version = 0;
    std::string save_sha256;
    static const json::Record table;
};

struct Journal {
    std::uint32_t version = 1;
    std::map<std::string, files::Path> sources;               // the folder that the player chose for a game's saves
    std::map<std::string, std::map<std::string, Unlock>> unlocked;               // by game, then by achievement
    static const json::Record table;
};

// Refuses a journal that cannot be trusted: nobody gets achievements out of a file that somebody wrote.
Result<store::Document<Journal>> load_journal(const files::Path& data_folder);

}
