/*
 * Judges by the header alone whether a picture is small enough for a page, and turns picture bytes
 * into a data address.
 */
#include "images/for_pages.h"
#include "base/base64.h"
#include "images/image.h"

namespace images {

bool is_for_pages(std::string_view content) {
    const auto header = read_header(content);
    // The area counts, not the sides: 8,192 x 2,048 is just allowed.
    return header && std::uint64_t(header->size.width) * header->size.height <= 4'096 * 4'096;
}

std::string data_address(std::string_view content) {
    const auto type = [&] {
        // `value` throws for content of no known format.
        switch (recognise(content).value()) {
            case Format::png: return "png";
            case Format::jpeg: return "jpeg";
            default: return "webp";
        }
    }();
    return std::string("data:image/") + type + ";base64," + base64(content);
}

}
