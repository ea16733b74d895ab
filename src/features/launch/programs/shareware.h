#pragma once
#include "core/core.h"
#include "files/owned_file.h"
#include "net/client.h"

// Two engines come without a game, and the first episode of theirs is free. What is downloaded counts only when it is
// the very file that is pinned in `shareware.json`, and what the player has already is never replaced.
namespace launch {

// In place of a size, 0 says that nobody knows it; the digest decides then.
struct DiabloEpisode {
    std::string url;
    std::uint64_t bytes = 0;
    std::string sha256;
    static const json::Record table;
};
struct DukeEpisode {
    std::string url;                                          // of a ZIP archive
    std::uint64_t archive_bytes = 0;
    std::string archive_sha256;
    std::vector<files::OwnedFile> files;                      // in it
    static const json::Record table;
};
struct Shareware {
    DiabloEpisode devilutionx;
    DukeEpisode rigelengine;
    static const json::Record table;
};

// Puts the episode beside DevilutionX. Answers what the player is told.
Result<std::string> install_diablo_episode(Store& store, net::Client& client, const DiabloEpisode& episode,
                                           std::stop_token stop);
// Puts the episode into a folder of the launcher's own, with which RigelEngine starts from then on.
Result<std::string> install_duke_episode(Store& store, net::Client& client, const DukeEpisode& episode,
                                         std::stop_token stop);

// Whether the game still lacks its episode, or does not start with the one that is there.
Result<bool> lacks_free_episode(Core& core, std::string game);

}
