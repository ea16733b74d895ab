#pragma once
#include "json/value.h"
#include "net/client.h"
#include "uploads/chosen_file.h"

// How the bytes of files leave this computer. Nothing is repeated here: what a storage has confirmed stays there, and
// whoever sends goes on behind it.
namespace uploads {

// For whom requests are made, what may end them, and who hears how much of a body has gone out.
struct Sending {
    net::Client& client;
    Check may_go_on;
    std::function<void(std::uint64_t sent)> progress = [](std::uint64_t) {};
    std::stop_token stop = {};                                // ends a request at any moment
};

// What is sent of a file.
struct Slice {
    const files::File& file;
    std::uint64_t offset, size;
};
std::optional<Slice> part_of(const files::File& file, std::uint64_t size, std::uint64_t number);  // from 1 on

// Sends the request, with the slice as its body if there is one, and answers the storage's JSON.
Result<json::Value> send_upload_request(const Sending& sending, net::Request request, net::Seconds patience,
                                        const std::optional<Slice>& body = {});

inline constexpr const char* raw_storage = "vps-v1";          // marks what lies in the service's own storage

// The service's own storage, which takes files part by part and counts them.
struct RawStorage {
    const Sending& sending;
    std::string account_key, session;

    Result<json::Value> request_parts(const std::string& asset_id) const;
    Result<json::Value> send_part(const std::string& asset_id, std::uint64_t number, const files::File& file,
                                  std::uint64_t size) const;
    Result<> send_profile_video(const std::string& id, const files::File& file, std::uint64_t size) const;
};
// How many parts the storage has, by its answer.
Result<std::uint64_t> confirmed_parts(const json::Value& answer, std::uint64_t lowest, std::uint64_t highest);

}
