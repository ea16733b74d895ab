#pragma once
#include "account/account_files.h"
#include "account/session.h"
#include "base/workers.h"
#include "net/client.h"
#include "net/endpoints.h"

namespace account {

struct BrowserSignIn;

inline constexpr std::string_view client_id = "tolvu-desktop";
inline constexpr std::string_view sign_in_scope =
    "collectibles profiles forums friends messages creators curators project-media marketplace support guides";

// What the service grants for a sign-in.
struct TokenAnswer : AccountSession {
    std::uint64_t offline_until = 0;                          // milliseconds since 1970, for a remembered account
};

// The part of the community service that turns codes and refresh tokens into sessions, and ends them.
class TokenService {
public:
    // `stop` breaks off whatever is being asked.
    TokenService(std::shared_ptr<const net::Endpoints> endpoints, std::stop_token stop);

    Result<TokenAnswer> exchange_code(const std::string& code, const BrowserSignIn& sign_in);
    // Only with the code `refused` is the remembered sign-in over.
    Result<TokenAnswer> refresh(const Remembered& account);
    // In the background, and as well as it can be done: nobody can help it when it fails.
    void revoke_authorization(std::string authorization_id, std::string token);

    Result<> ensure_reached();

    static constexpr const char *refused = "sign_in_refused", *too_many = "too_many_sign_ins",
                                *unreachable = "not_reached";
    const std::string issuer;                                 // as answers and browsers must name it

private:
    using Fields = std::map<std::string, std::string>;
    Result<std::string> send_account_request(std::string_view action, Fields fields);
    Result<TokenAnswer> check_token_answer(std::string_view text, bool remembered);

    net::Client client;                                       // of its own: it may finish what others must not
    const std::stop_token stop;
    Workers revocations{4};
};

bool is_token(std::string_view text);                         // 64 lower-case hexadecimal digits

}
