#pragma once
#include "base/address.h"

// Which web addresses lead out into the public web.

// Whether the host, as an address writes it, names this machine, a private network or an inner domain.
bool is_blocked_host(std::string_view host);
// HTTPS at its own port, without a user.
bool is_plain_https(const Address& address);
// HTTPS to a domain that is not blocked, without a user.
bool is_public_https_address(const Address& address);
// The link under a medium: HTTPS to a domain, with neither user, port nor fragment. Exactly this text may be opened.
bool is_media_source_url(std::string_view text);
