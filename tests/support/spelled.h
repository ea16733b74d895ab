#pragma once
#include "json/read.h"

// The value of an enumeration, as a page names it.
template <class E> E spelled(std::string_view text) {
    return json::read<E>(json::compact(std::string(text))).value();
}
