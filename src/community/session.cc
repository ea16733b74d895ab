/*
 * Hands out the community token under the library lock, refusing while offline mode is on and
 * clearing a session whose time is up.
 */
#include "community/session.h"
#include "base/clock.h"
#include "base/digest.h"
#include "preferences/document.h"

namespace community {

bool Session::is_live() const { return steady_now() < until; }

Result<Token> community_session(Store& store) {
    auto core = TRY(store.lock());
    if (core->preferences->document().settings.offline)
        return fail("Turn off offline mode in Settings to use community features.");
    auto& session = core->sessions->service;
    if (session && !session->is_live()) session.reset();
    return session ? Token(session->token) : std::nullopt;
}

// 32 hex digits are the first 128 of the digest's 256 bits.
std::string session_tag(std::string_view token) { return sha256_hex(token).substr(0, 32); }

}
