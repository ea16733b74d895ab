/*
 * Checks that pictures are recognised, decoded, limited, fitted and scaled as expected. Test
 * pictures are encoded in memory, read back through decode under one small set of limits, and
 * judged by single pixels. Pictures that went through an encoder get a small tolerance, while
 * sizes and the handmade PNG must match exactly.
 */
#include "images/image.h"
#include "support/pictures.h"
#include <doctest/doctest.h>

using namespace images;

namespace {

constexpr Limits limits{.longest_side = 100, .decoded_bytes = 10'000};

using Pixel = std::array<int, 4>;
// Pixels lie row by row, four bytes each: (20, 20) in a picture 40 wide starts at byte 4 * (20 *
// 40 + 20) = 3280. The caller keeps x and y within the picture.
Pixel pixel(const Image& image, std::uint32_t x, std::uint32_t y) {
    auto* at = &image.pixels[4 * (std::size_t(y) * image.size.width + x)];
    return {at[0], at[1], at[2], at[3]};
}
bool near(const Pixel& a, const Pixel& b, int most = 2) {
    for (int i = 0; i < 4; ++i) if (std::abs(a[i] - b[i]) > most) return false;
    return true;
}

}

TEST_CASE("each kind of picture is known by its content and read") {
    const Image image = plain_picture(40, 30);
    for (auto& [format, content] :
         {std::pair(Format::png, *encode_png(image)), {Format::jpeg, jpeg(image)}, {Format::webp, webp(image)},
          {Format::webp, animated_webp(image)}}) {
        CHECK(recognise(content) == format);
        CHECK(read_header(content)->size == Size{40, 30});
        const auto read = decode(content, limits);
        REQUIRE(read);
        CHECK(read->size == Size{40, 30});
        CHECK(near(pixel(*read, 20, 20), {200, 100, 50, 255}));
        for (std::size_t size : {std::size_t(0), std::size_t(11), content.size() / 4}) {
            const auto cut = content.substr(0, size);
            CHECK((format == Format::jpeg || !decode(cut, limits)));       // what there is of a JPEG may be shown
        }
    }
    CHECK_FALSE(recognise("GIF89a and more"));
    CHECK_FALSE(decode("GIF89a and more", limits));

    const auto print = jpeg(plain_picture(8, 8, {255, 128, 0, 128}), TJPF_CMYK); // as programs for print write them
    // Each colour byte comes back multiplied by the fourth: 128 * 128 / 255 is 64 for green, and
    // 255 becomes 128 for red.
    CHECK(near(pixel(*decode(print, limits), 4, 4), {128, 64, 0, 255}));
}

TEST_CASE("an interlaced PNG with 16 bits a channel keeps its colours") {
    // The later pieces are given with their lengths, because a literal taken without one would end
    // at its first zero byte.
    const std::string content = std::string("\x89PNG\r\n\x1a\n") +
        std::string("\0\0\0\x0dIHDR\0\0\0\x01\0\0\0\x03\x10\0\0\0\x01\x50\x21\xd6\x8b", 25) +
        std::string("\0\0\0\x0dIDAT\x78\xda\x63\x60\0\x83\xff\xff\x01\x03\x06\x01\xff\xb8\x5d\x8f\x32", 25) +
        std::string("\0\0\0\0IEND\xae\x42\x60\x82", 12);
    const auto image = decode(content, limits);
    REQUIRE(image);
    const Pixel black{0, 0, 0, 255}, white{255, 255, 255, 255};
    CHECK(pixel(*image, 0, 0) == black);
    CHECK(pixel(*image, 0, 1) == white);
    CHECK(pixel(*image, 0, 2) == black);
}

TEST_CASE("a picture's header is held against the limits before anything is decoded") {
    // At four bytes a pixel, 100 by 25 is exactly the 10,000 allowed and 100 by 26 is 400 over;
    // 101 by 1 fails by its side alone.
    CHECK(decode(png(100, 25), limits));
    CHECK_FALSE(decode(png(101, 1), limits));
    CHECK_FALSE(decode(png(100, 26), limits));
    CHECK(decode(jpeg(plain_picture(100, 33)), limits));      // three bytes a pixel
    CHECK_FALSE(decode(jpeg(plain_picture(100, 34)), limits));
}

TEST_CASE("pictures are fitted into a box with their proportions kept") {
    CHECK(fitted({100, 50}, {1024, 512}) == Size{1024, 512});
    // 1000 * 1280 / 3000 is 426.7 and rounds to 427. In the next case the width would come to 0.09
    // and is held at 1.
    CHECK(fitted({3000, 1000}, {1280, 720}) == Size{1280, 427});
    CHECK(fitted({1, 8000}, {1280, 720}) == Size{1, 720});

    Image halves = plain_picture(64, 64, {255, 255, 255, 255}); // white above, and below nothing but a trace of black
    // This clears opacity along with colour, so black that is mixed in without regard to opacity
    // would show as red below 255.
    for (std::size_t i = halves.pixels.size() / 2; i < halves.pixels.size(); ++i) halves.pixels[i] = 0;
    for (const Size size : {Size{8, 8}, Size{200, 100}}) {
        const Image changed = scaled(halves, size);
        CHECK(changed.size == size);
        CHECK(pixel(changed, 0, 0) == Pixel{255, 255, 255, 255});
        CHECK(pixel(changed, size.width - 1, size.height - 1)[3] == 0);
        for (std::uint32_t y = 0; y < size.height; ++y) {
            const Pixel shown = pixel(changed, size.width / 2, y);
            CHECK((shown[3] == 0 || shown[0] == 255));        // no dark edge
        }
    }
}
