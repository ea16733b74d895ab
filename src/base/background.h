#pragma once
#include "base/workers.h"
#include <list>

// Threads for what goes on when its command has been answered, one for each job. What still runs when the value is
// destroyed is asked to end, all of it at once, and joined.
class Background {
public:
    ~Background() { end.request_stop(); }
    std::stop_token ending() const { return end.get_token(); }
    bool start(std::string name, std::function<void()> job);  // false when the system refuses a thread

private:
    std::stop_source end;
    std::mutex mutex;
    std::list<Worker> running;                                // and ended ones, until the next start
};
