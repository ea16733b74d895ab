#pragma once
#include "base/result.h"
#include "json/value.h"
#include "support/web_server.h"
#include <algorithm>

// How all parts of the local service read what they are asked, look it up and answer.
namespace support {

// What was sent under this name; empty where that is no text.
std::string given(const json::Value& data, std::string_view name);
// The one that has this, or nothing.
auto* find(auto& all, auto member, std::string_view wanted) {
    const auto found = std::ranges::find(all, wanted, member);
    return found == all.end() ? nullptr : &*found;
}
// Whether it holds what `q` looks for.
bool mentions(std::string_view text, const json::Value& data);
std::unexpected<Error> missing();                             // what may have been there once
std::unexpected<Error> unknown_request();
json::Value named(std::string name, json::Value value);       // as the only member of an answer

Reply json_reply(const json::Value& answer, int status = 200);
Reply refusal(int status, std::string code, std::string error);
// The answer, or the refusal with its code.
Reply reply_to(const Result<json::Value>& answer);
// The whole file or the part that is asked for, with its digest for the launcher to check.
Reply private_reply(const Asked& asked, std::string content, std::string type);

}
