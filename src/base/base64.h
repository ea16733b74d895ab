#pragma once
#include <optional>
#include <string>
#include <string_view>

std::string base64(std::string_view bytes);                   // standard alphabet, padded
std::string base64_url(std::string_view bytes);               // URL alphabet, without padding
std::optional<std::string> from_base64(std::string_view text);       // strict: padded, no stray bits
