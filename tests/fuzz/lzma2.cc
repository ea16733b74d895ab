/*
 * Decodes the same bytes with both decoders, under one dictionary size and one limit on the
 * output, and compares the results.
 */
#include "archive/lzma2.h"
#include "fuzz/targets.h"
#include <lzma.h>

// The input is packed data. What liblzma makes something of, our decoder makes the same of.
void fuzz_lzma2(std::string_view input) {
    constexpr std::uint64_t most = 1 << 18, dictionary = 1 << 16;
    auto packed = std::make_unique<archive::Stretch>(archive::Input(input), 0, input.size());
    auto source = archive::undo_lzma2(std::move(packed), dictionary);
    const auto ours = archive::read_rest(*source, most);

    lzma_options_lzma options{};
    options.dict_size = dictionary;
    // liblzma reads filters up to the entry with LZMA_VLI_UNKNOWN, so the list must end with it.
    const lzma_filter filters[] = {{LZMA_FILTER_LZMA2, &options}, {LZMA_VLI_UNKNOWN, nullptr}};
    std::string theirs(most, '\0');
    std::size_t read = 0, size = 0;
    const auto result =
        lzma_raw_buffer_decode(filters, nullptr, reinterpret_cast<const std::uint8_t*>(input.data()), &read,
                               input.size(), reinterpret_cast<std::uint8_t*>(theirs.data()), &size, theirs.size());
    // A failure of ours equals no text, so this also demands success wherever liblzma succeeds.
    // The next line demands the reverse.
    must(result != LZMA_OK || ours == theirs.substr(0, size));
    must(!ours || result == LZMA_OK);
}
