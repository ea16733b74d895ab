#pragma once
#include "account/areas.h"

namespace service {

// A question has no body: those fields of its data that may leave this computer go into its address.
Result<> append_allowed_query(std::string& address, const account::Area& area, std::string_view action, const json::Value& data);

}
