#include "archive/lzma2.h"
#include "support/folder.h"
#include "support/seven_zip.h"
#include <doctest/doctest.h>
#include <random>

using archive::Input;

TEST_CASE("what is older than the memory is found in a file") {
    std::string text;
    for (std::mt19937 random; text.size() < 5'000'000;) append_number<std::uint32_t>(text, random());
    text += text.substr(0, 4'999'000) + "something else" + text.substr(100, 4'000'000);
    const std::string packed = lzma2(text);
    CHECK(packed.size() < 6'000'000);
    TemporaryFolder folder;
    for (const files::Path& place : {folder.path, files::Path()}) {
        auto all = std::make_unique<archive::Stretch>(Input(packed), 0, packed.size());
        auto source = archive::undo_lzma2(std::move(all), lzma2_dictionary, place);
        CHECK((archive::read_rest(*source, text.size()) == text));
        CHECK(std::filesystem::is_empty(folder.path));
    }
}
