#pragma once
#include "community/requests.h"

// What pages ask of the community service by a command for each area, with an action's name and its data.
namespace community {

// Speaks for the account that was signed in when the page called.
struct PageCall {
    net::Client& client;
    Store& store;
    Token session;
    Result<json::Value> ask(const Area& area, std::string action, json::Value data) const;
};

template <const Area& area> Result<json::Value> request(const PageCall& call, std::string action, json::Value data) {
    return call.ask(area, std::move(action), std::move(data));
}
// Those that know more of some actions than how to pass them on.
Result<json::Value> friend_request(const PageCall& call, std::string action, json::Value data);
Result<json::Value> hub_request(const PageCall& call, std::string action, json::Value data);
Result<json::Value> message_request(const PageCall& call, std::string action, json::Value data);
Result<json::Value> project_media_request(const PageCall& call, std::string action, json::Value data);
Result<json::Value> support_request(const PageCall& call, std::string action, json::Value data);

}

template <> struct commands::Supply<const community::PageCall&> {
    net::Client* client = nullptr;
    Store* store = nullptr;
    std::optional<community::PageCall> call;
    bool find(Invocation& invocation) {
        client = invocation.states.find<net::Client>();
        return client && (store = invocation.states.find<Store>());
    }
    Result<> hold() {
        call.emplace(*client, *store, TRY(community::community_session(*store)));
        return {};
    }
    const community::PageCall& give() { return *call; }
};
