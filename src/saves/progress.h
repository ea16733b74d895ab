#pragma once
#include "base/owned.h"
#include "store/document.h"
#include <map>

// What the player's saves have shown: `automatic-progress-v1.json`.
namespace saves {

struct Unlock {
    std::uint64_t detected_at = 0;                            // Unix ms
    std::string adapter_id;                                   // who read the save
    std::uint32_t adapter_version = 0;
    std::string save_sha256;
    static const json::Record table;
};

struct Progress {
    std::uint32_t version = 1;
    std::map<std::string, files::Path> sources;               // the folder with a game's saves
    std::map<std::string, std::map<std::string, Unlock>> unlocked;               // by game, then by achievement
    static const json::Record table;
};

struct State {
    store::Document<Progress> stored;
};
Result<Owned<State>> load_progress(const files::Path& data_folder);

}
