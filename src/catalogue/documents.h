#pragma once
#include <string_view>

// The reference data that travels inside the program: the files of data/.
namespace catalogue {

// The text of "catalogue.json" and its like. Ends the process when there is no such document.
std::string_view document(std::string_view name);

}
