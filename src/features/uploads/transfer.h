#pragma once
#include "core/core.h"
#include "uploads/blob_store.h"

// One try to bring a file to the service: it is reserved there, its bytes go to the storage that the service names, and
// the service confirms it. Whatever was confirmed is noted at once, and the next try goes on behind it.
namespace uploads {

struct Transfer {
    Store& store;
    net::Client& client;
    files::Path folder;                                       // for the private copy of the file
    Upload upload;
    std::shared_ptr<const Selection> selection;               // none: it may still end without the file
    std::uint64_t owner;                                      // identity of the account that sends
    std::stop_token stop;
    std::function<Result<>(const Upload&)> note;              // in the journal
    std::function<void(std::uint64_t bytes)> progress;        // that the storage has
};

// Leaves the operation ready, paused or with an error.
void run_transfer(Transfer& transfer);

}
