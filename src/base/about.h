#pragma once
#include "base/result.h"
#include <string_view>

// Many a refusal means one file or folder among thousands. Pages tell it behind the sentence:
//
//   return about(folder, fail("The game backup contains conflicting folder names."));
//   TRY(about(name, check(name)));                           unless the refusal has a code already
inline constexpr const char* file_code = "file";

template <class T> Result<T> about(std::string_view file, Result<T> result) {
    if (result || !result.error().code.empty() || file.empty()) return result;
    result.error().code = file_code;
    result.error().about = file;
    return result;
}

inline std::unexpected<Error> about(std::string_view file, std::unexpected<Error> refusal) {
    return std::unexpected(std::move(about(file, Result<>(std::move(refusal))).error()));
}
