#pragma once
#include "community/session.h"
#include "json/value.h"
#include "net/client.h"

// Uploads belong to the session in which they were begun: with another one, or none, they stop.
namespace uploads {

Result<std::string> session_token(Store& store);
Result<> ensure_same_account(Store& store, const std::string& token);

// Asks the service for project media. The answer counts only while the session is still the same.
Result<json::Value> send_service_request(Store& store, net::Client& client, std::string action, json::Value data,
                                         const std::string& token);

}
