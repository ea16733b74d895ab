#pragma once
#include <string>
#include <string_view>

// The pages of the local service's website.
namespace support {

std::string escape_html(std::string_view text);
std::string html_page(std::string_view title, std::string_view content);

}
