/*
 * Writes pictures to a file and reads them back through read_creator_image, which gives a data
 * address or an error text. The limits are tried at their edge and one step beyond.
 */
#include "community/creator_images.h"
#include "support/folder.h"
#include "support/pictures.h"
#include <doctest/doctest.h>

TEST_CASE("a picture for the player's pages is checked in its size, kind and measures") {
    TemporaryFolder folder;
    const auto read = [&](const std::string& content) {
        write_text(folder / "picked.png", content);
        auto image = community::read_creator_image(folder / "picked.png");
        return image ? image->substr(0, image->find(',')) : image.error().text;
    };
    // Meets both limits exactly: 4000 by 4000 is 16,000,000 pixels, and padding brings the file to
    // 1,048,576 bytes.
    std::string largest = png_without_pixels(4000, 4000);
    largest.resize(1'048'576);
    CHECK(read(largest) == "data:image/png;base64");
    CHECK(read(largest + "!") == "Choose an image up to 1 MB.");
    CHECK(read("") == "Choose an image up to 1 MB.");
    CHECK(read(webp(plain_picture(4, 4))) == "data:image/webp;base64");
    CHECK(read(png_without_pixels(4001, 4000)) == "Choose an image up to 16 megapixels.");
    CHECK(read("BM, which is another kind") == "Choose a static PNG, JPEG or WebP image.");
    // Twelve bytes keep the PNG signature, so the kind is recognised and decoding fails.
    CHECK(read(png(4, 4).substr(0, 12)) == "This image could not be decoded.");
    CHECK(community::read_creator_image(folder.path).error().text == "Image unavailable.");
}
