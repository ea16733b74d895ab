#pragma once
#include "base/address.h"
#include "net/endpoints.h"

// Short-lived links to the store of private packages, as the community service hands them out. Nothing is sent to an
// address or fetched from it before it passed here; why one did not is for the caller to word.
namespace downloads {

struct SignedLink {
    Address address;
    std::uint64_t expires_at = 0;                             // Unix ms
};

// The file that a link must be signed for.
struct SignedFile { std::uint64_t bytes; std::string_view sha256; };

// `expiry` is written like "2026-01-31T12:00:00Z", `path` without its leading "/".
std::optional<SignedLink> approve_upload_url(const net::Endpoints& endpoints, std::string_view url,
                                             std::string_view expiry, std::string_view path, const SignedFile& file);
std::optional<SignedLink> approve_private_download_url(const net::Endpoints& endpoints, std::string_view url,
                                                       std::string_view expiry, const SignedFile& file);

}
