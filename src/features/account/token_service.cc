/*
 * Trades authorization codes and refresh tokens for sessions, and ends authorizations, by JSON
 * requests through one sending method. That method sorts out transport failures, foreign pages and
 * refusals, and hands on only the body of a good answer. The body is then compared with what this
 * sign-in asked for, and a grant that does not match is revoked in the background if its token and
 * id are well formed.
 */
#include "account/token_service.h"
#include "account/browser_sign_in.h"
#include "base/clock.h"
#include "base/text.h"
#include "base/uuid.h"
#include "json/read.h"

namespace account {
namespace {

const net::Profile account_profile{
    .connect = {}, .head = {}, .read = {}, .whole = net::Seconds(20),
    .largest_answer = 16'384, .largest_refusal = 16'384};

// The members that every answer must have are texts; what else is wrong with it makes it an answer to somebody else.
struct Answer {
    std::string access_token, authorization_id, account_key, display_name;
    // Read as plain values, so a wrong type here does not fail the whole parse: check_token_answer
    // still gets the token and the authorization id, and can revoke them.
    json::Value refresh_token, expires_in, token_type, issuer, scope, offline_until;
    static const json::Record table;
};

constinit const json::Record Answer::table = {"Answer", json::lenient, {
    json::required("access_token", &Answer::access_token),
    json::required("authorization_id", &Answer::authorization_id),
    json::required("account_key", &Answer::account_key),
    json::required("display_name", &Answer::display_name),
    json::defaulted("refresh_token", &Answer::refresh_token),
    json::defaulted("expires_in", &Answer::expires_in),
    json::defaulted("token_type", &Answer::token_type),
    json::defaulted("issuer", &Answer::issuer),
    json::defaulted("scope", &Answer::scope),
    json::defaulted("offline_until", &Answer::offline_until)}};

constexpr const char* not_reached = "Could not reach Tolvu. Check your connection and sign in again.";

Error refusal(int status) {
    switch (status) {
        // Only these carry the code `refused`, which ends a remembered sign-in; a 404 or 500
        // leaves it to be tried again.
        case 400: case 401: case 403:
            return {"This sign-in expired or was revoked. Sign in again.", TokenService::refused};
        case 404: return "Desktop sign-in is temporarily unavailable. Please try again shortly.";
        case 429: return {"Too many sign-in attempts. Wait a minute, then try again.", TokenService::too_many};
        default: return "Tolvu's sign-in service couldn't finish connecting this app. Please try again shortly.";
    }
}

}

bool is_token(std::string_view text) { return is_sha256_text(text); }

// Members are set in the order of their declaration, so `issuer` reads `endpoints` before `client`
// takes it over. `client` must stay declared after it.
TokenService::TokenService(std::shared_ptr<const net::Endpoints> endpoints, std::stop_token stop)
    : issuer(endpoints->community + "/api/native"), client(std::move(endpoints)), stop(std::move(stop)) {}

Result<TokenAnswer> TokenService::exchange_code(const std::string& code, const BrowserSignIn& sign_in) {
    const Fields fields{{"grant_type", "authorization_code"},
                        {"code", code},
                        {"code_verifier", sign_in.verifier},
                        {"redirect_uri", sign_in.back.address()}};
    return check_token_answer(TRY(send_account_request("token", fields)), sign_in.remember);
}

Result<TokenAnswer> TokenService::refresh(const Remembered& account) {
    const Fields fields{{"grant_type", "refresh_token"},
                        {"authorization_id", account.authorization_id},
                        {"refresh_token", account.refresh_token}};
    // A refresh is for a remembered account, so an answer without a refresh token is turned down.
    return check_token_answer(TRY(send_account_request("token", fields)), true);
}

void TokenService::revoke_authorization(std::string authorization_id, std::string token) {
    // The job uses `client`, `issuer` and `stop` through `this`. `revocations` is declared last
    // and so destroyed first, while these still exist.
    revocations.run([this, fields = Fields{{"authorization_id", std::move(authorization_id)},
                                           {"token", std::move(token)}}] {
        (void)send_account_request("revoke", fields);
    });
}

// A slow service is there, too: only a connection has to come soon.
Result<> TokenService::ensure_reached() {
    const net::Profile profile{.connect = net::Seconds(5), .whole = net::Seconds(20)};
    if (client.open(profile, {.method = "HEAD", .address = issuer, .stop = stop})) return {};
    return fail(not_reached, unreachable);
}

Result<std::string> TokenService::send_account_request(std::string_view action, Fields fields) {
    fields["client_id"] = client_id;
    const auto answer = client.send(account_profile, {
        .method = "POST",
        .address = issuer + "/" + std::string(action),
        .headers = {{"Content-Type", "application/json"}},
        .body = json::compact(fields),
        .stop = stop});
    if (!answer) {
        if (answer.error() == net::Failure::interrupted) return fail("The account response was interrupted.");
        if (answer.error() == net::Failure::too_large) return fail("The account response was too large.");
        return fail(not_reached);
    }
    // Also what a hotel's network or a firewall says in place of the service. Only the service ends a sign-in.
    if (!json::read<json::Value>(answer->body)) return fail("The account response was not valid.");
    // Comes after the JSON test, so a 403 with a web page fails above and does not count as
    // `refused`, while a 403 with a JSON body does.
    if (!answer->good()) return std::unexpected(refusal(answer->status));
    return answer->body;
}

Result<TokenAnswer> TokenService::check_token_answer(std::string_view text, bool remembered) {
    const auto answer = json::read<Answer>(text);
    if (!answer) return fail("The account response was not valid.");
    // Worked out before the other tests, because a grant that fails them can be ended only with a
    // well-formed token and id.
    const bool can_be_revoked = is_token(answer->access_token) && Uuid::parse_any(answer->authorization_id);
    // A missing lifetime becomes 0, which the range below turns down; the longest accepted, 28,800
    // seconds, is eight hours.
    const auto seconds = answer->expires_in.whole().value_or(0);
    // Null when the member is absent or no text. Its presence must agree with `remembered`, so an
    // unasked refresh token fails the match as a missing one does.
    auto* refresh_token = std::get_if<std::string>(&answer->refresh_token);
    const bool matches = can_be_revoked && is_account_key(answer->account_key) &&
                         answer->token_type == json::Value("Bearer") && answer->issuer == json::Value(issuer) &&
                         answer->scope == json::Value(std::string(sign_in_scope)) &&
                         seconds >= 1 && seconds <= 28'800 && text_within(answer->display_name, 1, 80) &&
                         (refresh_token != nullptr) == remembered && (!refresh_token || is_token(*refresh_token));
    if (!matches) {
        // The service has granted the session by now, so dropping it here alone would leave it
        // valid there.
        if (can_be_revoked) revoke_authorization(answer->authorization_id, answer->access_token);
        return fail("The account response did not match this desktop sign-in.");
    }
    TokenAnswer granted;
    granted.token = answer->access_token;
    granted.until = SleeplessClock::now() + std::chrono::seconds(seconds);
    granted.authorization_id = answer->authorization_id;
    granted.account_key = answer->account_key;
    granted.display_name = answer->display_name;
    if (refresh_token) granted.refresh_token = *refresh_token;
    // Without a whole number in the answer this falls together with the end of the session: 3,600
    // seconds become 3,600,000 milliseconds from now.
    granted.offline_until = answer->offline_until.whole().value_or(now_unix_ms() + seconds * 1000);
    return granted;
}

}
