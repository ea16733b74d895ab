#pragma once
#include "base/address.h"
#include "files/files.h"
#include "json/table.h"
#include <map>
#include <memory>

namespace net {

// Every host that the launcher talks to. `endpoints.json` in the configuration folder can name others.
struct Endpoints {
    std::string community = "https://community.tolvu.example";        // the community web service
    std::string site = "https://www.tolvu.example";                   // pages that the browser opens
    std::string updates = "https://updates.tolvu.example";            // the launcher's own releases
    std::string packages = "https://packages.tolvu.example";          // private packages, by signed links
    std::string package_stores = ".packages.tolvu.example";           // what the hosts of large ones end with
    std::string blobs = "https://vercel.com";                         // what creators send, by tokens of the service
    std::string recorder = "https://files.tolvu.example";             // the program that films games
    std::string update_key;                                           // Base64 of a minisign public-key file
    // Requests for a host, or for the addresses that begin with a host and a path, can be sent to an ADDRESS:PORT
    // instead. On those connections one more authority is trusted.
    std::map<std::string, std::string> connect;
    std::string certificate_authority;
    static const json::Record table;

    // The defaults when the file does not exist.
    static Result<std::shared_ptr<const Endpoints>> load(const files::Path& configuration_folder);

    // Where a request for this address really goes: the entry of `connect` with the longest key that fits, if any.
    const std::string* detour(const Address& address) const;
};

}
