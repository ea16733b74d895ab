#pragma once
#include "base/version.h"
#include "base/address.h"
#include <chrono>
#include <cstddef>
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// HTTPS requests. Nothing is encoded, decoded, repeated or redirected behind the caller's back.
//
//     auto answer = client.send(profile, {.address = "https://…"});            // the whole answer in memory
//
//     auto stream = client.open(profile, {.address = "https://…"});            // its head; the body is still to come
//     if (stream->head().status == 200) while (*(count = stream->read(buffer)) > 0) …
namespace net {

struct Endpoints;

using Seconds = std::chrono::duration<double>;
using Headers = std::vector<std::pair<std::string, std::string>>;

inline constexpr std::uint64_t no_limit = ~std::uint64_t{0};

// How patient a kind of request is, and what it accepts. No time at all means no limit.
struct Profile {
    Seconds connect{15};
    Seconds head{30};                                         // until the answer's head is there, redirects included
    Seconds read{30};                                         // for each wait for more of the body
    Seconds whole{0};                                         // from the start to the last byte
    std::uint64_t largest_answer = 524'288;                   // bytes of the body
    std::uint64_t largest_refusal = 524'288;                  // the same for answers other than 200 to 299
    std::string agent = ::agent();
    // Redirects are answers like any other, unless there is a rule: then each next address must pass it.
    int most_redirects = 0;
    std::function<bool(const Address& next)> follows = nullptr;
};

// A body that is read while it is sent.
struct Upload {
    std::uint64_t size = 0;
    // Fills the front of the space and answers how much. 0 before the end gives the request up.
    std::function<std::size_t(std::span<std::byte>)> read = nullptr;
};

struct Request {
    std::string method = "GET";
    std::string address;
    Headers headers = {};
    std::string body = {};
    std::optional<Upload> upload = {};                        // in place of `body`
    std::stop_token stop = {};                                // ends the request at any moment
};

struct Head {
    int status = 0;
    Headers headers = {};
    std::string address = {};                                 // that answered, after redirects
    std::optional<std::string_view> header(std::string_view name) const;      // the first of that name, in any case
    bool good() const { return status >= 200 && status <= 299; }
    bool may_have(std::uint64_t bytes) const;                 // false when another length is announced
    Seconds retry_after() const;                              // that the server asks for, in seconds or until a date; or none
};

struct Answer : Head { std::string body; };

enum class Failure : std::uint8_t {
    unsendable,                                               // no https address, or a line break in a header
    no_answer,                                                // none came, in time or at all
    redirect,                                                 // to an address that the profile does not follow
    interrupted,                                              // the body broke off or took too long
    too_large,
    stopped,
};

// An answer whose body is still on its way. Letting go of it ends the request.
class Stream {
public:
    Stream(Stream&&) noexcept;
    Stream& operator=(Stream&&) noexcept;
    ~Stream();
    const Head& head() const;
    // Waits for the next bytes of the body; 0 is its end.
    std::expected<std::size_t, Failure> read(std::span<std::byte> into);
    std::expected<std::string, Failure> rest();               // all that is still to come

private:
    friend class Client;
    struct Transfer;
    explicit Stream(std::unique_ptr<Transfer> transfer);
    std::unique_ptr<Transfer> transfer;
};

// Its requests block, and may be made from any thread, by many at once. The program must ignore SIGPIPE.
class Client {
public:
    explicit Client(std::shared_ptr<const Endpoints> endpoints);
    ~Client();
    const Endpoints& endpoints() const;
    std::expected<Answer, Failure> send(const Profile& profile, Request request);
    std::expected<Stream, Failure> open(const Profile& profile, Request request);
    void end();                                               // breaks off all requests, and those that come later
    bool has_ended() const;

private:
    friend class Stream;
    struct Lines;
    std::shared_ptr<Lines> lines;
};

}
