#pragma once
#include "community/errors.h"
#include "core/core.h"
#include <chrono>

namespace community {

// Lets requests speak for an account, for a time.
struct Session {
    std::string token;
    std::chrono::steady_clock::time_point until;
    bool is_live() const;
};

// What the library lock guards of the account.
struct Sessions {
    std::optional<Session> service;                           // with the community service
    std::optional<Session> collection;                        // with the collection service
};

using Token = std::optional<std::string>;                     // none: nobody is signed in

// The token that community requests are sent with now. Refused in offline mode.
Result<Token> community_session(Store& store);

// Sends a request that was prepared under the session `expected`, unless another one took its place.
template <class F>
auto with_session_check(Store& store, const Token& expected, F&& request) -> std::invoke_result_t<F> {
    auto current = community_session(store);
    if (!current) return std::unexpected(std::move(current.error()));
    if (*current != expected) return std::unexpected(account_changed_listing_error());
    return request();
}

// Tells sessions apart without giving the token away.
std::string session_tag(std::string_view token);

}
