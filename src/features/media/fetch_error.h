#pragma once
#include "base/result.h"
#include <cstdint>

namespace media {

// Why a file or a page did not come. Its text is the player's; its kind tells whether a saved copy may stand in.
struct FetchError : Error {
    enum class Kind : std::uint8_t { transient, gone, rejected, unreadable } kind;
};

template <class T = void> using Fetched = std::expected<T, FetchError>;

inline std::unexpected<FetchError> transient(std::string text) {
    return std::unexpected(FetchError{std::move(text), FetchError::Kind::transient});
}
inline std::unexpected<FetchError> rejected(std::string text) {
    return std::unexpected(FetchError{std::move(text), FetchError::Kind::rejected});
}
inline std::unexpected<FetchError> unreadable(std::string text) {              // something came, but no gallery
    return std::unexpected(FetchError{std::move(text), FetchError::Kind::unreadable});
}
inline std::unexpected<FetchError> gone() {                   // the service has it no more
    return std::unexpected(FetchError{{"This public media is no longer available. Refresh the project gallery."},
                                      FetchError::Kind::gone});
}

}
