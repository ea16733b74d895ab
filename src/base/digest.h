/*
 * Declares hashing, checksums and random tokens, with views that turn text into bytes and back
 * without copying. Such a view is valid only as long as the memory it was made from. Sha256 keeps
 * its state behind a pointer, so that those who include this need no OpenSSL headers.
 */
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

inline std::span<const std::byte> bytes_of(std::string_view text) { return std::as_bytes(std::span(text)); }
inline std::string_view text_of(std::span<const std::byte> bytes) { return {reinterpret_cast<const char*>(bytes.data()), bytes.size()}; }
inline std::string_view text_of(std::span<const std::uint8_t> bytes) { return text_of(std::as_bytes(bytes)); }

// SHA-256 in pieces.
class Sha256 {
public:
    Sha256();
    Sha256(Sha256&&) noexcept;
    Sha256& operator=(Sha256&&) noexcept;
    ~Sha256();
    void add(std::span<const std::byte> bytes);
    void add(std::string_view text) { add(bytes_of(text)); }
    std::array<std::uint8_t, 32> finish();                    // once

private:
    struct Context;
    // Null after a move from the object. Methods don't check it, so a moved-from object may only
    // be assigned to or destroyed.
    std::unique_ptr<Context> context;
};

std::string hex(std::span<const std::uint8_t> bytes);         // lower case
std::array<std::uint8_t, 32> sha256(std::string_view text);
std::string sha256_hex(std::string_view text);
std::string sha1_hex(std::string_view text);
// Pass the last answer as so_far to go on with the next piece.
std::uint32_t crc32(std::span<const std::byte> bytes, std::uint32_t so_far = 0);
bool same_secret(std::string_view a, std::string_view b);     // in constant time
void random_bytes(std::span<std::uint8_t> into);
std::string random_hex_token();                               // 64 digits that nobody can guess
