#pragma once
#include "files/files.h"
#include <chrono>

namespace capture {

// How long a film of the recorder plays. Nothing when it does not tell, or is none.
std::optional<std::chrono::milliseconds> film_length(const files::File& film);

}
