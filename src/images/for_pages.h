#pragma once
#include <string_view>

namespace images {

// Whether pages may draw what came from outside. A picture of a few bytes can be so large that it fills the memory.
bool is_for_pages(std::string_view content);

}
