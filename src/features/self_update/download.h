#pragma once
#include "net/client.h"
#include "self_update/release.h"

// What the updater fetches. Nothing is followed to another address.
namespace self_update {

// Asks the feeds, one after the other. Nothing when they have none that is newer than the program.
Result<std::optional<Release>> find_release(net::Client& client, const files::Path& program);

struct Download {
    net::Client& client;
    const Release& release;
    std::function<Result<>()> may_go_on;                      // asked before each piece
    std::function<void(std::uint64_t downloaded, std::optional<std::uint64_t> total)> progress;
};

// The package, whole and signed, from the first address that has it. It is held in memory. The refusal's code is
// `downloads::not_as_offered` when neither address can ever have it.
Result<std::string> download_with_fallback(const Download& download, const Addresses& addresses);

}
