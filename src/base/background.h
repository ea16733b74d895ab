#pragma once
#include "base/workers.h"
#include <list>

// Threads of their own, which end together: for what goes on when its command has been answered, and for what goes on as
// long as the program.
class Background {
public:
    ~Background() { stop(); }
    std::stop_token ending() const { return end.get_token(); }
    bool start(std::string name, std::function<void()> job);  // false when the system refuses a thread
    // After an exception it begins anew.
    void keep(std::string name, std::function<void(std::stop_token)> body);
    void ask_to_stop() { end.request_stop(); }                // what runs breaks off; nobody waits
    void stop();                                              // asks all of them, and waits for their ends

private:
    Worker& next();
    std::stop_source end;
    std::mutex mutex;
    std::list<Worker> running;                                // and ended ones, until the next start
};
