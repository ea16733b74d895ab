#pragma once
#include "base/workers.h"
#include "core/core.h"
#include "downloads/records.h"
#include "net/client.h"

namespace downloads {

// The thread that carries the queue forward, one job at a time.
class Downloader {
public:
    Downloader(Store& store, net::Client& client) : store(store), client(client) {}
    void start();
    void stop();                                              // what runs breaks off and can go on later

private:
    void work(std::stop_token stop);
    void carry_out(Job job, std::stop_token stop);
    Store& store;
    net::Client& client;
    Worker thread;
};

// What becomes of a job that did not come to its end: another try in a few seconds, or a failure that the player sees.
void record_transfer_failure(Job& job, std::string sentence, std::optional<net::Seconds> retry_after);

}
