#pragma once
#include "json/table.h"

namespace json {

// An argument that names a value of the enumeration, or none: the command refuses that in words of its own.
template <class E> struct Named : std::optional<E> {
    using std::optional<E>::optional;
};

namespace detail {

template <class E> bool read_named(std::string_view text, void* into) {
    E value{};
    const bool is_known = read_key(type<E>, &value, text);
    *static_cast<Named<E>*>(into) = is_known ? Named<E>(value) : Named<E>();
    return true;
}
template <class E> inline constexpr Wording named_text = {"a string", read_named<E>, nullptr};

}

// Who describes the argument finds the enumeration inside.
template <class E> inline constexpr Type type<Named<E>> = {
    .kind = Kind::worded, .size = sizeof(Named<E>), .inner = &type<E>, .detail = &detail::named_text<E>};

}
