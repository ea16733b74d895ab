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

// With the community service, by the account that is signed in.
struct AccountSession : Session {
    std::string authorization_id, account_key, display_name;
    std::optional<std::string> refresh_token;                 // of a sign-in that is remembered
    const std::string& strongest_token() const { return refresh_token ? *refresh_token : token; }
};

// What the library lock guards of the account.
struct Sessions {
    std::optional<AccountSession> account;                    // may be over, see `signed_in`
    std::optional<Session> collection;                        // with the collection service
    std::uint64_t identity = 0;                               // raised when another account signs in, or nobody is left

    const AccountSession* signed_in() const { return account && account->is_live() ? &*account : nullptr; }
};

// Whose discovery this is, when it is still that of `expected_owner`.
Result<std::string> discovery_account_key(const Core& core, const std::optional<std::string>& expected_owner = {});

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
