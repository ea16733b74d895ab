#pragma once
#include "base/workers.h"
#include "core/core.h"
#include "net/client.h"

namespace downloads {

// Looks for new releases of the games whose policies want them by themselves, one after the other.
class UpdateChecks {
public:
    UpdateChecks(Store& store, net::Client& client) : store(store), client(client) {}
    void start();
    void stop() { thread.stop(); }

private:
    bool check_next();                                        // false when the library is closed for good
    Store& store;
    net::Client& client;
    std::map<std::string, std::chrono::steady_clock::time_point> checked;        // when each game was, at last
    Worker thread;
};

}
