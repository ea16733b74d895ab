#pragma once
#include "base/result.h"
#include <map>
#include <string>
#include <string_view>
#include <vector>

// Which of the shell's own operations ("plugin:window|close") a page may call. The program's commands have their own
// gate. Only the program's pages reach the shell at all, so a caller is known by its window.
namespace shell {

using Grants = std::map<std::string, std::vector<std::string_view>, std::less<>>;       // by operation: the windows
const Grants& granted_operations();

Result<> admit_operation(std::string_view operation, std::string_view window);
Result<> admit_link(std::string_view address, std::string_view window);    // for the opener

}
