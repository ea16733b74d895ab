#pragma once
#include "base/result.h"
#include <map>
#include <string>
#include <string_view>
#include <vector>

// Which of the shell's own operations ("plugin:window|close") a page may call. The program's commands have their own
// gate. Only the program's pages reach the shell at all, so a caller is known by its window.
namespace shell {

using Names = std::vector<std::string_view>;

struct Permission { Names allows, denies; Names addresses; };             // operations; patterns of links
struct Catalogue {                                                         // of one module: "core:window", "opener"
    std::vector<std::string> default_set;                                  // permissions, or whole sets of other modules
    std::map<std::string, Permission, std::less<>> permissions;            // "allow-close", "deny-close"
};
const std::map<std::string, Catalogue, std::less<>>& catalogues();

struct Grant { std::string_view window; unsigned scope = 0; };            // 0: not limited by a scope
const std::map<std::string, std::vector<Grant>, std::less<>>& granted_operations();
Names scope_addresses(unsigned scope);

Result<> admit_operation(std::string_view operation, std::string_view window);
Result<> admit_link(std::string_view address, std::string_view window);    // for the opener

}
