#pragma once
#include "files/files.h"
#include <vector>

// Windows libraries, as far as somebody must know them who puts others in their place.
namespace enhancer {

inline constexpr std::uint64_t largest_module = 100'663'296;

bool is_x64_module(const files::Path& file);
bool is_whole_x64_module(const files::Path& file);            // as far as its headers tell

// The names under which other programs find its functions, as far as it tells them.
std::vector<std::string> exported_names(std::string_view module);

struct Digest { std::string sha256; std::uint64_t bytes = 0; };
Result<Digest> hash_module(const files::Path& file, const files::GoOn& go_on = files::always);

}
