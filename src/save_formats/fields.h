/*
 * Fetches a whole number from a JSON tree and fails, with the pointer in the message, unless it is
 * there and within the bounds, both of which are allowed values.
 */
#pragma once
#include "json/read.h"
#include <fmt/format.h>

namespace save_formats {

// The number at `pointer`. The tree is a `json::Value` or a `json::View`.
template <class Tree>
Result<std::uint64_t> require_unsigned_field(const Tree& tree, std::string_view pointer, std::uint64_t least,
                                             std::uint64_t most) {
    const auto field = tree.at(pointer);
    // A missing field and one that is no whole number both end up empty here and share one
    // failure.
    const auto number = field ? field->whole() : std::nullopt;
    if (!number) return fail(fmt::format("Save field {} is missing or invalid.", pointer));
    if (*number < least || *number > most)
        return fail(fmt::format("Save field {} is outside the supported range.", pointer));
    return *number;
}

}
