#pragma once
#include <string>
#include <string_view>

namespace images {

// Whether pages may draw what came from outside. A picture of a few bytes can be so large that it fills the memory.
bool is_for_pages(std::string_view content);

// The picture itself as an address, which pages draw without asking anybody. It must be one that `recognise` knows.
std::string data_address(std::string_view content);

}
