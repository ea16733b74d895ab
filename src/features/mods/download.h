#pragma once
#include "core/core.h"
#include "mods/reviewed.h"
#include "net/client.h"

// Fetches archives of reviewed mods into memory, while the player's settings let downloads run.
namespace mods {

// Not while a game's own download waits or runs, either.
bool mod_downloads_allowed_now(const Core& core);
Result<> ensure_mod_downloads_allowed(const Core& core);

struct Download {
    Store& store;
    net::Client& client;
    const Hosts& hosts;
    std::stop_token stop;
};
// What the server sent, at most `size` bytes: it is for the caller to verify.
Result<std::string> download_mod_archive(const Download& download, const std::string& url, std::uint64_t size);

// The package's payload, which is the reviewed one.
Result<std::string> download_single_nrm_package(const Download& download, const Package& package);

}
