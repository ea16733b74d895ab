#pragma once
#include "community/requests.h"

// What pages ask of the community service by a command for each area, with an action's name and its data.
namespace community {

// Speaks for the account that was signed in when the page called. After an answer, `caller` has the token of then.
struct PageCall {
    net::Client& client;
    Store& store;
    Caller caller;
    Result<json::Value> ask(const Area& area, std::string action, json::Value data);
};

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

template <> struct commands::Supply<community::PageCall&> {
    net::Client* client = nullptr;
    Store* store = nullptr;
    std::optional<community::PageCall> call;
    bool find(Invocation& invocation) {
        client = invocation.states.find<net::Client>();
        return client && (store = invocation.states.find<Store>());
    }
    Result<> hold() {
        call.emplace(*client, *store, TRY(community::community_caller(*store)));
        return {};
    }
    community::PageCall& give() { return *call; }
};
