#pragma once
#include "account/errors.h"
#include "base/clock.h"
#include "core/core.h"

namespace account {

// Lets requests speak for an account, for a time.
struct Session {
    std::string token;
    SleeplessClock::time_point until;
    bool is_live() const;
};

// With the community service, by the account that is signed in.
struct AccountSession : Session {
    std::string authorization_id, account_key, display_name;
    std::optional<std::string> refresh_token;                 // of a sign-in that is remembered
    const std::string& strongest_token() const { return refresh_token ? *refresh_token : token; }
};

// Gets the player a new session when the service has ended one before its time.
class Renewer {
public:
    virtual ~Renewer() = default;
    // Waits for the session after this one. False: there is none, or not yet.
    virtual bool renew_session(const std::string& token) = 0;
};

// What the library lock guards of the account.
struct Sessions {
    std::optional<AccountSession> account;                    // may be over
    std::optional<Session> collection;                        // with the collection service
    std::uint64_t identity = 0;                               // raised when another account signs in, or nobody is left
    std::map<std::string, std::uint64_t, std::less<>> earlier;                // whose earlier sessions were, by their tags
    Renewer* renewer = nullptr;

    // Puts the new session in the place of the last, which it answers.
    std::optional<AccountSession> sign_in(AccountSession next);
    // Whether what names a session by its tag was made for whoever is signed in: it may have been renewed since.
    bool is_own(std::string_view tag) const;
    // A remembered session that is over still counts: it is being renewed, and only when that fails is it gone.
    const AccountSession* signed_in() const {
        return account && (account->refresh_token || account->is_live()) ? &*account : nullptr;
    }
};

// Whose discovery this is, when it is still that of `expected_owner`.
Result<std::string> discovery_account_key(const Core& core, const std::optional<std::string>& expected_owner = {});

// For whom a call is made: taken when it begins, and compared when it ends. A renewal in between changes the token, but
// not who is signed in.
struct Caller {
    std::optional<std::string> token;                         // for the requests; none: nobody is signed in
    std::uint64_t identity = 0;
    bool operator==(const Caller& other) const {
        return token.has_value() == other.token.has_value() && (!token || identity == other.identity);
    }
};

// Who is calling now. Refused in offline mode.
Result<Caller> community_caller(const Core& core);
Result<Caller> community_caller(Store& store);

// Whether `caller` is signed in, and is still the same player: for long work, and under the library lock for its last
// step. Otherwise the answer is `account_changed_listing_error`.
Result<> ensure_signed_in(const Core& core, const Caller& caller);

// The same for what the launcher asks by itself: nothing while nobody can be spoken for, also in offline mode.
std::optional<Caller> live_caller(const Core& core);

// Whether a refusal was only for the session, which the service had ended, and there is a new one by now.
bool is_renewed_after(const Error& refusal, Store& store, const std::string& token);

// Does `work` for the caller, whose token is the newest before and after it, and answers its result. The answer is
// `changed` when somebody else has signed in before it or meanwhile, or nobody is left. What is refused because the
// session has ended is done once more with the next one.
template <class F>
auto for_same_caller(Store& store, Caller& caller, Error (*changed)(), F&& work) -> std::invoke_result_t<F> {
    auto check = [&]() -> Result<> {
        auto now = TRY(community_caller(store));
        if (now != caller) return std::unexpected(changed());
        caller = std::move(now);
        return {};
    };
    TRY(check());
    auto result = work();
    if (!result && caller.token && is_renewed_after(result.error(), store, *caller.token)) {
        TRY(check());
        result = work();
    }
    if (result) TRY(check());
    return result;
}

// Tells sessions apart without giving the token away.
std::string session_tag(std::string_view token);

}
