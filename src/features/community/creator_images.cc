/*
 * Turns an image file into a data address, after refusing empty or oversized files, unsuitable
 * formats, unreadable headers and too many pixels.
 */
#include "community/creator_images.h"
#include "images/for_pages.h"
#include "images/image.h"

namespace community {

Result<std::string> read_creator_image(const files::Path& path) {
    constexpr const char* wrong_size = "Choose an image up to 1 MB.";
    const std::string content = TRY(images::read_file(path, 1'048'576, wrong_size));
    if (content.empty()) return fail(wrong_size);
    if (!images::recognise(content)) return fail("Choose a static PNG, JPEG or WebP image.");
    const auto header = images::read_header(content);
    if (!header) return fail("This image could not be decoded.");
    // Widened to 64 bits so that the product cannot wrap: 5000 by 4000 gives 20'000'000 and is
    // refused.
    if (std::uint64_t(header->size.width) * header->size.height > 16'000'000)
        return fail("Choose an image up to 16 megapixels.");
    return images::data_address(content);
}

}
