#pragma once
#include "storage/busy.h"
#include <thread>

// Somebody's work on a game that is over in a moment, such as a mod that goes live.
class BriefWork {
public:
    BriefWork(Store& store, std::string game)
        : work(std::make_unique<storage::BusyGame>(store, **store.lock(), std::move(game), std::stop_token(),
                                                   storage::BusyGame::Takes::a_moment)),
          end([this] { std::this_thread::sleep_for(std::chrono::milliseconds(100)), work.reset(); }) {}

private:
    std::unique_ptr<storage::BusyGame> work;
    std::jthread end;
};
