/*
 * Keeps one record of the connected account, and of overlapping attempts lets only the newest
 * settle it. An attempt stores its ticket as pending, and finishing it replaces the identity only
 * while that same ticket is still there. A verified collection account is settled under both
 * locks, the library's first.
 */
#include "account/connection.h"
#include "account/session.h"
#include "base/text.h"

namespace account {

// Holds nothing, because tickets are compared by address.
struct Attempt {};

Result<Connection::Ticket> Connection::begin_connection_attempt() {
    auto held = TRY(record.lock());
    return held->pending = std::make_shared<const Attempt>();
}

void Connection::end_connection_attempt(const Ticket& ticket) {
    // An attempt that ends late must not cancel a newer one, so only its own ticket is cleared.
    if (auto held = record.lock(); held && (*held)->pending == ticket) (*held)->pending.reset();
}

Result<> Connection::finish_connection_attempt(const Ticket& ticket, std::string_view token, std::string account_key,
                                               const std::function<Result<>()>& before) {
    auto held = TRY(record.lock());
    // Without the first test a null ticket would match a record with nothing pending.
    if (!held->pending || held->pending != ticket) return std::unexpected(account_changed_view_error());
    if (!is_account_key(account_key)) return fail("The connected account identity could not be verified.");
    if (before) TRY(before());
    *held = {{std::move(account_key), session_tag(token)}, nullptr};
    return {};
}

Result<> Connection::record_connected_identity(std::string_view token, std::string account_key) {
    auto held = TRY(record.lock());
    if (!is_account_key(account_key)) return fail("The connected account identity could not be verified.");
    // Assigns the Identity part alone, so an attempt under way keeps its ticket.
    static_cast<Identity&>(*held) = {std::move(account_key), session_tag(token)};
    return {};
}

void Connection::clear_connection() {
    if (auto held = record.lock()) **held = {};
}

Connection::Identity Connection::identity() {
    return record.read([](const Record& record) -> Identity { return record; }).value_or(Identity());
}

Result<> verify_collection_account(const json::Value& answer, Store& store, Connection& connection,
                                   const Connection::Ticket& ticket, const std::string& token) {
    auto* key = answer.find<std::string>("accountKey");
    if (!key) return fail("Could not verify that account. Your existing connection is unchanged. Try again shortly.");
    auto core = TRY(store.lock());
    // Must succeed before the session is stored, or a superseded attempt would replace the newer
    // one's session.
    TRY(connection.finish_connection_attempt(ticket, token, *key));
    core->sessions->collection = Session{token, SleeplessClock::now() + std::chrono::hours(8)};
    return {};
}
}
