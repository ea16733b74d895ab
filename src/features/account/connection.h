#pragma once
#include "base/guarded.h"
#include "core/core.h"
#include "json/value.h"
#include <functional>
#include <memory>

namespace account {

// The account that the community windows speak for. Connecting one takes a while, so each attempt gets a ticket: a
// newer attempt makes the older tickets worthless.
class Connection {
public:
    using Ticket = std::shared_ptr<const struct Attempt>;

    Result<Ticket> begin_connection_attempt();
    void end_connection_attempt(const Ticket& ticket);
    // The account counts as connected once `before` has succeeded too; it runs under the lock.
    Result<> finish_connection_attempt(const Ticket& ticket, std::string_view token, std::string account_key,
                                       const std::function<Result<>()>& before = nullptr);
    // The service just said whose session this is.
    Result<> record_connected_identity(std::string_view token, std::string account_key);
    void clear_connection();

    struct Identity { std::optional<std::string> account_key, connection_tag; };
    Identity identity();                                      // empty when it cannot be told

private:
    struct Record : Identity { Ticket pending; };
    Guarded<Record> record{Rank::window, "Chat window busy."};
};

// Accepts the account that the collection service named in its answer, for eight hours.
Result<> verify_collection_account(const json::Value& answer, Store& store, Connection& connection,
                                   const Connection::Ticket& ticket, const std::string& token);
}
