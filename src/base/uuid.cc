/*
 * Makes, reads and writes UUIDs as 16 raw bytes. `parse_any` brings the other spellings into the
 * hyphenated form and leaves the checking of the digits to `parse`.
 */
#include "base/uuid.h"
#include "base/digest.h"
#include "base/text.h"

Uuid Uuid::random() {
    Uuid uuid;
    random_bytes(uuid.bytes);
    // The high four bits become the version, and the top two bits of byte 8 the variant: 0xff
    // turns into 0x4f here and into 0xbf there.
    uuid.bytes[6] = (uuid.bytes[6] & 0x0f) | 0x40;
    uuid.bytes[8] = (uuid.bytes[8] & 0x3f) | 0x80;
    return uuid;
}

std::optional<Uuid> Uuid::parse(std::string_view text) {
    auto lower = ascii_lower(text);
    if (!is_canonical_uuid(lower)) return std::nullopt;
    Uuid uuid;
    auto at = lower.begin();
    for (auto& byte : uuid.bytes) {
        // In the form checked above a hyphen stands only between whole bytes, so two digits follow
        // it.
        if (*at == '-') ++at;
        byte = std::uint8_t(hexadecimal_value(at[0]) << 4 | hexadecimal_value(at[1]));
        at += 2;
    }
    return uuid;
}

std::optional<Uuid> Uuid::parse_any(std::string_view text) {
    if (text.size() == 32) {
        std::string hyphenated(text);
        // In rising order, since each place counts the hyphens already put in.
        for (std::size_t at : {8, 13, 18, 23}) hyphenated.insert(at, 1, '-');
        return parse(hyphenated);
    }
    if (text.size() == 38 && text.front() == '{' && text.back() == '}') return parse(text.substr(1, 36));
    if (text.size() == 45 && same_ignoring_ascii_case(text.substr(0, 9), "urn:uuid:")) return parse(text.substr(9));
    return parse(text);
}

std::string Uuid::text() const {
    static constexpr std::uint8_t places[] = {0, 2, 4, 6, 9, 11, 14, 16, 19, 21, 24, 26, 28, 30, 32, 34};
    std::string text(36, '-');
    for (int i = 0; i < 16; ++i) {
        text[places[i]] = "0123456789abcdef"[bytes[i] >> 4];
        text[places[i] + 1] = "0123456789abcdef"[bytes[i] & 15];
    }
    return text;
}
