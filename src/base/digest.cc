/*
 * Computes digests with OpenSSL, checksums with zlib, and random bytes with the system's
 * getrandom. One-piece hashing goes through the same Sha256 object as hashing in pieces: add, then
 * finish. The functions that answer text hand their raw bytes to hex, and random_hex_token does
 * the same with 32 bytes from random_bytes.
 */
#include "base/digest.h"
#include <cerrno>
#include <cstdlib>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <sys/random.h>
#include <zlib.h>

struct Sha256::Context {
    EVP_MD_CTX* state = EVP_MD_CTX_new();
    Context() { EVP_DigestInit_ex(state, EVP_sha256(), nullptr); }
    ~Context() { EVP_MD_CTX_free(state); }
};

Sha256::Sha256() : context(std::make_unique<Context>()) {}
// The moves and the destructor are defined here because std::unique_ptr can delete a Context only
// where the struct is complete.
Sha256::Sha256(Sha256&&) noexcept = default;
Sha256& Sha256::operator=(Sha256&&) noexcept = default;
Sha256::~Sha256() = default;

void Sha256::add(std::span<const std::byte> bytes) { EVP_DigestUpdate(context->state, bytes.data(), bytes.size()); }

std::array<std::uint8_t, 32> Sha256::finish() {
    std::array<std::uint8_t, 32> digest;
    EVP_DigestFinal_ex(context->state, digest.data(), nullptr);
    return digest;
}

std::string hex(std::span<const std::uint8_t> bytes) {
    std::string text;
    text.reserve(bytes.size() * 2);
    for (auto byte : bytes) {
        // High half first, so that 0xaf becomes "af": 0xaf >> 4 is 10 and 0xaf & 15 is 15.
        text += "0123456789abcdef"[byte >> 4];
        text += "0123456789abcdef"[byte & 15];
    }
    return text;
}

std::array<std::uint8_t, 32> sha256(std::string_view text) {
    Sha256 digest;
    digest.add(text);
    return digest.finish();
}

std::string sha256_hex(std::string_view text) { return hex(sha256(text)); }

std::string sha1_hex(std::string_view text) {
    std::array<std::uint8_t, 20> digest;
    EVP_Digest(text.data(), text.size(), digest.data(), nullptr, EVP_sha1(), nullptr);
    return hex(digest);
}

std::uint32_t crc32(std::span<const std::byte> bytes, std::uint32_t so_far) {
    return std::uint32_t(crc32_z(so_far, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size()));
}

bool same_secret(std::string_view a, std::string_view b) {
    // Lengths are compared openly; CRYPTO_memcmp takes the same time wherever the contents differ.
    return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

void random_bytes(std::span<std::uint8_t> into) {
    while (!into.empty()) {
        // It may deliver fewer bytes than asked, or be interrupted by a signal before any: the
        // loop goes on with the rest.
        auto got = getrandom(into.data(), into.size(), 0);
        if (got < 0 && errno != EINTR) std::abort();          // nothing secret may be made without it
        if (got > 0) into = into.subspan(std::size_t(got));
    }
}

std::string random_hex_token() {
    std::array<std::uint8_t, 32> bytes;
    random_bytes(bytes);
    return hex(bytes);
}
