/*
 * Turns bytes into base64 and back through a small bit buffer: eight bits go in and six come out,
 * or the reverse.
 */
#include "base/base64.h"
#include <cstdint>

namespace {

constexpr std::string_view standard = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view for_addresses = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

std::string encode(std::string_view bytes, std::string_view alphabet) {
    std::string text;
    text.reserve((bytes.size() + 2) / 3 * 4);
    std::uint32_t bits = 0;
    int count = 0;
    for (unsigned char byte : bytes) {
        bits = bits << 8 | byte;
        for (count += 8; count >= 6; count -= 6) text += alphabet[bits >> (count - 6) & 63];
    }
    // The two or four bits left over are filled up with zeros on the right: the byte 0x41 gives
    // "QQ".
    if (count) text += alphabet[bits << (6 - count) & 63];
    return text;
}

}

std::string base64(std::string_view bytes) {
    auto text = encode(bytes, standard);
    text.append((4 - text.size() % 4) % 4, '=');
    return text;
}

std::string base64_url(std::string_view bytes) { return encode(bytes, for_addresses); }

std::optional<std::string> from_base64(std::string_view text) {
    if (text.size() % 4) return std::nullopt;
    // At most two signs are cut off; a third is not in the alphabet, so the loop refuses it.
    for (int padding = 0; padding < 2 && text.ends_with('='); ++padding) text.remove_suffix(1);
    std::string bytes;
    bytes.reserve(text.size() * 3 / 4);
    std::uint32_t bits = 0;
    int count = 0;
    for (char letter : text) {
        auto value = standard.find(letter);
        if (value == standard.npos) return std::nullopt;
        bits = bits << 6 | std::uint32_t(value);
        if ((count += 6) >= 8) bytes += char(bits >> (count -= 8));
    }
    // "QQ==" leaves four bits, which must be zero. "QR==" would give the same byte and is refused,
    // so that bytes have just one spelling.
    bool stray_bits = bits & ((1u << count) - 1);
    if (count == 6 || stray_bits) return std::nullopt;
    return bytes;
}
