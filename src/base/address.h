#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// A web address, read by the rules of browsers: blanks around it and line breaks inside are dropped, `\` is `/` in web
// schemes, hosts are lower-cased and written in ASCII, odd spellings of IPv4 addresses are recognised, dot segments
// (also as %2e) are resolved, and a scheme's own port is left out.
struct Address {
    enum class Host : std::uint8_t { none, domain, ipv4, ipv6, opaque };

    std::string scheme;                                       // without the colon
    std::string user, password;                               // percent-encoded
    Host host_kind = Host::none;
    std::string host;                                         // "example.org", "127.0.0.1", "[::1]"
    std::optional<std::uint16_t> port;                        // only when it is not the scheme's own
    std::string path;                                         // with its leading "/" in web schemes
    std::optional<std::string> query, fragment;               // without "?" and "#"

    static std::optional<Address> parse(std::string_view text, const Address* base = nullptr);
    std::string text() const;
    std::string origin() const;                               // "https://example.org"; "null" for other schemes
    bool operator==(const Address&) const = default;
};

std::string percent_decode(std::string_view text);
std::string encode_component(std::string_view text);          // as encodeURIComponent
// application/x-www-form-urlencoded
std::string encode_form(const std::vector<std::pair<std::string, std::string>>& fields);
std::vector<std::pair<std::string, std::string>> decode_form(std::string_view text);
