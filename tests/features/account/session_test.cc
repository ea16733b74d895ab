/*
 * Drives for_same_caller through sign-ins, a renewed token, a changed identity and an expired
 * session. The caller is compared with the signed-in account before the call and again after it,
 * and a mismatch at either point gives the error that the test shortens to "changed". The steps
 * share one profile and build on each other, so their order matters.
 */
#include "account/session.h"
#include "base/clock.h"
#include "preferences/document.h"
#include "support/profile.h"
#include <doctest/doctest.h>

using namespace account;

TEST_CASE("a call goes out, and its answer counts, only while the same account is signed in") {
    Profile profile;
    Store& store = profile.store;
    auto& sessions = *(*store.lock())->sessions;              // nothing else uses them
    auto sign_in = [&](const char* token) {
        sessions.account = {{token, SleeplessClock::now() + std::chrono::minutes(1)}};
    };
    auto call = [&](Caller caller, auto&& meanwhile) {
        // The text is put together before meanwhile runs, so it shows the token that was sent,
        // while the part after "then" shows what the caller holds afterwards.
        auto result = for_same_caller(store, caller, account_changed_listing_error, [&]() -> Result<std::string> {
            const std::string sent = "sent with " + caller.token.value_or("nothing");
            meanwhile();
            return sent;
        });
        if (!result) return result.error() == account_changed_listing_error() ? "changed" : result.error().text;
        return *result + ", then " + caller.token.value_or("nothing");
    };
    auto nothing = [] {};
    sessions.account.reset();
    CHECK(call({}, nothing) == "Turn off offline mode in Settings to use community features.");
    REQUIRE((*store.lock())->preferences->change([](auto& next) { next.settings.offline = false; }));
    CHECK(call({}, nothing) == "sent with nothing, then nothing");
    CHECK(call({"a"}, nothing) == "changed");

    sign_in("a");
    const Caller caller = community_caller(store).value();
    CHECK(call({}, nothing) == "changed");
    // A new token under the same identity is a renewal: the answer counts and the caller takes on
    // "b". The next call starts from the old "a" again and is renewed before it sends.
    CHECK(call(caller, [&] { sign_in("b"); }) == "sent with a, then b");
    CHECK(call(caller, nothing) == "sent with b, then b");
    // The token stays the same here, but the changed identity alone makes the answer worthless.
    CHECK(call(caller, [&] { ++sessions.identity; }) == "changed");
    CHECK(call(caller, nothing) == "changed");
    // Sign-ins last one minute, so this ends the session, and a caller without a token may go out
    // again.
    ClocksAhead later(std::chrono::minutes(1));
    CHECK(call(caller, nothing) == "changed");
    CHECK(call({}, nothing) == "sent with nothing, then nothing");
}
