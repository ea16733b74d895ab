#include "fuzz/targets.h"
#include "save_formats/adapters.h"

// The first byte picks the reader: an "a" the first one of them.
void fuzz_saves(std::string_view input) {
    const auto adapters = save_formats::adapters();
    if (input.empty()) return;
    const auto& adapter = adapters[std::uint8_t(input[0] - 'a') % adapters.size()];
    const auto readings = adapter.read(input.substr(1));
    if (!readings) return must(!readings.error().text.empty());
    for (auto& reading : *readings) must(!reading.empty());
}
