/*
 * Draws small grey pictures through redrawn with some settings of Look raised and compares single
 * pixels with expected values. A dot on plain ground shows sharpening and protection, an upright
 * edge shows resizing, and a dark plain picture shows grading. The last case sets the divided view
 * against the undivided one.
 */
#include "images/redraw.h"
#include "support/pictures.h"
#include <doctest/doctest.h>

using namespace images;

namespace {

// Enough for the grey pictures it is used on, where red, green and blue are equal.
int red(const Image& image, std::uint32_t x, std::uint32_t y) {
    return image.pixels[4 * (std::size_t(y) * image.size.width + x)];
}

Image grey(std::uint8_t value, std::uint32_t side = 9) { return plain_picture(side, side, {value, value, value, 255}); }

// One lighter pixel in the middle.
Image with_dot(std::uint8_t ground, std::uint8_t dot) {
    // The picture is 9 pixels wide, so its middle starts at byte 4 * (4 * 9 + 4) = 160. Three
    // bytes are filled and opacity stays as it was.
    Image image = grey(ground);
    std::fill_n(&image.pixels[4 * (4 * 9 + 4)], 3, dot);
    return image;
}

constexpr Look everything = {.sharpness = 1, .grading = 1, .local_tone = 1, .structure = 1, .protection = 0};

}

TEST_CASE("a picture is sharpened as far as white and black allow") {
    const Image dot = with_dot(102, 204);
    struct Case { float sharpness; int middle, beside; };
    // Middle and neighbours are driven apart: at 0.1 the middle gains 19 and the neighbours lose
    // 5, while at 1 the middle stops at 255.
    for (auto [sharpness, middle, beside] : {Case{0, 204, 102}, {0.1f, 223, 97}, {1, 255, 89}}) {
        CAPTURE(sharpness);
        const Image drawn = redrawn(dot, dot.size, {.sharpness = sharpness});
        CHECK(red(drawn, 4, 4) == middle);
        for (auto [x, y] : {std::pair(3, 4), {5, 4}, {4, 3}, {4, 5}}) CHECK(red(drawn, x, y) == beside);
        CHECK(red(drawn, 0, 0) == 102);
    }
    // White beside white leaves no room at all.
    for (const std::uint8_t plain : {0, 255})
        CHECK(redrawn(grey(plain), {9, 9}, everything).pixels == grey(plain).pixels);
}

TEST_CASE("a picture in another size keeps its colours and does not ring at edges") {
    Image edge = grey(40, 16);
    for (std::uint32_t i = 0; i < 256; ++i) if (i % 16 > 7) std::fill_n(&edge.pixels[4 * i], 3, 200);
    for (const Size size : {Size{41, 23}, {16, 16}, {7, 30}}) {
        const Image drawn = redrawn(edge, size, {});
        REQUIRE(drawn.size == size);
        for (std::uint32_t y = 0; y < size.height; ++y) {
            CHECK(red(drawn, 0, y) == 40);
            CHECK(red(drawn, size.width - 1, y) == 200);
            // Going from 40 to 200 without a step down rules out ringing, since a value beyond
            // either end would have to turn back.
            for (std::uint32_t x = 1; x < size.width; ++x) CHECK(red(drawn, x, y) >= red(drawn, x - 1, y));
        }
    }
}

TEST_CASE("grading lifts shadows and leaves skin and lettering alone as far as wanted") {
    const Image shadow = grey(51);
    CHECK(red(redrawn(shadow, shadow.size, {.grading = 1, .local_tone = 1}), 4, 4) == 69);
    // Half the grading gives half the lift: 51 rises by 9 instead of 18.
    CHECK(red(redrawn(shadow, shadow.size, {.grading = 0.5f, .local_tone = 1}), 4, 4) == 60);
    // With grading at 0, local tone and structure leave this picture as it was, even at their full
    // setting.
    CHECK(red(redrawn(shadow, shadow.size, {.grading = 0, .local_tone = 1, .structure = 1}), 4, 4) == 51);

    const Image letter = with_dot(26, 230);
    const auto beside = [&](float protection) {               // a letter's edge
        return red(redrawn(letter, letter.size, {.grading = 1, .structure = 0.2f, .protection = protection}), 3, 4);
    };
    CHECK(beside(0) < beside(1));
}

TEST_CASE("both halves can be compared") {
    const Image dots = with_dot(102, 204);
    const Image drawn = redrawn(dots, {18, 9}, {.sharpness = 1, .split = true});
    const Image wider = redrawn(dots, {18, 9}, {.sharpness = 1});
    const auto at = [](const Image& image, std::uint32_t x) {
        const auto* pixel = &image.pixels[4 * (4 * 18 + x)];
        return std::array<int, 3>{pixel[0], pixel[1], pixel[2]};
    };
    for (const std::uint32_t x : {8, 9}) CHECK(at(drawn, x) == std::array{0x21, 0xd2, 0xed});
    // The centre of column 7 lies at 7.5 / 2 = 3.75 in the source, a quarter of the way from 3.5
    // to 4.5, so it shows 102 + 102 / 4 = 127.5, rounded.
    CHECK(at(drawn, 7) == std::array{128, 128, 128});         // a quarter of the dot, as it was
    for (std::uint32_t x = 10; x < 18; ++x) CHECK(at(drawn, x) == at(wider, x));
}
