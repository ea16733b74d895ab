#pragma once
#include "service/requests.h"

namespace service {

// What a page asks of the community service, by an action's name and its data. It speaks for the account that was
// signed in when the page called. After an answer, `caller` has the token of then.
struct PageCall {
    net::Client& client;
    Store& store;
    account::Caller caller;
    Result<json::Value> ask(const account::Area& area, std::string action, json::Value data) {
        return call_community_area(client, store, area, caller, std::move(action), std::move(data));
    }
};

}

template <> struct commands::Supply<service::PageCall&> {
    net::Client* client = nullptr;
    Store* store = nullptr;
    std::optional<service::PageCall> call;
    bool find(Invocation& invocation) {
        client = invocation.states.find<net::Client>();
        return client && (store = invocation.states.find<Store>());
    }
    Result<> hold() {
        call.emplace(*client, *store, TRY(account::community_caller(*store)));
        return {};
    }
    service::PageCall& give() { return *call; }
};
