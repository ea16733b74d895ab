#pragma once
#include "base/result.h"
#include <cstdint>
#include <map>

namespace downloads {

// Keeps the launcher from fetching by itself, again and again, what it had to refuse. But what was damaged on its way
// is refused in the same words: after a day it is worth another try.
class RefusedOffers {
public:
    // Refuses what was refused that day, and says why.
    Result<> check(const std::string& source, const std::string& offer) const;
    void note(const std::string& source, const std::string& offer, Error reason);
    void forget(const std::string& source) { refusals.erase(source); }

private:
    struct Refusal {
        std::string offer;
        Error reason;
        std::uint64_t until = 0;                              // Unix ms
    };
    std::map<std::string, Refusal> refusals;                  // the last of each source
};

}
