#pragma once
#include "core/core.h"
#include "net/client.h"

namespace downloads {

// Looks for new releases of the games whose policies want them by themselves, one after the other.
class UpdateChecks {
public:
    UpdateChecks(Store& store, net::Client& client) : store(store), client(client) {}
    void work(std::stop_token stop);
    // Looks for one game whose turn has come, if any. False when the library is closed for good.
    bool check_next();

private:
    Store& store;
    net::Client& client;
    using Instant = std::chrono::steady_clock::time_point;
    std::map<std::string, Instant> checked;                   // when each game was, at last
    Instant rests_until;                                      // the host had enough of questions
};

}
