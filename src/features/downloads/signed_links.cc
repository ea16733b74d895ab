/*
 * Decides whether a link to the store of private packages may be used, and answers it parsed or
 * answers nothing. Uploads and downloads first pass the same checks of form and lifetime, each
 * with limits of its own. Then the host is compared, and the signed query must name the very file
 * that the caller expects. A download may instead lie with a storage host, whose query is not read
 * here beyond its length.
 */
#include "downloads/signed_links.h"
#include "base/clock.h"
#include "base/public_address.h"
#include "base/text.h"
#include <algorithm>
#include <map>

namespace downloads {
namespace {

constexpr std::size_t longest_url = 9000;

struct Limits { std::size_t query; std::uint64_t ms_ahead; };
// The times are milliseconds: an upload link may end at most 305 seconds from now, a download link
// at most 65.
constexpr Limits upload{300, 305'000}, download{8192, 65'000};

std::optional<SignedLink> approve_signed_url(std::string_view url, std::string_view expiry, const Limits& limits) {
    auto address = url.size() > longest_url ? std::nullopt : Address::parse(url);
    const auto expires_at = parse_date_time(expiry);
    const std::uint64_t now = now_unix_ms();
    // The times are unsigned, so the difference is taken only once the expiry is known to lie
    // ahead. With now at 1'000'000, a download link that ends at 1'065'000 passes and one that
    // ends at 1'065'001 does not.
    if (!address || !expires_at || !is_plain_https(*address) || address->fragment || !address->query ||
        address->query->empty() || address->query->size() > limits.query || *expires_at <= now ||
        *expires_at - now > limits.ms_ahead)
        return std::nullopt;
    return SignedLink{std::move(*address), *expires_at};
}

bool signed_query_matches(const SignedLink& link, const SignedFile& file) {
    const auto pairs = decode_form(*link.address.query);
    const std::map<std::string, std::string> fields(pairs.begin(), pairs.end());
    const auto is = [&](const char* name, std::string_view value) {
        auto found = fields.find(name);
        return found != fields.end() && found->second == value;
    };
    // Counting the pairs as well as the map catches a repeated name: `bytes` given twice among
    // four pairs leaves three fields. Only the form of the signature is checked here, not whether
    // it is genuine.
    return pairs.size() == 4 && fields.size() == 4 && fields.contains("signature") &&
           is_sha256_text(fields.at("signature")) && is_sha256_text(file.sha256) && is("sha256", file.sha256) &&
           is("expires", std::to_string(link.expires_at)) && is("bytes", std::to_string(file.bytes));
}

bool is_on_store(const net::Endpoints& endpoints, const SignedLink& link) {
    return Address::parse(endpoints.packages)->host == link.address.host;
}

}

std::optional<SignedLink> approve_upload_url(const net::Endpoints& endpoints, std::string_view url,
                                             std::string_view expiry, std::string_view path, const SignedFile& file) {
    auto link = approve_signed_url(url, expiry, upload);
    const bool is_expected = link && is_on_store(endpoints, *link) && link->address.path.substr(1) == path &&
                             signed_query_matches(*link, file);
    return is_expected ? link : std::nullopt;
}

std::optional<SignedLink> approve_private_download_url(const net::Endpoints& endpoints, std::string_view url,
                                                       std::string_view expiry, const SignedFile& file) {
    auto link = approve_signed_url(url, expiry, download);
    if (!link) return std::nullopt;
    if (is_on_store(endpoints, *link)) return signed_query_matches(*link, file) ? link : std::nullopt;
    // Large packages lie with a storage service, one host for each store. It checks its own signatures.
    std::string_view store = link->address.host;
    if (!store.ends_with(endpoints.package_stores)) return std::nullopt;
    store.remove_suffix(endpoints.package_stores.size());
    // A dot is not admitted, so `ab1` before the suffix passes, while `a.b` or the bare suffix
    // does not.
    const bool is_store =
        !store.empty() && std::ranges::all_of(store, [](char c) { return is_small_letter(c) || is_digit(c); });
    return is_store ? link : std::nullopt;
}

}
