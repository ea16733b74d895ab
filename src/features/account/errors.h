#pragma once
#include "base/result.h"

namespace json { struct Value; }

// What pages are told when a community request fails: a sentence, or a JSON object in a text that they can act on.
namespace account {

struct Area;

inline constexpr const char* session_expired = "session_expired";             // the service no longer knows the session

Error structured_error(std::string code, std::string message, std::uint16_t status);
Error community_error_from_answer(const Area& area, int status, const json::Value& answer);

// The account changed while a request for the former one was under way, so its answer is dropped.
Error account_changed_view_error();
Error account_changed_listing_error();
Error account_changed_creator_error();
Error account_changed_media_error();

}
