#pragma once
#include "base/workers.h"
#include "downloads/worker.h"

// Carries the queue of downloads forward while it lives.
struct Downloading {
    Downloading(Store& store, net::Client& client) : downloader(store, client) {
        thread.start("downloads", [this](std::stop_token stop) { downloader.work(stop); });
    }
    downloads::Downloader downloader;
    Worker thread;
};
