#pragma once
#include "base/result.h"
#include "json/value.h"

namespace save_formats {

// Reads the part of BSON that saves are made of: numbers, texts, booleans, nulls, lists and documents.
Result<json::Value> read_bson_save(std::string_view save);

}
