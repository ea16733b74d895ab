#pragma once
#include "core/core.h"
#include "downloads/records.h"
#include "net/client.h"

namespace downloads {

// Carries the queue forward, one job at a time.
class Downloader {
public:
    Downloader(Store& store, net::Client& client) : store(store), client(client) {}
    void work(std::stop_token stop);                          // what runs then breaks off and can go on later

private:
    void carry_out(Job job, std::stop_token stop);
    Store& store;
    net::Client& client;
};

// What becomes of a job that did not come to its end: another try in a few seconds, or a failure that the player sees.
void record_transfer_failure(Job& job, std::string sentence, std::optional<net::Seconds> retry_after);

}
