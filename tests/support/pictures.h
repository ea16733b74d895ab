/*
 * Builds encoded pictures in memory, so that tests need no picture files. The encoders start from
 * a plain RGBA image with rows packed tightly, while the broken PNG and the animation are put
 * together by hand from their chunks.
 */
#pragma once
#include "base/cursor.h"
#include "images/image.h"
#include <array>
#include <memory>
#include <turbojpeg.h>
#include <webp/encode.h>
#include <zlib.h>

// Pictures for tests, in every form that the launcher reads.
inline images::Image plain_picture(std::uint32_t width, std::uint32_t height,
                                   std::array<std::uint8_t, 4> colour = {200, 100, 50, 255}) {
    // The 4 is widened first, so that the product is computed in std::size_t and not in 32 bits.
    images::Image image{{width, height}, std::vector<std::uint8_t>(std::size_t(4) * width * height)};
    for (std::size_t i = 0; i < image.pixels.size(); ++i) image.pixels[i] = colour[i % 4];
    return image;
}

inline std::string png(std::uint32_t width, std::uint32_t height) {
    return images::encode_png(plain_picture(width, height)).value();
}

// A PNG that ends where its pixels would begin: its header is whole.
inline std::string png_without_pixels(std::uint32_t width, std::uint32_t height) {
    // Most significant byte first, as PNG wants it: 1280 becomes 00 00 05 00.
    const auto number = [](std::uint32_t value) {
        return std::string{char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
    };
    const auto chunk = [&](std::string content) {             // its name stands first
        // PNG's checksum covers name and content, but its length counts the content only. For IHDR
        // that is 17 - 4 = 13, for the empty IDAT 0.
        const auto sum = crc32(0, reinterpret_cast<const Bytef*>(content.data()), uInt(content.size()));
        return number(content.size() - 4) + content + number(std::uint32_t(sum));
    };
    // The length 5 is given because the text holds zero bytes, at which a plain literal would end.
    return "\x89PNG\r\n\x1a\n" + chunk("IHDR" + number(width) + number(height) + std::string("\x08\x02\0\0\0", 5)) +
           chunk("IDAT");
}

// `format` says what the picture's four bytes mean.
inline std::string jpeg(const images::Image& image, int format = TJPF_RGBA) {
    const std::unique_ptr<void, int (*)(void*)> encoder(tjInitCompress(), tjDestroy);
    unsigned char* bytes = nullptr;
    unsigned long size = 0;
    // With a null buffer the library allocates one itself, which tjFree has to release. The pitch
    // of 0 stands for rows without padding.
    tjCompress2(encoder.get(), image.pixels.data(), image.size.width, 0, image.size.height, format, &bytes, &size,
                TJSAMP_444, 95, 0);
    const std::unique_ptr<unsigned char, void (*)(unsigned char*)> held(bytes, tjFree);
    return std::string(bytes, bytes + size);
}

inline std::string webp(const images::Image& image) {
    std::uint8_t* bytes = nullptr;
    const auto size =
        WebPEncodeLosslessRGBA(image.pixels.data(), image.size.width, image.size.height, image.size.width * 4, &bytes);
    const std::unique_ptr<std::uint8_t, void (*)(void*)> held(bytes, WebPFree);
    return std::string(bytes, bytes + size);
}

// A film that begins with the picture.
inline std::string animated_webp(const images::Image& image) {
    auto chunk = [](std::string name, const std::string& content) {
        // Appended to the name, so the result is name, length, content, as RIFF orders them.
        append_number<std::uint32_t>(name, content.size());
        return name + content;
    };
    std::string size;                                         // each less one, in three bytes
    append_number<std::uint32_t>(size, image.size.width - 1);
    // Drops the highest byte of a little-endian number: a width of 1280 is stored as 1279, FF 04
    // 00 00, and leaves FF 04 00.
    size.pop_back();
    append_number<std::uint32_t>(size, image.size.height - 1);
    size.pop_back();
    // Position 0, 0 in six bytes, the size, then 0x64 for 100 ms and a byte of flags. The still
    // picture loses its first 12 bytes, "RIFF", length and "WEBP", as only its inner chunk belongs
    // into a frame.
    const std::string frame = std::string(6, '\0') + size + std::string("\x64\0\0\0", 4) + webp(image).substr(12);
    // The flags 0x12 announce animation and transparency. The same frame comes twice.
    return chunk("RIFF", "WEBP" + chunk("VP8X", std::string("\x12\0\0\0", 4) + size) +
                             chunk("ANIM", std::string(6, '\0')) + chunk("ANMF", frame) + chunk("ANMF", frame));
}
