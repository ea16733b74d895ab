/*
 * Fetches pages of the community's mod catalogue and takes an author's address out of them.
 * fetch_catalogue_page checks the query, builds the address, bounds the time and size of the
 * answer, and passes the JSON on only when the expected fields are there. resolve_author_page
 * makes no request: it looks for the mod in a page it is given and lets the address out only if it
 * leads to one of the author hosts.
 */
#include "mods/community_catalogue.h"
#include "base/text.h"
#include "json/read.h"
#include "net/endpoints.h"
#include <algorithm>
#include <charconv>

namespace mods {

constinit const json::Record Query::table = {"Query", json::strict, {
    json::defaulted("q", &Query::q),
    json::defaulted("game", &Query::game),
    json::defaulted("source", &Query::source),
    json::defaulted("page", &Query::page),
    json::defaulted("id", &Query::id)}};

namespace {

// In bytes, which is 512 KiB. It is applied to the announced length and, through the profile, to
// what really arrives, since the header may be absent or wrong.
constexpr std::uint64_t largest_answer = 524'288;

bool is_valid(const Query& query) {
    return text_within(query.q, 0, 80) && is_name(query.game, 0, 100) && is_name(query.source, 0, 100) &&
           query.page <= 10'000 && (!query.id || is_catalogue_id(*query.id));
}

std::string address_of(const net::Client& client, const Query& query) {
    std::vector<std::pair<std::string, std::string>> fields = {
        {"kind", "mod"}, {"q", query.q}, {"game", query.game}, {"source", query.source},
        {"page", std::to_string(std::max(query.page, 1u))}};
    if (query.id) fields.emplace_back("id", *query.id);
    return client.endpoints().community + "/api/content-sources?" + encode_form(fields);
}

bool announces_too_much(const net::Head& head) {
    const std::string_view told = head.header("content-length").value_or("");
    std::uint64_t length = 0;
    // A header that is missing or does not start with a number leaves the length at 0, so it
    // passes here and the limit acts while the answer is read. A length of 524288 passes, 524289
    // does not.
    std::from_chars(told.begin(), told.end(), length);
    return length > largest_answer;
}

bool is_complete(const json::Value& page) {
    const auto* items = page.find<json::Array>("items");
    // Only the outer shape is checked. What an item holds is for its user to check, as
    // resolve_author_page does with id, kind and url.
    return items && items->size() <= 24 && page.find<json::Array>("games") && page.find<json::Array>("sources") &&
           page.whole("total") && page.whole("pages");
}

}

// The prefix is tested first, which also ensures the three characters that substr(3) skips; on a
// shorter text it would throw.
bool is_catalogue_id(std::string_view text) { return text.starts_with("ce-") && is_account_key(text.substr(3)); }

Result<json::Value> fetch_catalogue_page(net::Client& client, const Query& query, std::stop_token stop) {
    if (!is_valid(query)) return fail("Choose valid catalogue filters.");
    const net::Profile profile{.connect = net::Seconds(10), .head = {}, .read = {}, .whole = net::Seconds(20),
                               .largest_answer = largest_answer, .agent = {}};
    auto stream = client.open(profile, {.address = address_of(client, query), .stop = std::move(stop)});
    if (!stream) return fail("The mod catalogue is unavailable. Try again shortly.");
    const net::Head& head = stream->head();
    if (!head.good() || announces_too_much(head)) return fail("The mod catalogue could not be loaded.");
    const auto content = stream->rest();
    if (!content && content.error() == net::Failure::too_large)
        return fail("The mod catalogue exceeds its response budget.");
    if (!content) return fail("The mod catalogue was interrupted.");
    auto page = json::read<json::Value>(*content);
    if (!page) return fail("Invalid mod catalogue response.");
    if (!is_complete(*page)) return fail("Incomplete mod catalogue response.");
    return page;
}

Result<std::string> resolve_author_page(const json::Value& page, std::string_view id, const Hosts& hosts) {
    const auto* items = page.find<json::Array>("items");
    const auto is_wanted = [&](const json::Value& item) {
        return item.has("id", std::string(id)) && item.has("kind", "mod");
    };
    // Without items this iterator belongs to no array and must not be compared, so the next
    // condition tests items first.
    const auto mod = items ? std::ranges::find_if(*items, is_wanted) : json::Array::const_iterator();
    if (!items || mod == items->end()) return fail("This mod is no longer available in the catalogue.");
    const auto* url = mod->find<std::string>("url");
    if (!url) return fail("The author’s page is unavailable.");
    const auto address = Address::parse(*url);
    if (!address) return fail("Invalid author page.");
    if (!leads_to(*address, hosts.authors)) return fail("This source needs review before it can open from Tolvu.");
    // Gives back the parsed address and not the raw text, so what was checked against the hosts is
    // what gets opened.
    return address->text();
}

}
