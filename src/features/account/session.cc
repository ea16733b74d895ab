/*
 * Answers for whom a community request may speak, and whether that is still the same player when
 * it ends. Signing in raises the identity number when the account changes, and a Caller carries
 * that number beside its token, so a renewed token still compares equal. Tags of replaced sessions
 * are kept with the identity they belonged to.
 */
#include "account/session.h"
#include "base/digest.h"
#include "preferences/document.h"

namespace account {

bool Session::is_live() const { return SleeplessClock::now() < until; }

std::optional<AccountSession> Sessions::sign_in(AccountSession next) {
    auto previous = std::exchange(account, std::move(next));
    // Must come before the number is raised: a session replaced at identity 3 is filed under 3. A
    // renewal for the same account stays at 3, and is_own still accepts the old tag; another
    // account makes it 4, and the tag no longer fits.
    if (previous) earlier[session_tag(previous->token)] = identity;
    if (!previous || previous->account_key != account->account_key) ++identity;
    return previous;
}

bool Sessions::is_own(std::string_view tag) const {
    const auto known = earlier.find(tag);
    return (account && session_tag(account->token) == tag) || (known != earlier.end() && known->second == identity);
}

Result<Caller> community_caller(const Core& core) {
    if (core.preferences->is_offline())
        return fail("Turn off offline mode in Settings to use community features.", "offline");
    auto* account = core.sessions->signed_in();
    return account ? Caller{account->token, core.sessions->identity} : Caller();
}
Result<Caller> community_caller(Store& store) { return community_caller(*TRY(store.lock())); }

Result<> ensure_signed_in(const Core& core, const Caller& caller) {
    const Caller now = TRY(community_caller(core));
    // Two callers without a token compare equal, so the token is tested first.
    return now.token && now == caller ? Result<>() : std::unexpected(account_changed_listing_error());
}

bool is_renewed_after(const Error& refusal, Store& store, const std::string& token) {
    if (refusal.code != session_expired) return false;
    const auto renewer = store.read([](const Core& core) { return core.sessions->renewer; }).value_or(nullptr);
    // Called after the read is over, since it waits for the next session.
    return renewer && renewer->renew_session(token);
}

std::optional<Caller> live_caller(const Core& core) {
    const auto* account = core.sessions->signed_in();
    // signed_in also answers a remembered session that is over, hence the separate is_live.
    if (core.preferences->is_offline() || !account || !account->is_live()) return std::nullopt;
    return Caller{account->token, core.sessions->identity};
}

Result<std::string> discovery_account_key(const Core& core, const std::optional<std::string>& expected_owner) {
    auto* account = core.sessions->signed_in();
    if (!account) return fail("Sign in again to open Discovery.");
    if (expected_owner && *expected_owner != account->account_key)
        return fail("Your account changed. Reopen Discovery.");
    return account->account_key;
}

std::string session_tag(std::string_view token) { return sha256_hex(token).substr(0, 32); }

}
