#pragma once

namespace store {

inline constexpr const char* not_written = "not_written";     // the code of a refusal: the disk may be full

}
