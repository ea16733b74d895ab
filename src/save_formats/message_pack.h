#pragma once
#include "base/result.h"
#include "json/value.h"

namespace save_formats {

// Reads a text of one MessagePack value. Binary data and extensions are refused.
Result<json::Value> read_msgpack_save(std::string_view save);

}
