#pragma once
#include "files/files.h"

namespace account {

// What a browser must bring back from the sign-in page.
struct ExpectedReturn {
    std::uint16_t port = 0;
    std::string state;                                        // of this sign-in, known to nobody else
    std::string issuer;
};

// The authorization code, when `request` is exactly the return that is expected.
std::optional<std::string> returned_code(std::string_view request, const ExpectedReturn& expected);

// The address on this computer to which the browser comes back.
class BrowserReturn {
public:
    static Result<BrowserReturn> open();
    std::uint16_t port() const { return own_port; }
    std::string address() const;
    // Waits up to five minutes; answers every other visitor with a refusal. Then it is closed, so that nobody who comes
    // late waits for an answer.
    Result<std::string> wait_for_browser_return(const ExpectedReturn& expected, std::stop_token cancelled);

private:
    explicit BrowserReturn(files::File listener) : listener(std::move(listener)) {}
    files::File listener;
    std::uint16_t own_port = 0;
};

// What is kept of a sign-in while the browser is away with `link`.
struct BrowserSignIn {
    BrowserReturn back;
    ExpectedReturn expected;
    std::string verifier;                                     // shows the service that both halves are ours
    std::string link;
    bool remember;
};
Result<BrowserSignIn> prepare_browser_sign_in(const std::string& site, const std::string& issuer, bool remember);

}
