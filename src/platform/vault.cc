/*
 * Encrypts secrets with a key that lies in a file, and opens them again. The purpose is not stored
 * but is covered by the tag, so open succeeds only with the purpose that seal was given. Sealing
 * makes the key file when it is missing; opening only reads it, since a new key could open nothing
 * sealed before. Failures come back as nothing, without telling a wrong purpose from a damaged
 * text or a missing key.
 */
#include "platform/vault.h"
#include "base/digest.h"
#include "base/freed_by.h"
#include <memory>
#include <openssl/crypto.h>
#include <openssl/evp.h>

namespace platform {
namespace {

// AES-256-GCM. Sealed bytes are nonce, secret and tag.
constexpr std::size_t key_size = 32, nonce_size = 12, tag_size = 16;
using Cipher = std::unique_ptr<EVP_CIPHER_CTX, FreedBy<EVP_CIPHER_CTX_free>>;

const unsigned char* raw(std::string_view text) { return reinterpret_cast<const unsigned char*>(text.data()); }
unsigned char* raw(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

std::string random_text(std::size_t size) {
    std::string text(size, '\0');
    random_bytes(std::span(raw(text), size));
    return text;
}

std::optional<Secret> read_key(const files::Path& file) {
    // A key of any other length is refused, as the cipher reads exactly 32 bytes from where it is
    // told.
    auto key = files::read_whole(file, key_size);
    if (!key || key->size() != key_size) return std::nullopt;
    return Secret(std::move(*key));
}

// Only a missing key is made. One that cannot be read stays, for nothing else opens what it sealed.
std::optional<Secret> read_or_make_key(const files::Path& file) {
    if (auto kept = read_key(file)) return kept;
    Secret key(random_text(key_size));
    if (files::make_folders(file.parent_path())) return std::nullopt;
    // The random ending keeps two launchers that start together from writing to the same temporary
    // file. Only the player's account may read the key.
    if (!files::place(file, key, files::Path(file) += "." + random_hex_token().substr(0, 6), 0600)) return key;
    return read_key(file);                                    // another launcher may have made it just now
}

}

// A plain memset just before the memory is freed may be left out by the compiler; this call is
// not.
Secret::~Secret() { OPENSSL_cleanse(text.data(), text.size()); }

std::optional<std::string> Vault::seal(std::string_view secret, std::string_view purpose) const {
    const auto key = read_or_make_key(key_file);
    if (!key) return std::nullopt;

    // A fresh nonce each time: GCM must not use one twice with the same key. It is no secret and
    // goes in front, where open finds it.
    std::string sealed = random_text(nonce_size);
    // Room for everything at once, so the pointers below stay valid. A secret of 5 bytes makes 12
    // + 5 + 16 = 33: it lies at 12, the tag at 17.
    sealed.resize(nonce_size + secret.size() + tag_size);
    Cipher cipher(EVP_CIPHER_CTX_new());
    int size = 0;
    // The order matters: the purpose goes in before the secret, with no place for output, and the
    // tag exists only after the final step.
    bool done =
        EVP_EncryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, raw(*key), raw(sealed)) &&
        EVP_EncryptUpdate(cipher.get(), nullptr, &size, raw(purpose), static_cast<int>(purpose.size())) &&
        EVP_EncryptUpdate(cipher.get(), raw(sealed) + nonce_size, &size, raw(secret),
                          static_cast<int>(secret.size())) &&
        EVP_EncryptFinal_ex(cipher.get(), nullptr, &size) &&
        EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, tag_size, raw(sealed) + nonce_size + secret.size());
    if (!done) return std::nullopt;
    return sealed;
}

std::optional<Secret> Vault::open(std::string_view sealed, std::string_view purpose) const {
    auto key = read_key(key_file);
    // Checked before the subtraction below, which would wrap round for fewer than 28 bytes.
    // Exactly 28 is an empty secret.
    if (!key || sealed.size() < nonce_size + tag_size) return std::nullopt;

    const auto content = sealed.substr(nonce_size, sealed.size() - nonce_size - tag_size);
    std::string tag(sealed.substr(sealed.size() - tag_size)), text(content.size(), '\0');
    Cipher cipher(EVP_CIPHER_CTX_new());
    int size = 0;
    // The text is written before anything is proved. Only the final step compares the tag, which
    // has to be set by then.
    bool genuine = EVP_DecryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, raw(*key), raw(sealed)) &&
                   EVP_DecryptUpdate(cipher.get(), nullptr, &size, raw(purpose), static_cast<int>(purpose.size())) &&
                   EVP_DecryptUpdate(cipher.get(), raw(text), &size, raw(content), static_cast<int>(content.size())) &&
                   EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, tag_size, raw(tag)) &&
                   EVP_DecryptFinal_ex(cipher.get(), nullptr, &size) > 0;
    // Wrapped before the result is looked at, so that text which failed the test is wiped as well.
    Secret secret(std::move(text));
    if (!genuine) return std::nullopt;
    return secret;
}

}
