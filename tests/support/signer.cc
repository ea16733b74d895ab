/*
 * Makes keys and signatures in minisign's text format, using OpenSSL's Ed25519. A `Signer` holds
 * one key pair, made from 32 secret bytes that are random or given, and its copies share it.
 * Signing hashes the content, signs the hash, and then signs that signature together with the
 * trusted comment.
 */
#include "support/signer.h"
#include "base/base64.h"
#include "base/digest.h"
#include <array>
#include <fmt/format.h>
#include <openssl/evp.h>

namespace support {
namespace {

// Stands in the public key and in each signature; a verifier compares the two to see that they
// belong together, so they must stay the same.
constexpr std::string_view key_id = "8 bytes!";

unsigned char* raw(std::string& bytes) { return reinterpret_cast<unsigned char*>(bytes.data()); }
const unsigned char* raw(std::string_view bytes) { return reinterpret_cast<const unsigned char*>(bytes.data()); }

std::string random_secret() {
    std::array<std::uint8_t, 32> bytes;
    random_bytes(bytes);
    return std::string(text_of(bytes));
}

}

// Owns the pair and frees it once, so it is held by a shared pointer and not copied.
struct Signer::Key {
    EVP_PKEY* pair;
    explicit Key(std::string_view secret)
        : pair(EVP_PKEY_new_raw_private_key(EVP_PKEY_ED25519, nullptr, raw(secret), secret.size())) {}
    ~Key() { EVP_PKEY_free(pair); }
    std::string sign(std::string_view content) const {
        std::string signature(64, '\0');
        std::size_t size = signature.size();
        EVP_MD_CTX* context = EVP_MD_CTX_new();
        // No digest is named, because Ed25519 does its own hashing and takes the message in one
        // call.
        EVP_DigestSignInit(context, nullptr, nullptr, nullptr, pair);
        EVP_DigestSign(context, raw(signature), &size, raw(content), content.size());
        EVP_MD_CTX_free(context);
        return signature;
    }
};

Signer::Signer() : Signer(random_secret()) {}
Signer::Signer(std::string_view secret) : key(std::make_shared<Key>(secret)) {}

std::string Signer::secret() const {
    std::string secret(32, '\0');
    std::size_t size = secret.size();
    EVP_PKEY_get_raw_private_key(key->pair, raw(secret), &size);
    return secret;
}

std::string Signer::public_key() const {
    std::string bytes(32, '\0');
    std::size_t size = bytes.size();
    EVP_PKEY_get_raw_public_key(key->pair, raw(bytes), &size);
    return fmt::format("untrusted comment: minisign public key\n{}\n", base64(fmt::format("Ed{}{}", key_id, bytes)));
}

std::string Signer::sign(std::string_view content, std::string_view comment) const {
    std::string digest(64, '\0');
    EVP_Digest(content.data(), content.size(), raw(digest), nullptr, EVP_blake2b512(), nullptr);
    // "ED" below tells a verifier that the signature is of the BLAKE2b hash, where "Ed" would mean
    // the content itself. The second signature covers the 64 raw bytes of the first and the
    // comment without its label, so neither can be exchanged alone.
    const std::string signature = key->sign(digest);
    return fmt::format("untrusted comment: signature\n{}\ntrusted comment: {}\n{}\n",
                       base64(fmt::format("ED{}{}", key_id, signature)), comment,
                       base64(key->sign(signature + std::string(comment))));
}

}
