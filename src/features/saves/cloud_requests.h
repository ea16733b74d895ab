#pragma once
#include "saves/cloud_status.h"
#include "service/requests.h"

// What the cloud is asked of saves, always for one account.
namespace saves {

// Held, also across requests, by whoever changes slots on this computer or in the cloud, so that each change sees the
// one before it whole.
struct CloudSaves {};
using CloudSavesLock = Guarded<CloudSaves>;

struct CloudAccount {
    std::string key;
    account::Caller caller;
    bool operator==(const CloudAccount&) const = default;
};

// Whether that account is still signed in, and may ask.
Result<> check_cloud_account(const Core& core, const CloudAccount& account);

// Asks for Freedoom's saves. The answer counts only when it is for that account, and it is still signed in.
Result<json::Value> send_cloud_save_request(net::Client& client, Store& store, CloudAccount& account,
                                            std::string action, json::Object fields = {},
                                            std::optional<net::Seconds> patience = {});

// The slot's new save as the cloud has it, when the answer to its upload confirms just that save.
std::optional<Remote> uploaded_save(const json::Value& answer, Slot slot, std::string_view sha256);

// The save in the answer to a download, once it has proven to be the one that was asked for.
Result<std::string> verify_downloaded_save(const json::Value& answer, Slot slot, const json::Value& revision);

}
