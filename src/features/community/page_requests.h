#pragma once
#include "service/page_call.h"

// What pages ask of the community service by a command for each area.
namespace community {

using account::Area, service::PageCall;

template <const Area& area> Result<json::Value> request(PageCall& call, std::string action, json::Value data) {
    return call.ask(area, std::move(action), std::move(data));
}
// Those that know more of some actions than how to pass them on.
Result<json::Value> friend_request(PageCall& call, std::string action, json::Value data);
Result<json::Value> hub_request(PageCall& call, std::string action, json::Value data);
Result<json::Value> message_request(PageCall& call, std::string action, json::Value data);
Result<json::Value> project_media_request(PageCall& call, std::string action, json::Value data);
Result<json::Value> support_request(PageCall& call, std::string action, json::Value data);

}
