/*
 * Takes an account connection through its calls: beginning an attempt yields a ticket, and
 * finishing trades that ticket, a token and a key for an identity. A newer ticket outdates the one
 * before it, and a success uses the ticket up. The second case comes to the same identity check
 * through verify_collection_account, which takes the key from a JSON answer and leaves the
 * collection session alone when it refuses.
 */
#include "account/connection.h"
#include "support/profile.h"
#include <doctest/doctest.h>

using namespace account;

TEST_CASE("of two attempts to connect an account only the later one counts") {
    Connection connection;
    const std::string key(32, 'a');
    const auto first = connection.begin_connection_attempt().value(),
               second = connection.begin_connection_attempt().value();
    CHECK(connection.finish_connection_attempt(first, "t", key).error() == account_changed_view_error());
    // Ending the outdated ticket must not disturb the newer one, which still finishes below.
    connection.end_connection_attempt(first);
    // Capitals, 31 characters and an empty key are refused, yet the ticket survives these failures
    // and succeeds later with the right key.
    for (auto& wrong : {std::string(32, 'A'), std::string(31, 'a'), std::string()})
        CHECK(connection.finish_connection_attempt(second, "t", wrong).error().text ==
              "The connected account identity could not be verified.");
    CHECK(connection.finish_connection_attempt(second, "t", key, [] { return fail("no"); }).error().text == "no");
    CHECK_FALSE(connection.identity().account_key);
    CHECK(connection.finish_connection_attempt(second, "t", key));
    CHECK(connection.identity().account_key == key);
    // The same ticket and key that have just succeeded are now refused as a changed account.
    const Error late = connection.finish_connection_attempt(second, "t", key).error();
    CHECK(late.text == "The connected account changed. Reopen this community view and check any original saved result "
                       "before continuing.");
    CHECK(late.code == "account_changed");
    CHECK(late.status == 409);
    connection.clear_connection();
    CHECK_FALSE(connection.identity().connection_tag);
}

TEST_CASE("the account of the collection service is taken from its answer, or everything stays") {
    Profile profile;
    Store& store = profile.store;
    Connection connection;
    const auto ticket = connection.begin_connection_attempt().value();
    auto verify = [&](json::Value key) {
        return verify_collection_account(json::Object{{"accountKey", std::move(key)}}, store, connection, ticket,
                                         "token");
    };
    auto token = [&] {
        return store.read([](const Core& core) { return core.sessions->collection.has_value(); }).value();
    };
    // A number where the key belongs gets another message than a badly formed string, and neither
    // uses up the ticket that succeeds below.
    CHECK(verify(5).error().text ==
          "Could not verify that account. Your existing connection is unchanged. Try again shortly.");
    CHECK(verify("B").error().text == "The connected account identity could not be verified.");
    CHECK_FALSE(token());
    CHECK(verify(std::string(32, 'b')));
    CHECK(token());
}
