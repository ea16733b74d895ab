#pragma once
#include "account/areas.h"
#include "account/session.h"
#include "net/client.h"

// All that the launcher asks of the community service goes out here. A request blocks its own thread and nothing else.
namespace service {

struct Request {
    std::string action;
    json::Value data = json::Object();
    std::optional<std::string> session = {};                  // none: asked by nobody in particular
    std::optional<net::Seconds> patience = {};                // in place of the route's own
    std::stop_token stop = {};                                // ends the request at any moment
};

// The service's answer. A picture becomes {"dataUrl": …}.
Result<json::Value> send_community_request(net::Client& client, const account::Area& area, const Request& request);

// The same for a caller: the answer counts only while the account that asked is still signed in.
Result<json::Value> call_community_area(net::Client& client, Store& store, const account::Area& area,
                                        account::Caller& caller, std::string action, json::Value data);

// All saves of a game in one ZIP file. `largest` is the most bytes that it may have.
Result<std::string> download_cloud_save_archive(net::Client& client, const std::string& game,
                                                const std::string& account_key, const std::string& session,
                                                std::uint64_t largest);

}
