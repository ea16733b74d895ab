#pragma once
#include "base/result.h"
#include "json/value.h"
#include <string_view>

// Mods for the ports of N64 games: ZIP archives that say in "mod.json" what they are.
namespace mod_formats {

// Answers what "mod.json" says: any JSON value, for whoever reviews it.
Result<json::Value> validate_n64_mod_package(std::string_view package);

}
