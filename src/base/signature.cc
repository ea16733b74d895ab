/*
 * Reads public keys and signatures in minisign's text form and checks them with OpenSSL's Ed25519.
 * The readers cut a file into lines, decode the Base64 ones to an exact size and split them into
 * fixed parts; whatever does not fit gives nothing. is_signed_by then checks two signatures with
 * the same key: one of the content's BLAKE2b digest, one of the first signature together with the
 * comment.
 */
#include "base/signature.h"
#include "base/base64.h"
#include "base/text.h"
#include <algorithm>
#include <memory>
#include <openssl/evp.h>

namespace {

constexpr std::string_view untrusted = "untrusted comment: ", trusted = "trusted comment: ";

// The bytes of a Base64 line, when there are just as many, and what they begin with.
template <std::size_t size>
std::optional<std::array<char, size>> bytes_in(std::string_view line, std::string_view kind = "") {
    const auto bytes = from_base64(line);
    // The exact size is what makes the copy below fill the whole array, and lets part cut it
    // without further checks.
    if (!bytes || bytes->size() != kind.size() + size || !bytes->starts_with(kind)) return std::nullopt;
    std::array<char, size> rest;
    bytes->copy(rest.data(), size, kind.size());
    return rest;
}

template <std::size_t from, std::size_t count, std::size_t size>
std::array<char, count> part(const std::array<char, size>& bytes) {
    // A cut beyond the end fails to compile instead of reading past the array.
    static_assert(from + count <= size);
    std::array<char, count> part;
    std::copy_n(bytes.begin() + from, count, part.begin());
    return part;
}

// The file's lines, when there are that many. The last one may have an end.
std::vector<std::string_view> lines_of(std::string_view file, std::size_t count) {
    if (file.ends_with('\n')) file.remove_suffix(1);
    auto lines = split(file, '\n');
    // An empty list stands for a file of the wrong form; callers test for it before they touch a
    // line. split gives at least one piece, so lines[0] exists.
    if (lines.size() != count || !lines[0].starts_with(untrusted)) lines.clear();
    return lines;
}

const unsigned char* raw(std::string_view bytes) { return reinterpret_cast<const unsigned char*>(bytes.data()); }
std::string_view text_of(const auto& bytes) { return {bytes.data(), bytes.size()}; }

bool verify(const PublicKey& key, const std::array<char, 64>& signature, std::string_view content) {
    const std::unique_ptr<EVP_PKEY, void (*)(EVP_PKEY*)> known(
        EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, raw(text_of(key.key)), key.key.size()), EVP_PKEY_free);
    const std::unique_ptr<EVP_MD_CTX, void (*)(EVP_MD_CTX*)> check(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    // No digest is named, because Ed25519 does its own hashing and OpenSSL wants none here. Only 1
    // means success: other answers, negative ones too, count as a wrong signature.
    return known && check && EVP_DigestVerifyInit(check.get(), nullptr, nullptr, nullptr, known.get()) == 1 &&
           EVP_DigestVerify(check.get(), raw(text_of(signature)), signature.size(), raw(content), content.size()) == 1;
}

}

std::optional<PublicKey> read_public_key(std::string_view file) {
    const auto lines = lines_of(file, 2);
    // After the two letters come 40 bytes: 8 of the key's id and 32 of the key.
    const auto bytes = lines.empty() ? std::nullopt : bytes_in<40>(lines[1], "Ed");
    if (!bytes) return std::nullopt;
    return PublicKey{part<0, 8>(*bytes), part<8, 32>(*bytes)};
}

std::optional<Signature> read_signature(std::string_view file) {
    const auto lines = lines_of(file, 4);
    if (lines.empty() || !lines[2].starts_with(trusted)) return std::nullopt;
    // Here 72 bytes follow the letters: the id's 8 and the signature's 64.
    const auto first = bytes_in<72>(lines[1], "ED");          // of the content's digest: others are not made any more
    const auto second = bytes_in<64>(lines[3]);
    if (!first || !second) return std::nullopt;
    // The comment is kept without its prefix, as the second signature covers it in that form.
    return Signature{part<0, 8>(*first), part<8, 64>(*first), *second, std::string(lines[2].substr(trusted.size()))};
}

bool is_signed_by(const PublicKey& key, const Signature& signature, std::string_view content) {
    std::array<char, 64> digest;
    const bool is_digested = EVP_Digest(content.data(), content.size(), reinterpret_cast<unsigned char*>(digest.data()),
                                        nullptr, EVP_blake2b512(), nullptr) == 1;
    // The id only tells early that another key was used; the proof is in the two checks after it.
    // Joining the first signature to the comment keeps a comment from being moved to another
    // file's signature.
    return is_digested && signature.id == key.id && verify(key, signature.of_content, text_of(digest)) &&
           verify(key, signature.of_comment, std::string(text_of(signature.of_content)) + signature.comment);
}
