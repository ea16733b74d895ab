/*
 * Judges web addresses by their scheme, their parts and the form of their host, without asking the
 * name service. is_blocked_host knows the inner names and number ranges, is_public_host adds the
 * need for a dot, and is_public_https_address builds on that. is_media_source_url starts from the
 * raw text, because that text itself is what gets opened.
 */
#include "base/public_address.h"
#include "base/text.h"
#include <arpa/inet.h>

bool is_blocked_host(std::string_view given) {
    while (given.ends_with('.')) given.remove_suffix(1);
    if (given.empty()) return true;
    // The names below are compared exactly, so "LocalHost." has to lose its final dot and its
    // capitals first.
    std::string host = ascii_lower(given);
    if (host == "localhost" || host.ends_with(".localhost") || host.ends_with(".local") || host.ends_with(".internal"))
        return true;
    // Addresses write IPv6 hosts in brackets, which inet_pton does not take.
    if (host.size() > 1 && host.front() == '[' && host.back() == ']') host = host.substr(1, host.size() - 2);

    if (in_addr v4; ::inet_pton(AF_INET, host.c_str(), &v4) == 1) {
        const std::uint32_t address = ntohl(v4.s_addr), a = address >> 24, b = address >> 16 & 255;
        return a == 10 || a == 127 || (a == 172 && b >= 16 && b < 32) || (a == 192 && b == 168) ||
               (a == 169 && b == 254) || address == 0 || address == 0xffffffff;
    }
    // The last test ignores the lowest bit of the first byte, so it matches both fc and fd, the
    // unique local addresses.
    if (in6_addr v6; ::inet_pton(AF_INET6, host.c_str(), &v6) == 1)
        return IN6_IS_ADDR_UNSPECIFIED(&v6) || IN6_IS_ADDR_LOOPBACK(&v6) || IN6_IS_ADDR_LINKLOCAL(&v6) ||
               (v6.s6_addr[0] & 0xfe) == 0xfc;
    return false;
}

bool is_plain_https(const Address& address) {
    return address.scheme == "https" && !address.port && address.user.empty() && address.password.empty();
}

bool is_public_host(std::string_view host) {
    while (host.ends_with('.')) host.remove_suffix(1);        // "router." is a single word
    return !is_blocked_host(host) && host.contains('.');
}

bool is_public_https_address(const Address& address) {
    // The port is left open here, unlike in is_plain_https.
    return address.scheme == "https" && address.user.empty() && address.password.empty() &&
           address.host_kind == Address::Host::domain && is_public_host(address.host);
}

bool is_media_source_url(std::string_view text) {
    // Blanks and line breaks are dropped or encoded while reading: something else would be opened than was checked.
    if (text.size() > 1500 || !text_within(text, 1, 1500) || has_white_space(text)) return false;
    auto address = Address::parse(text);
    return address && is_plain_https(*address) && !address->fragment && address->host_kind == Address::Host::domain &&
           address->host.contains('.');
}
