#pragma once
#include "base/address.h"

// Which web addresses lead out into the public web.

// Whether the host, as an address writes it, names this machine, a private network or an inner domain.
bool is_blocked_host(std::string_view host);
// HTTPS at its own port, without a user.
bool is_plain_https(const Address& address);
// Whether it is none of these, and no single word, which names a machine of the inner network too.
bool is_public_host(std::string_view host);
// HTTPS to a domain that is public, without a user.
bool is_public_https_address(const Address& address);
// The link under a medium: HTTPS to a domain, with neither user, port nor fragment. Exactly this text may be opened.
bool is_media_source_url(std::string_view text);
