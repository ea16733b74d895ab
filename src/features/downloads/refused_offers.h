#pragma once
#include "base/result.h"
#include <cstdint>
#include <map>
#include <type_traits>

namespace downloads {

// The code of a refusal: what was offered has arrived, and can never be installed.
inline constexpr char not_as_offered[] = "not_as_offered";

// Keeps the launcher from fetching by itself, again and again, what it had to refuse. But what was damaged on its way
// is refused in the same words: after a day it is worth another try.
class RefusedOffers {
public:
    // Refuses what was refused that day, and says why.
    Result<> check(const std::string& source, const std::string& offer) const;
    void note(const std::string& source, const std::string& offer, Error reason);

private:
    struct Refusal {
        std::string offer;
        Error reason;
        std::uint64_t until = 0;                              // Unix ms
    };
    std::map<std::string, Refusal> refusals;                  // the last of each source
};

// Calls `fetch`, unless it is known that nothing comes of it. What the player asks for is fetched in any case:
// `refused` is null then.
template <class Fetch>
std::invoke_result_t<Fetch> fetch_offer(RefusedOffers* refused, const std::string& source, const std::string& offer,
                                        Fetch&& fetch) {
    if (refused) TRY(refused->check(source, offer));
    auto fetched = fetch();
    if (refused && !fetched && fetched.error().code == not_as_offered) refused->note(source, offer, fetched.error());
    return fetched;
}

}
