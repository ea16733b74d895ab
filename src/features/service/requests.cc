/*
 * Sends requests to the community service and turns its answers into JSON, a picture's data URL or
 * a ZIP archive. An ordinary call finds the action's route, writes the request by the route's
 * rules, opens a stream, and looks at the head before it reads the content. Refusals by the
 * service become errors in the area's own wording. The archive download goes its own way, with a
 * fixed address and a check of whose saves came back.
 */
#include "service/requests.h"
#include "base/base64.h"
#include "images/for_pages.h"
#include "json/read.h"
#include "net/endpoints.h"
#include "service/query.h"

namespace service {

using account::Area, account::Route, account::Special;

namespace {

// Whether the answer is the same for all, so that nobody's session goes out.
bool is_for_everybody(const Special& special, std::string_view method, const json::Value& data) {
    // The data's `view` opens this way for GET only; the same view sent with another method keeps
    // its session.
    auto* view = data.find<std::string>("view");
    return special.for_everybody ||
           (special.public_view && method == "GET" && view && *view == special.public_view);
}

std::string address_of(const net::Client& client, const Area& area, std::string_view path) {
    return client.endpoints().community + "/api/" + area.name + "/" + std::string(path);
}

Result<net::Request> write_request(const net::Client& client, const Area& area, const Route& route,
                                   const Request& asked) {
    // Everything after this relies on an object: the field lookups, and the strict check of a
    // query, which would throw on another form.
    if (!std::holds_alternative<json::Object>(asked.data)) return fail(area.wording.invalid_request);
    std::string body = json::compact(asked.data);
    // The limit holds for a GET too, although its data goes into the address and this text is then
    // dropped.
    if (body.size() > route.largest_request) return fail(area.wording.too_large_request, "refused");

    const Special& special = route.special;
    net::Request request{.method = route.method_for(asked.data),
                         .address = address_of(client, area, special.path ? special.path : asked.action),
                         .stop = asked.stop};
    // This comes after the address is complete, for the query is appended to its end.
    if (request.method == "GET") {
        TRY(append_allowed_query(request.address, area, asked.action, asked.data));
    } else {
        request.headers.emplace_back("Content-Type", "application/json");
        request.body = std::move(body);
    }
    // The session is withheld even if the caller gave one, when the answer is the same for
    // everybody.
    const bool has_session = asked.session && !is_for_everybody(special, request.method, asked.data);
    if (has_session) request.headers.emplace_back("X-Quellspire-Session", *asked.session);
    auto& header = special.header;
    // A header that needs a session goes out only beside one; another goes with every request of
    // the route.
    if (header.name && (has_session || !header.needs_session)) request.headers.emplace_back(header.name, header.value);
    return request;
}

// The rest of the answer, or why it cannot be had.
Result<std::string> read_content(net::Stream& stream, const char* too_large, const char* unreadable) {
    // The head has arrived by now, but the content can still break off or outgrow the profile's
    // limit. Only the second has a sentence of its own.
    auto content = stream.rest();
    if (!content) return fail(content.error() == net::Failure::too_large ? too_large : unreadable);
    return std::move(*content);
}

}

// Blocks until the whole answer is read. Errors come from three places: before sending, from the
// connection, or from the service's own answer.
Result<json::Value> send_community_request(net::Client& client, const Area& area, const Request& asked) {
    const Route* route = area.route(asked.action);
    if (!route) return fail(area.unknown_action);
    auto request = TRY(write_request(client, area, *route, asked));

    const Special& special = route->special;
    // A picture's route may also take other methods, such as one that uploads; those answer in
    // JSON.
    const bool asks_picture = special.is_picture && request.method == "GET";
    // Only the GET of a picture gets the route's size limit for pictures. Another method on that
    // route falls back to the default limit of a plain `Special`.
    const net::Profile profile{
        .connect = {}, .head = {}, .read = {}, .whole = asked.patience.value_or(net::Seconds(special.seconds)),
        .largest_answer = special.is_picture && !asks_picture ? Special().largest_answer : special.largest_answer};
    auto stream = client.open(profile, std::move(request));
    if (!stream && stream.error() == net::Failure::unsendable) return fail(area.wording.unopened);
    if (!stream) return fail(special.unconfirmed ? special.unconfirmed : area.wording.unconfirmed);
    const net::Head& head = stream->head();
    // A refused picture request is no picture: its content goes on to be read as JSON, so that the
    // service's reason reaches the player.
    const bool is_picture = asks_picture && head.good();
    const auto no_picture = fail("The community service returned an unexpected image.");
    // The type is checked before the content is read, and the content itself once more afterwards,
    // since a header alone proves nothing about the bytes.
    if (is_picture && head.header("content-type") != "image/webp") return no_picture;
    const auto content = TRY(read_content(*stream, area.wording.too_large, area.wording.unreadable));
    if (is_picture && !images::is_for_pages(content)) return no_picture;
    if (is_picture) return json::Object{{"dataUrl", "data:image/webp;base64," + base64(content)}};

    // Parsing comes before the status is looked at, because an error is built from the answer's
    // JSON. A status of 502 with an HTML page therefore gives the `unexpected` wording.
    auto answer = json::read<json::Value>(content);
    if (!answer) return fail(area.wording.unexpected);
    if (!head.good()) return std::unexpected(account::community_error_from_answer(area, head.status, *answer));
    return answer;
}

Result<json::Value> call_community_area(net::Client& client, Store& store, const Area& area, account::Caller& caller,
                                        std::string action, json::Value data) {
    return account::for_same_caller(store, caller, area.account_changed, [&] {
        // Action and data are copied, not moved, and the token is read at the moment of sending.
        // So a repeated run would ask the same again with whatever token `caller` has then.
        return send_community_request(client, area, {action, data, caller.token});
    });
}

// The archive comes back whole in memory, so `largest` also bounds what this takes.
Result<std::string> download_cloud_save_archive(net::Client& client, const std::string& game,
                                                const std::string& account_key, const std::string& session,
                                                std::uint64_t largest) {
    constexpr const char* unexpected = "The cloud save service returned an unexpected response.";
    // A refusal has a small limit of its own, so that an error's text cannot grow to the size of
    // an archive.
    const net::Profile profile{.connect = {}, .head = {}, .read = {}, .whole = net::Seconds(30),
                               .largest_answer = largest, .largest_refusal = 8'192};
    auto stream = client.open(profile, {
        .method = "POST",
        .address = address_of(client, account::cloud_saves, "export-all"),
        .headers = {{"Content-Type", "application/json"}, {"X-Quellspire-Session", session}},
        .body = json::compact(json::Value(json::Object{{"accountKey", account_key}, {"gameId", game}}))});
    if (!stream) return fail("Could not download the cloud save archive. Try again.");

    const net::Head& head = stream->head();
    if (head.status >= 400) {
        const auto content = TRY(read_content(*stream, unexpected, "Could not read the cloud save response."));
        const auto answer = json::read<json::Value>(content);
        if (!answer) return fail(unexpected);
        return std::unexpected(account::community_error_from_answer(account::cloud_saves, head.status, *answer));
    }
    // What is neither an error nor a plain 200 ends here too, for instance a 204 without content.
    if (head.status != 200 || head.header("content-type") != "application/zip") return fail(unexpected);
    // The account is compared before the content is read, so saves of another account are never
    // handed on.
    if (head.header("x-tolvu-account-key") != account_key) return std::unexpected(account::account_changed_view_error());
    return read_content(*stream, "The cloud save archive is too large.", "Could not read the cloud save archive.");
}

}
