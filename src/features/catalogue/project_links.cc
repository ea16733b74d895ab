/*
 * Decides which web addresses may be opened and which repository a game's releases come from.
 * Addresses are parsed first and then judged by their parts, so the rules do not depend on how a
 * text is spelled. Pages of documentation may lie on any public domain, while links of charts are
 * held to a short list of hosts. The lookups by game id pass on the catalogue's own errors.
 */
#include "catalogue/project_links.h"
#include "base/public_address.h"
#include "base/text.h"
#include "catalogue/games.h"
#include "net/endpoints.h"
#include <algorithm>

namespace catalogue {
namespace {

bool is_repository_name(std::string_view text) {
    // "." and ".." consist of allowed characters but would be steps in a path, not names. The
    // parameter is an unsigned char because std::isalnum is undefined for negative values.
    return !text.empty() && text != "." && text != ".." && std::ranges::all_of(text, [](unsigned char c) {
        return std::isalnum(c) || c == '-' || c == '.' || c == '_';
    });
}

}

Result<std::string> public_documentation_url(std::string_view text) {
    // The length is tested first, so a text of more than 2048 bytes is refused without being
    // parsed.
    auto address = text.size() > 2048 ? std::nullopt : Address::parse(text);
    if (!address) return fail("Invalid bundled project URL.");
    if (address->host.empty()) return fail("Project documentation needs a public HTTPS host.");
    if (!is_plain_https(*address) || address->host_kind != Address::Host::domain || is_blocked_host(address->host))
        return fail("Project documentation must use a public HTTPS URL without credentials.");
    return address->text();
}

bool is_allowed_public_link(std::string_view link, bool allow_root_relative, const net::Endpoints& endpoints) {
    // "//host/x" would lead to another host although it starts with a slash. Browsers read a
    // backslash as a slash, so "/\host" would do the same.
    if (allow_root_relative && link.starts_with('/') && !link.starts_with("//") && link.find('\\') == link.npos)
        return true;
    auto address = Address::parse(link);
    if (!address || !is_plain_https(*address)) return false;
    // Only whole hosts are compared, not paths: a link to any page of a known host passes, one to
    // a subdomain of it does not.
    return std::ranges::any_of(std::initializer_list<std::string_view>{endpoints.site, endpoints.community, github},
                               [&](std::string_view allowed) {
        auto known = Address::parse(allowed);
        return known && known->host == address->host;
    });
}

Result<std::string> github_repository(std::string_view id) {
    const Game* game = TRY(catalogue_game(id));
    std::string_view repository = game->source;
    if (!repository.starts_with(github)) return fail("This project does not have a supported GitHub repository.");
    repository.remove_prefix(github.size());
    while (repository.ends_with('/')) repository.remove_suffix(1);
    auto parts = split(repository, '/');
    if (parts.size() != 2 || !std::ranges::all_of(parts, is_repository_name))
        return fail("Invalid bundled repository.");
    // Its builds lie apart from its code.
    if (id == "rpcs3" && repository == "RPCS3/rpcs3") return "RPCS3/rpcs3-binaries-win";
    return std::string(repository);
}

Result<std::string> developer_setup_guide(std::string_view id) {
    const Game* game = TRY(catalogue_game(id));
    if (!game->setup_guide) return fail("No developer setup guide for this edition.");
    return public_documentation_url(*game->setup_guide);
}

}
