#pragma once
#include "images/image.h"

namespace capture {

// No larger than the box.
Result<images::Image> decode_screenshot(const files::Path& file, const images::Size& box);

// A small or a large picture of it for a page, as an address that holds it whole.
enum class PreviewSize : std::uint8_t { thumbnail, usual, enlarged };
Result<std::string> preview_screenshot(const files::Path& file, PreviewSize size);

}
