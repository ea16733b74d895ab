#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Signatures as minisign writes them: of a file, and of a comment that tells what the file is.

using KeyId = std::array<char, 8>;

struct PublicKey {
    KeyId id;
    std::array<char, 32> key;
};
std::optional<PublicKey> read_public_key(std::string_view file);

struct Signature {
    KeyId id;                                                 // of the key that made it
    std::array<char, 64> of_content, of_comment;              // the second one is of the first one too
    std::string comment;
};
std::optional<Signature> read_signature(std::string_view file);

// Whether the key made both signatures, and for this content.
bool is_signed_by(const PublicKey& key, const Signature& signature, std::string_view content);
