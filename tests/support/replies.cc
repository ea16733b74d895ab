#include "support/replies.h"
#include "base/digest.h"
#include "base/text.h"
#include "json/read.h"

namespace support {

std::string given(const json::Value& data, std::string_view name) {
    const auto* found = data.find<std::string>(name);
    return found ? *found : "";
}

std::unexpected<Error> missing() { return fail("This is not there any more.", "not_found"); }

Reply json_reply(const json::Value& answer, int status) {
    return {status, json::compact(answer), {{"Content-Type", "application/json"}}};
}

Reply refusal(int status, std::string code, std::string error) {
    return json_reply(json::Object{{"code", std::move(code)}, {"error", std::move(error)}}, status);
}

Reply reply_to(const Result<json::Value>& answer) {
    if (answer) return json_reply(*answer);
    const auto& [text, code] = answer.error();
    return refusal(is_one_of(code, {"not_found", "request_unknown"}) ? 404 : 409, code, text);
}

Reply private_reply(const Asked& asked, std::string content, std::string type) {
    const std::string digest = sha256_hex(content);
    Reply reply = file_reply(asked, std::move(content), std::move(type));
    reply.headers.emplace_back("ETag", '"' + digest + '"');
    return reply;
}

}
