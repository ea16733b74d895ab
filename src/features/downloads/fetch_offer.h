#pragma once
#include "core/core.h"
#include "downloads/queue.h"

namespace downloads {

// The code of a refusal: what was offered has arrived whole, and can never be installed.
inline constexpr char not_as_offered[] = "not_as_offered";

enum class Asker : bool { launcher, player };

// Calls `fetch`, unless it is known that nothing comes of it. What the player asks for is fetched in any case.
template <class Fetch>
std::invoke_result_t<Fetch> fetch_offer(Store& store, Asker asker, const std::string& source, const std::string& offer,
                                        Fetch&& fetch) {
    if (asker == Asker::launcher) TRY(TRY(store.lock())->downloads->refused.check(source, offer));
    auto fetched = fetch();
    const auto core = store.lock();
    if (core && fetched) (*core)->downloads->refused.forget(source);
    else if (core && fetched.error().code == not_as_offered)
        (*core)->downloads->refused.note(source, offer, fetched.error());
    return fetched;
}

}
