#pragma once
#include "json/value.h"
#include "mods/reviewed.h"
#include "net/client.h"

// What there is for all games, as the community's catalogue of other sites tells it.
namespace mods {

struct Query {
    std::string q, game, source;                              // words to look for, and filters
    std::uint32_t page = 0;                                   // from 1 on; 0 is the first too
    std::optional<std::string> id;                            // of a single mod
    static const json::Record table;
};

bool is_catalogue_id(std::string_view text);

// A page of at most 24 mods, as the service sent it.
Result<json::Value> fetch_catalogue_page(net::Client& client, const Query& query, std::stop_token stop);
// The page of its author to which a mod of the catalogue leads.
Result<std::string> resolve_author_page(const json::Value& page, std::string_view id, const Hosts& hosts);

}
