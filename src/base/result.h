#pragma once
#include <expected>
#include <string>
#include <type_traits>
#include <utility>

// A failure, worded for the player. Some carry a code that pages act on.
struct Error {
    std::string text;
    std::string code;

    Error(std::string text, std::string code = {}) : text(std::move(text)), code(std::move(code)) {}
    Error(const char* text) : text(text) {}
    bool operator==(const Error&) const = default;
};

// What every operation that can fail answers. Exceptions are for broken invariants only.
template <class T = void> using Result = std::expected<T, Error>;

inline std::unexpected<Error> fail(std::string text, std::string code = {}) {
    return std::unexpected(Error(std::move(text), std::move(code)));
}

namespace detail {
template <class R> decltype(auto) unwrap(R&& result) {
    using Value = typename std::remove_cvref_t<R>::value_type;
    if constexpr (!std::is_void_v<Value>) return Value(*std::forward<R>(result));
}
}

// The value of a result, or an early return with its error:  auto text = TRY(read(path));
//
// Never in braces behind a member that owns something: g++ forgets to destroy that member at the early return, so that
// memory leaks and locks stay taken. TRY first, into a variable. Arguments in parentheses are safe.
#define TRY(...)                                                                                                       \
    __extension__({                                                                                                    \
        auto&& tried_ = (__VA_ARGS__);                                                                                 \
        if (!tried_) return std::unexpected(std::move(tried_.error()));                                                \
        ::detail::unwrap(std::move(tried_));                                                                           \
    })
