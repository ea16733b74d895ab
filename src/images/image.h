#pragma once
#include "files/files.h"
#include <vector>

// Pictures that the player or other programs made: PNG, JPEG and WebP are read, PNG and JPEG are written.
namespace images {

enum class Format : std::uint8_t { png, jpeg, webp };

struct Size { std::uint32_t width = 0, height = 0; bool operator==(const Size&) const = default; };

struct Image {
    Size size;
    std::vector<std::uint8_t> pixels;                         // red, green, blue and opacity of each, row by row
};

struct Header {
    Size size;
    std::uint64_t decoded_bytes = 0;                          // in the picture's own colours
};

// What the player picked: the file's content, or "Image unavailable." or the sentence for one that is too large.
Result<std::string> read_file(const files::Path& path, std::uint64_t most, const char* too_large);

std::optional<Format> recognise(std::string_view content);    // by its first bytes
std::optional<Header> read_header(std::string_view content);

struct Limits { std::uint32_t longest_side; std::uint64_t decoded_bytes; };
std::optional<Image> decode(std::string_view content, const Limits& limits);
std::optional<std::string> encode_png(const Image& image);
std::optional<std::string> encode_jpeg(const Image& image, int quality);        // of 100; without the opacity

// As large as it fits into the box with its proportions kept.
Size fitted(const Size& size, const Size& box);
Image scaled(const Image& image, const Size& size);

}
