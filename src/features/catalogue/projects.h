#pragma once
#include <set>
#include <string>
#include <string_view>

// The index of projects: everything that may have galleries and other media, whether or not it can be installed.
namespace catalogue {

using ProjectIds = std::set<std::string, std::less<>>;

ProjectIds read_project_ids(std::string_view index);          // odd entries are passed over
const ProjectIds& project_index_ids();

}
