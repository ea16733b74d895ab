#pragma once
#include "base/workers.h"
#include <list>

// All that goes on for as long as the program, each on a thread of its own.
class Loops {
public:
    ~Loops() { stop(); }
    void keep(std::string name, std::function<void(std::stop_token)> body) {
        workers.emplace_back().keep(std::move(name), [body = std::move(body), end = end.get_token()](auto) { body(end); });
    }
    void ask_to_stop() { end.request_stop(); }                // what runs breaks off; nobody waits
    void stop() {                                             // asks all of them, and waits for their ends
        ask_to_stop();
        workers.clear();
    }

private:
    std::stop_source end;
    std::list<Worker> workers;
};
