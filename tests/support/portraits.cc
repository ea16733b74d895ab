/*
 * Keeps one WebP file for each owner and kind: keep decodes a data address, scales the picture for
 * the box of its kind, lays it on a dark ground and writes it over the one before. content and
 * remove find the same file by the name that file_of makes.
 */
#include "support/portraits.h"
#include "base/base64.h"
#include "images/image.h"
#include "support/folder.h"
#include "support/project_media.h"
#include <fmt/format.h>

namespace support {
namespace {

// What shows through would make the file larger than the launcher takes.
void make_opaque(images::Image& image) {
    // Each colour is mixed with this grey by its old opacity: 200 at opacity 128 becomes (200 *
    // 128 + 24 * 127) / 255 = 112.
    constexpr unsigned behind = 0x18;
    for (std::size_t i = 0; i < image.pixels.size(); i += 4) {
        const unsigned opacity = std::exchange(image.pixels[i + 3], 0xff);
        for (std::size_t colour = i; colour < i + 3; ++colour)
            image.pixels[colour] = std::uint8_t((image.pixels[colour] * opacity + behind * (255 - opacity)) / 255);
    }
}

}

std::filesystem::path Portraits::file_of(std::string_view owner, std::string_view kind) const {
    return folder / fmt::format("{}-{}.webp", owner, kind);
}

std::string Portraits::content(std::string_view owner, std::string_view kind) const {
    return text_in(file_of(owner, kind));
}

void Portraits::remove(std::string_view owner, std::string_view kind) {
    std::filesystem::remove(file_of(owner, kind));
}

Result<> Portraits::keep(std::string_view owner, std::string_view kind, std::string_view data_address) {
    // Without a comma find gives npos, and npos + 1 is 0, so the whole text is read as base64.
    const auto picture = from_base64(data_address.substr(data_address.find(',') + 1));
    const images::Limits limits{.longest_side = 16'384, .decoded_bytes = 268'435'456};
    const auto image = picture ? images::decode(*picture, limits) : std::nullopt;
    // Returns before anything is written, so a refused picture leaves the earlier one in place.
    if (!image) return fail("This is no picture.", "image_invalid");
    const images::Size box = kind == "banner" ? images::Size{1'024, 320} : images::Size{256, 256};
    images::Image small = images::scaled(*image, images::fitted(image->size, box));
    make_opaque(small);
    std::filesystem::create_directories(folder);
    write_text(file_of(owner, kind), as_webp(small));
    return {};
}

}
