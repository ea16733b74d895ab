/*
 * Tries requests under various expected tokens while the account, the offline setting and the
 * clock change.
 */
#include "community/session.h"
#include "base/clock.h"
#include "preferences/document.h"
#include "support/profile.h"
#include <doctest/doctest.h>

using namespace community;

TEST_CASE("a request goes out only under the session that it was prepared for") {
    Profile profile;
    Store& store = profile.store;
    (*store.lock())->sessions->account.reset();
    int sent = 0;
    auto send = [&](Token expected) {
        // The count rises only when the request itself runs, so the final 3 proves that refused
        // ones were never sent.
        auto result = with_session_check(store, expected, [&]() -> Result<int> { return ++sent; });
        return result ? "sent" : result.error() == account_changed_listing_error() ? "changed" : result.error().text;
    };
    CHECK(send({}) == "Turn off offline mode in Settings to use community features.");
    REQUIRE((*store.lock())->preferences->change([](auto& next) { next.settings.offline = false; }));
    CHECK(send({}) == "sent");
    // With nobody signed in, only an empty token matches.
    CHECK(send("a") == "changed");

    (*store.lock())->sessions->account = {{"a", steady_now() + std::chrono::minutes(1)}};
    CHECK(send("a") == "sent");
    CHECK(send("b") == "changed");
    CHECK(send({}) == "changed");
    // Moves the clocks by the whole minute the token had left. An expired account counts as none,
    // so "a" is refused and the empty token matches again.
    ClocksAhead later(std::chrono::minutes(1));
    CHECK(send("a") == "changed");
    CHECK(send({}) == "sent");
    CHECK(sent == 3);
}
