#pragma once
#include "base/address.h"
#include <chrono>
#include <cstddef>
#include <expected>
#include <functional>
#include <memory>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

struct Endpoints;

// HTTPS requests. Nothing is encoded, decoded or redirected behind the caller's back.
namespace net {

using Seconds = std::chrono::duration<double>;
using Headers = std::vector<std::pair<std::string, std::string>>;      // names as sent; compared without case

// How patient a kind of request is, and what it accepts. Zero: no limit.
struct Profile {
    Seconds connect{15};
    Seconds head{30};                                         // until the answer's head is complete
    Seconds read{30};                                         // for each read of the body
    Seconds whole{0};                                         // for everything together
    std::uint64_t largest_answer = 524'288;                   // bytes of the body
    std::string_view agent = "tolvu/0.36.223";
    int most_redirects = 0;
    // Asked for every hop, with the address that the answer names. None: redirects end the request as an answer.
    bool (*follows)(const Address& from, const Address& to) = nullptr;
};

struct Request {
    std::string method = "GET";
    std::string address;
    Headers headers = {};
    std::string body = {};
    std::stop_token stop = {};
    // Called with the answer's head before its body. False ends the request as `refused`.
    std::function<bool(const struct Answer& head)> on_head = {};
    // Takes the body piece by piece in place of `Answer::body`. False ends the request as `refused`.
    std::function<bool(std::span<const std::byte>)> on_body = {};
    // Sends a body of `upload_size` bytes, asked for piece by piece, in place of `body`. 0 ends it.
    std::function<std::size_t(std::span<std::byte>)> upload = {};
    std::uint64_t upload_size = 0;
};

struct Answer {
    int status = 0;
    Headers headers;
    std::string body;
    std::string address;                                      // of the last hop
    std::string_view header(std::string_view name) const;     // the first of that name; empty when missing
};

enum class Failure : std::uint8_t { bad_address, unreachable, timed_out, cut_off, too_large, redirect, refused, stopped };

class Client {
public:
    explicit Client(std::shared_ptr<const Endpoints> endpoints);
    ~Client();
    // Blocks. May be called from any thread, by many at once.
    std::expected<Answer, Failure> send(const Profile& profile, const Request& request);

private:
    struct Pool;
    std::unique_ptr<Pool> pool;
};

}
