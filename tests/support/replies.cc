/*
 * Turns lookups and errors into the replies of the local service. Answers and refusals both go out
 * through json_reply, and an error's code decides the status.
 */
#include "support/replies.h"
#include "base/digest.h"
#include "base/text.h"
#include "json/read.h"

namespace support {

std::string given(const json::Value& data, std::string_view name) {
    const auto* found = data.find<std::string>(name);
    return found ? *found : "";
}

// Case does not matter, and blanks around q are dropped. An empty or missing q matches every text.
bool mentions(std::string_view text, const json::Value& data) {
    return lower_case(text).contains(lower_case(trim(given(data, "q"))));
}

std::unexpected<Error> missing() { return fail("This is not there any more.", "not_found"); }
std::unexpected<Error> unknown_request() { return fail("The local service does not know this.", "not_found"); }

json::Value named(std::string name, json::Value value) { return json::Object{{std::move(name), std::move(value)}}; }

Reply json_reply(const json::Value& answer, int status) {
    return {status, json::compact(answer), {{"Content-Type", "application/json"}}};
}

Reply refusal(int status, std::string code, std::string error) {
    return json_reply(json::Object{{"code", std::move(code)}, {"error", std::move(error)}}, status);
}

Reply reply_to(const Result<json::Value>& answer) {
    if (answer) return json_reply(*answer);
    const Error& error = answer.error();
    // A code for something that is not there gives 404, every other error 409.
    return refusal(is_one_of(error.code, {"not_found", "request_unknown"}) ? 404 : 409, error.code, error.text);
}

Reply private_reply(const Asked& asked, std::string content, std::string type) {
    // Taken before the content is moved on, and over the whole of it, even when only a part is
    // asked for.
    const std::string digest = sha256_hex(content);
    Reply reply = file_reply(asked, std::move(content), std::move(type));
    reply.headers.emplace_back("ETag", '"' + digest + '"');
    return reply;
}

}
