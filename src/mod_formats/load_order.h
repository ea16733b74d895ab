#pragma once
#include "base/result.h"
#include <map>
#include <set>
#include <string_view>
#include <vector>

namespace mod_formats {

using ContentFiles = std::map<std::string, std::vector<std::string>>;           // each with its masters

// The order in which an engine loads content files: as they are added, but each after its masters.
class LoadOrder {
public:
    explicit LoadOrder(const ContentFiles& files);            // which outlive this
    // In any case, with its masters. A refusal has the file that asks for a missing one as its code; then add no more.
    Result<> add(std::string_view name, std::string_view asked_by = {});
    const std::vector<std::string>& names() const { return order; }             // as the files are spelled

private:
    std::map<std::string, const ContentFiles::value_type*, std::less<>> by_name;          // in lower case
    std::set<std::string_view> placing, placed;
    std::vector<std::string> order;
};

}
