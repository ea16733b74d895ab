/*
 * Remembers in memory, for a day and by source, the last offer that was refused: `note` writes it
 * and `check` repeats its reason.
 */
#include "downloads/refused_offers.h"
#include "base/clock.h"

namespace downloads {

static constexpr std::chrono::milliseconds a_day = std::chrono::hours(24);

Result<> RefusedOffers::check(const std::string& source, const std::string& offer) const {
    const auto known = refusals.find(source);
    const bool is_known = known != refusals.end() && known->second.offer == offer;
    // `is_known` has to be tested first: otherwise `known` may be the end of the map.
    if (!is_known || wait_left(known->second.until, a_day) == 0) return {};
    return std::unexpected(known->second.reason);
}

void RefusedOffers::note(const std::string& source, const std::string& offer, Error reason) {
    // This replaces the source's earlier refusal, so the offer noted before passes `check` again.
    refusals.insert_or_assign(source, Refusal{offer, std::move(reason), now_unix_ms() + a_day.count()});
}

}
