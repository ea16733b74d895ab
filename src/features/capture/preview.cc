/*
 * Turns a stored screenshot into a picture small enough for a page. decode_screenshot reads,
 * checks and shrinks it; preview_screenshot picks the box, encodes the result as PNG and wraps it
 * in a data address.
 */
#include "capture/preview.h"
#include "base/base64.h"

namespace capture {
namespace {

constexpr images::Limits largest_picture = {8'192, 268'435'456};
constexpr std::uint64_t largest_file = 67'108'863;            // that a screenshot is saved with

struct Box { images::Size size; std::size_t most_bytes; };
// In the order of PreviewSize, whose value is the index.
constexpr Box boxes[] = {{{192, 108}, 262'144}, {{640, 360}, 2'097'152}, {{1'920, 1'080}, 10'485'760}};

}

Result<images::Image> decode_screenshot(const files::Path& file, const images::Size& box) {
    auto opened = files::open(file);
    const auto content = opened ? opened->read_rest(largest_file) : std::unexpected(opened.error());
    // A file over the size limit goes on without content, so it gets the second message instead of
    // this one.
    if (!content && content.error() != std::errc::file_too_large) return fail("Screenshot unavailable.");
    const bool is_png = content && images::recognise(*content) == images::Format::png;
    auto image = is_png ? images::decode(*content, largest_picture) : std::nullopt;
    if (!image) return fail("Screenshot could not be decoded.");
    const bool fits = image->size.width <= box.width && image->size.height <= box.height;
    // A picture that fits in both directions keeps its size; it is not enlarged.
    return fits ? std::move(*image) : scaled(*image, fitted(image->size, box));
}

Result<std::string> preview_screenshot(const files::Path& file, PreviewSize wanted) {
    const auto& [box, most_bytes] = boxes[std::size_t(wanted)];
    const auto content = images::encode_png(TRY(decode_screenshot(file, box)));
    if (!content) return fail("Screenshot preview could not be prepared.");
    // Counts the PNG itself. Base64 then adds a third: 262'144 bytes become 349'528 characters.
    if (content->size() > most_bytes) return fail("Preview exceeds its limit.");
    return "data:image/png;base64," + base64(*content);
}

}
