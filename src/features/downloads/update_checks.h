#pragma once
#include "core/core.h"
#include "net/client.h"

namespace downloads {

// Looks for new releases of the games whose policies want them by themselves, one after the other.
class UpdateChecks {
public:
    UpdateChecks(Store& store, net::Client& client) : store(store), client(client) {}
    void work(std::stop_token stop);

private:
    bool check_next();                                        // false when the library is closed for good
    Store& store;
    net::Client& client;
    std::map<std::string, std::chrono::steady_clock::time_point> checked;        // when each game was, at last
};

}
