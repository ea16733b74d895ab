/*
 * Reads PNG, JPEG and WebP into RGBA pixels of 8 bits a channel, and writes PNG and JPEG. A table
 * of codecs is searched by signature, and the entry found supplies the functions that read the
 * header and decode. `decode` holds the header against the limits before it takes memory for the
 * pixels, and the decoders then fill a buffer that already has its final size. What a library
 * reports as an error ends as an empty result or false, and its objects are released by
 * destructors.
 */
#include "images/image.h"
#include <algorithm>
#include <csetjmp>
#include <memory>
#include <png.h>
#include <turbojpeg.h>
#include <webp/decode.h>
#include <webp/demux.h>

namespace images {
namespace {

const std::uint8_t* bytes_of(std::string_view content) { return reinterpret_cast<const std::uint8_t*>(content.data()); }

// ---- PNG

struct Png : png_image {
    Png() : png_image{.version = PNG_IMAGE_VERSION} {}
    Png(const Png&) = delete;
    ~Png() { png_image_free(this); }
};

std::optional<Header> png_header(std::string_view content) {
    Png png;
    if (!png_image_begin_read_from_memory(&png, content.data(), content.size())) return std::nullopt;
    // With the flag for a palette, a pixel would count as the one byte of its index. Without it a
    // palette of RGB colours counts 3 bytes, so 100 x 100 pixels give 30,000.
    const auto colours = png.format & ~PNG_FORMAT_FLAG_COLORMAP;
    return Header{{png.width, png.height}, std::uint64_t(png.width) * png.height * PNG_IMAGE_PIXEL_SIZE(colours)};
}

struct PngReader {
    // libpng's error handler must not return, so it jumps to the `setjmp` in `read_png_rows`.
    // Warnings are dropped.
    png_struct* png = png_create_read_struct(
        PNG_LIBPNG_VER_STRING, nullptr, [](png_struct* png, const char*) { png_longjmp(png, 1); },
        [](png_struct*, const char*) {});
    png_info* info = png_create_info_struct(png);
    ~PngReader() { png_destroy_read_struct(&png, &info, nullptr); }
};

void take_png_bytes(png_struct* png, png_byte* into, std::size_t size) {
    auto& rest = *static_cast<std::string_view*>(png_get_io_ptr(png));
    // `copy` gives fewer bytes than asked for when the content ends early. `png_error` does not
    // come back, so the view moves on only after a full read.
    if (rest.copy(reinterpret_cast<char*>(into), size) < size) png_error(png, "cut off");
    rest.remove_prefix(size);
}

// An error jumps back here, past all destructors: nothing below may need one.
bool read_png_rows(png_struct* png, png_info* info, png_byte** rows) {
    if (setjmp(png_jmpbuf(png))) return false;
    constexpr png_byte of_colours[] = "gAMA\0iCCP\0sRGB";
    // First all chunks that decoding can do without are ignored, then the three that say how
    // colours are meant are let in again. Their names take five bytes each with the zero at the
    // end, the last of which the literal adds itself.
    png_set_keep_unknown_chunks(png, PNG_HANDLE_CHUNK_NEVER, nullptr, -1);
    png_set_keep_unknown_chunks(png, PNG_HANDLE_CHUNK_AS_DEFAULT, of_colours, 3);
    png_read_info(png, info);
    // From here to the update, the steps turn any kind of PNG into four bytes a pixel: colours as
    // sRGB, palettes and small depths expanded, 16 bits scaled to 8, grey made RGB, and full
    // opacity added where there is none. The row pointers of `decode_png` rely on that width.
    png_set_alpha_mode(png, PNG_ALPHA_PNG, PNG_DEFAULT_sRGB);
    png_set_expand(png);
    png_set_scale_16(png);
    png_set_gray_to_rgb(png);
    png_set_add_alpha(png, 255, PNG_FILLER_AFTER);
    // Lets `png_read_image` go through all the passes of an interlaced picture; it must be asked
    // for before the update.
    png_set_interlace_handling(png);
    png_read_update_info(png, info);
    png_read_image(png, rows);
    return true;
}

// Not by `png_image_finish_read`, which mixes up the colours of interlaced pictures with 16 bits a channel.
bool decode_png(std::string_view content, Image& into) {
    PngReader reader;
    // The reader eats up this function's own copy of the view; the caller's stays whole.
    png_set_read_fn(reader.png, &content, take_png_bytes);
    // The rows and the reader live outside the function that the jump returns to, so they are
    // released after an error, too.
    std::vector<png_byte*> rows(into.size.height);
    for (std::size_t y = 0; y < rows.size(); ++y) rows[y] = &into.pixels[4 * y * into.size.width];
    return read_png_rows(reader.png, reader.info, rows.data());
}

// ---- JPEG

struct Jpeg {
    explicit Jpeg(std::string_view content) : decoder(tjInitDecompress(), tjDestroy) {
        is_readable = decoder && tjDecompressHeader3(decoder.get(), bytes_of(content), content.size(), &width, &height,
                                                     &sampling, &colours) == 0;
    }
    bool is_for_print() const { return colours == TJCS_CMYK || colours == TJCS_YCCK; }

    std::unique_ptr<void, int (*)(void*)> decoder;
    int width = 0, height = 0, sampling = 0, colours = 0;
    bool is_readable;
};

std::optional<Header> jpeg_header(std::string_view content) {
    const Jpeg jpeg(content);
    if (!jpeg.is_readable) return std::nullopt;
    // Grey takes one byte, the four inks take four, and the rest three.
    const unsigned channels = jpeg.colours == TJCS_GRAY ? 1 : jpeg.is_for_print() ? 4 : 3;
    return Header{{std::uint32_t(jpeg.width), std::uint32_t(jpeg.height)},
                  std::uint64_t(jpeg.width) * jpeg.height * channels};
}

bool decode_jpeg(std::string_view content, Image& into) {
    const Jpeg jpeg(content);
    if (!jpeg.is_readable) return false;
    auto& pixels = into.pixels;
    // TurboJPEG does not turn CMYK into RGB, so such a picture is decoded as it is and converted
    // below.
    const int format = jpeg.is_for_print() ? TJPF_CMYK : TJPF_RGBA;
    // The 0 for the pitch means rows without gaps. The limit on scans keeps a small progressive
    // file from taking very long.
    const bool is_perfect = tjDecompress2(jpeg.decoder.get(), bytes_of(content), content.size(), pixels.data(),
                                          jpeg.width, 0, jpeg.height, format, TJFLAG_LIMITSCANS) == 0;
    // A file that is damaged or cut off may give only a warning; what could be decoded of it is
    // then kept.
    if (!is_perfect && tjGetErrorCode(jpeg.decoder.get()) == TJERR_FATAL) return false;
    if (!jpeg.is_for_print()) return true;
    for (std::size_t i = 0; i < pixels.size(); i += 4) {      // inks are stored as the light that they let through
        const unsigned light = std::exchange(pixels[i + 3], 255);
        // The fourth byte is black's light and dims the other three, then gives way to full
        // opacity: a colour of 200 with a light of 128 becomes 200 * 128 / 255 = 100.
        for (std::size_t colour = i; colour < i + 3; ++colour) pixels[colour] = pixels[colour] * light / 255;
    }
    return true;
}

// ---- WebP

std::optional<Header> webp_header(std::string_view content) {
    WebPBitstreamFeatures features;
    if (WebPGetFeatures(bytes_of(content), content.size(), &features) != VP8_STATUS_OK) return std::nullopt;
    const std::uint32_t width = features.width, height = features.height;
    return Header{{width, height}, std::uint64_t(width) * height * (features.has_alpha ? 4 : 3)};
}

bool decode_webp(std::string_view content, Image& into) {
    WebPBitstreamFeatures features;
    if (WebPGetFeatures(bytes_of(content), content.size(), &features) != VP8_STATUS_OK) return false;
    if (!features.has_animation)
        return WebPDecodeRGBAInto(bytes_of(content), content.size(), into.pixels.data(), into.pixels.size(),
                                  into.size.width * 4);
    const WebPData data{bytes_of(content), content.size()};
    // Of an animation only the first frame is taken. Its pixels belong to the decoder, so they are
    // copied before that goes.
    const std::unique_ptr<WebPAnimDecoder, void (*)(WebPAnimDecoder*)> film(WebPAnimDecoderNew(&data, nullptr),
                                                                            WebPAnimDecoderDelete);
    WebPAnimInfo info;
    std::uint8_t* first = nullptr;
    int end = 0;
    // The canvas must have the size that the buffer was made for, since the copy below takes as
    // many bytes as the buffer holds.
    if (!film || !WebPAnimDecoderGetInfo(film.get(), &info) || info.canvas_width != into.size.width ||
        info.canvas_height != into.size.height || !WebPAnimDecoderGetNext(film.get(), &first, &end))
        return false;
    std::copy_n(first, into.pixels.size(), into.pixels.data());
    return true;
}

struct Codec {
    Format format;
    std::string_view signature;
    std::size_t offset;
    std::optional<Header> (*header)(std::string_view content);
    bool (*decode)(std::string_view content, Image& into);    // which has the right size
};
constexpr Codec codecs[] = {
    {Format::png, "\x89PNG\r\n\x1a\n", 0, png_header, decode_png},
    {Format::jpeg, "\xff\xd8\xff", 0, jpeg_header, decode_jpeg},
    {Format::webp, "WEBP", 8, webp_header, decode_webp},
};

const Codec* codec_of(std::string_view content) {
    const auto found = std::ranges::find_if(codecs, [&](const Codec& codec) {
        // `substr` throws when the offset lies past the end, so the length is checked first.
        // WebP's mark stands at byte 8, behind the head of its RIFF container.
        return content.size() >= codec.offset && content.substr(codec.offset).starts_with(codec.signature);
    });
    return found == std::end(codecs) ? nullptr : found;
}

}

Result<std::string> read_file(const files::Path& path, std::uint64_t most, const char* too_large) {
    auto file = files::open_following(path);
    auto content = file ? file->read_rest(most) : std::unexpected(file.error());
    if (!content) return fail(content.error() == std::errc::file_too_large ? too_large : "Image unavailable.");
    return std::move(*content);
}

std::optional<Format> recognise(std::string_view content) {
    const Codec* codec = codec_of(content);
    return codec ? std::optional(codec->format) : std::nullopt;
}

std::optional<Header> read_header(std::string_view content) {
    const Codec* codec = codec_of(content);
    return codec ? codec->header(content) : std::nullopt;
}

std::optional<Image> decode(std::string_view content, const Limits& limits) {
    const auto header = read_header(content);
    if (!header || std::max(header->size.width, header->size.height) > limits.longest_side ||
        header->decoded_bytes > limits.decoded_bytes)
        return std::nullopt;
    // Starting with a `size_t` keeps the product in 64 bits: 40,000 x 30,000 pixels need 4.8
    // billion bytes, more than 32 bits can count.
    Image image{header->size, std::vector<std::uint8_t>(std::size_t(4) * header->size.width * header->size.height)};
    if (!codec_of(content)->decode(content, image)) return std::nullopt;
    return image;
}

std::optional<std::string> encode_png(const Image& image) {
    Png png;
    png.width = image.size.width;
    png.height = image.size.height;
    png.format = PNG_FORMAT_RGBA;
    // Room for the largest PNG that this picture can become, so one write is enough; it sets
    // `size` to the length used, and the rest is cut off.
    std::string content(PNG_IMAGE_PNG_SIZE_MAX(png), '\0');
    png_alloc_size_t size = content.size();
    if (!png_image_write_to_memory(&png, content.data(), &size, 0, image.pixels.data(), 0, nullptr))
        return std::nullopt;
    content.resize(size);
    return content;
}

std::optional<std::string> encode_jpeg(const Image& image, int quality) {
    const std::unique_ptr<void, int (*)(void*)> encoder(tjInitCompress(), tjDestroy);
    std::uint8_t* bytes = nullptr;
    unsigned long size = 0;
    const bool is_made = encoder && tjCompress2(encoder.get(), image.pixels.data(), int(image.size.width), 0,
                                                int(image.size.height), TJPF_RGBA, &bytes, &size, TJSAMP_420, quality,
                                                0) == 0;
    // TurboJPEG allocates the output itself. It is taken over before the result is checked, so a
    // failed run leaks nothing.
    const std::unique_ptr<std::uint8_t, void (*)(std::uint8_t*)> held(bytes, tjFree);
    if (!is_made) return std::nullopt;
    return std::string(reinterpret_cast<const char*>(bytes), size);
}

}
