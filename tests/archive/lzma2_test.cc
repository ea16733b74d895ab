/*
 * Unpacks an LZMA2 stream whose references reach further back than the memory, once with a folder
 * for the older data and once without.
 */
#include "archive/lzma2.h"
#include "support/folder.h"
#include "support/seven_zip.h"
#include <doctest/doctest.h>
#include <random>

using archive::Input;

namespace {

// The chunks of a text that is not packed.
std::string stored(std::string_view text) {
    std::string chunks;
    for (char control = 1; !text.empty(); control = 2) {
        const auto piece = text.substr(0, 65'536);
        // Control 1 also resets the dictionary, 2 does not. The size follows less one, high byte
        // first: 65,536 becomes FF FF.
        chunks += {control, char((piece.size() - 1) >> 8), char(piece.size() - 1)};
        chunks += piece;
        text.remove_prefix(piece.size());
    }
    return chunks;
}

}

TEST_CASE("what is older than the memory is found in a file") {
    std::string noise;
    for (std::mt19937 random; noise.size() < 9'000'000;) append_number<std::uint32_t>(noise, random());
    const std::string rest = noise.substr(0, 8'999'000) + "something else" + noise.substr(100, 4'000'000);
    const std::string packed = stored(noise) + lzma2(rest, false, noise);
    // The noise alone takes 9,000,414 bytes, so `rest` has to consist mostly of references,
    // 9,000,000 bytes back at first.
    CHECK(packed.size() < 9'100'000);
    TemporaryFolder folder;
    for (const files::Path& place : {folder.path, files::Path()}) {
        auto all = std::make_unique<archive::Stretch>(Input(packed), 0, packed.size());
        auto source = archive::undo_lzma2(std::move(all), lzma2_dictionary, place);
        CHECK((archive::read_rest(*source, 30'000'000) == noise + rest));
        // `source` is still open here, so its file may have no name in the folder.
        CHECK(std::filesystem::is_empty(folder.path));
    }
}
