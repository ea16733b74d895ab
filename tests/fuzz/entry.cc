/*
 * Passes each input from libFuzzer to the target that the build sets as FUZZ_TARGET.
 */
#include "fuzz/targets.h"
#include <cstddef>
#include <cstdint>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* bytes, std::size_t size) {
    FUZZ_TARGET({reinterpret_cast<const char*>(bytes), size});
    return 0;
}
