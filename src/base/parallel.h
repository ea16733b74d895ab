#pragma once
#include "base/result.h"
#include <cstddef>
#include <functional>

// Does job(0) to job(count - 1) on as many threads as there are cores, or `most`, and begins them in this order; the
// caller's thread is one of them. After a failure none is begun any more. The answer is the failure of the lowest
// number, the same that doing them one after another would have met first.
Result<> in_parallel(std::size_t count, const std::function<Result<>(std::size_t)>& job, std::size_t most = 64);
