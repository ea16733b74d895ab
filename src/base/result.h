#pragma once
#include <expected>
#include <string>
#include <type_traits>
#include <utility>

// A failure, worded for the player. What callers and pages do about it, they decide by the rest, never by the words.
struct Error {
    std::string text;
    std::string code;                                         // which failure it is
    std::string about;                                        // the file, mod or library that it means
    std::string details;                                      // what else pages are told: a JSON object
    int status = 0;                                           // the service's, or as if the service had refused

    Error(std::string text, std::string code = {}, std::string about = {})
        : text(std::move(text)), code(std::move(code)), about(std::move(about)) {}
    Error(const char* text) : text(text) {}
    bool operator==(const Error&) const = default;
};

// What every operation that can fail answers. Exceptions are for broken invariants only.
template <class T = void> using Result = std::expected<T, Error>;

inline std::unexpected<Error> fail(std::string text, std::string code = {}, std::string about = {}) {
    return std::unexpected(Error(std::move(text), std::move(code), std::move(about)));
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
