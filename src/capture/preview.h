#pragma once
#include "images/image.h"

namespace capture {

Result<images::Image> decode_screenshot(const files::Path& file);

// A small or a large picture of it for a page, as an address that holds it whole.
enum class PreviewSize : std::uint8_t { thumbnail, usual, enlarged };
Result<std::string> preview_screenshot(const files::Path& file, PreviewSize size);

}
