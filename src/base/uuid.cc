#include "base/uuid.h"
#include "base/digest.h"
#include "base/text.h"

Uuid Uuid::random() {
    Uuid uuid;
    random_bytes(uuid.bytes);
    uuid.bytes[6] = (uuid.bytes[6] & 0x0f) | 0x40;
    uuid.bytes[8] = (uuid.bytes[8] & 0x3f) | 0x80;
    return uuid;
}

std::optional<Uuid> Uuid::parse(std::string_view text) {
    auto lower = ascii_lower(text);
    if (!is_canonical_uuid(lower)) return std::nullopt;
    auto digit = [](char c) { return c <= '9' ? c - '0' : c - 'a' + 10; };
    Uuid uuid;
    auto at = lower.begin();
    for (auto& byte : uuid.bytes) {
        if (*at == '-') ++at;
        byte = std::uint8_t(digit(at[0]) << 4 | digit(at[1]));
        at += 2;
    }
    return uuid;
}

std::string Uuid::text() const {
    auto text = hex(bytes);
    for (std::size_t at : {8, 13, 18, 23}) text.insert(at, 1, '-');
    return text;
}
