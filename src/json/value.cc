/*
 * Follows a JSON pointer down from a value, one token at a time, and hands back an address inside
 * the same tree, or null as soon as a step finds nothing.
 */
#include "json/value.h"
#include "base/text.h"
#include <charconv>

namespace json {
namespace {

// "~1" stands for a slash, "~0" for a tilde.
std::string unescaped(std::string_view token) {
    std::string key;
    for (std::size_t i = 0; i < token.size(); ++i) {
        const auto escape = token.substr(i, 2);
        const bool escaped = escape == "~0" || escape == "~1";
        // One pass handles both escapes, so "~01" becomes "~1" and not a slash.
        key += !escaped ? token[i] : escape == "~0" ? '~' : '/';
        i += escaped;
    }
    return key;
}

const Value* item(const Array& list, std::string_view index) {
    std::size_t place = list.size();
    std::from_chars(index.begin(), index.end(), place);
    // Writing the number out again refuses "01" and "1x", which from_chars would read as 1. Text
    // without a number leaves the place at the list's size, so it finds nothing.
    return place < list.size() && std::to_string(place) == index ? &list[place] : nullptr;
}

}

const Value* Value::at(std::string_view pointer) const {
    if (pointer.empty()) return this;
    if (pointer[0] != '/') return nullptr;
    const Value* value = this;
    for (auto token : split(pointer.substr(1), '/')) {
        const Array* list = std::get_if<Array>(value);
        value = list ? item(*list, token) : value->find(unescaped(token));
        if (!value) break;
    }
    return value;
}

}
