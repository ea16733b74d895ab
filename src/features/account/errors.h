#pragma once
#include "base/result.h"

namespace json { struct Value; }

// Why a community request fails.
namespace account {

struct Area;

inline constexpr const char* session_expired = "session_expired";             // the service no longer knows the session

// A refusal in the form of the service's own.
Error service_refusal(std::string code, std::string sentence, int status = 409);
Error community_error_from_answer(const Area& area, int status, const json::Value& answer);

// The account changed while a request for the former one was under way, so its answer is dropped.
Error account_changed_view_error();
Error account_changed_listing_error();
Error account_changed_creator_error();
Error account_changed_media_error();

}
