#include "base/signature.h"
#include "support/signer.h"
#include <doctest/doctest.h>

namespace {

constexpr std::string_view content = "The next launcher.\n",
                           key = "untrusted comment: minisign public key 91D802AA6F14822\n"
                                 "RWQiSPGmKoAdCbtroHwd8wknF868SjO3ZljBr6XBEDWbu5jXcCz8VWk3\n",
                           signature =
    "untrusted comment: signature from minisign secret key\n"
    "RUQiSPGmKoAdCbklg43hmPXdYAcb5EmipvfnHD6U2gRFbYyawC8v03OXMcgZxzgBDaWCV+5nURoHYZHoz57bmQnCRXrlYDN6mQY=\n"
    "trusted comment: version:0.36.224\n"
    "fQC3qqb9ES3HC/tPapjoXfQkWQgHyP+Z0WBpJdhECNTwZlDLTYxzJNwUBMg0FK35LKh/b+Psp6fRysG7BLQuDw==\n";

bool counts(std::string_view key, std::string_view signature, std::string_view content) {
    const auto who = read_public_key(key);
    const auto what = read_signature(signature);
    return who && what && is_signed_by(*who, *what, content);
}

std::string with(std::string_view text, std::string_view old, std::string_view other) {
    std::string changed(text);
    return changed.replace(changed.find(old), old.size(), other);
}

}

TEST_CASE("a signature counts for its content, its comment and its key only") {
    CHECK(counts(key, signature, content));
    CHECK(counts(key, with(signature, "from minisign", "from nobody"), content));        // nobody signed that line
    CHECK_FALSE(counts(key, signature, "The next launcher."));
    CHECK_FALSE(counts(key, with(signature, "0.36.224", "0.36.225"), content));
    CHECK_FALSE(counts(key, with(signature, "RUQi", "RUQj"), content));                  // the key's id
    CHECK_FALSE(counts(key, with(signature, "RUQi", "RWQi"), content));                  // of the content itself
    CHECK_FALSE(counts(key, with(signature, "QuDw==", "QuDg=="), content));
    CHECK_FALSE(counts(key, with(signature, "\ntrusted", "\r\ntrusted"), content));
    CHECK_FALSE(counts(key, std::string(signature) + "\n", content));
    CHECK_FALSE(counts(with(key, "Wk3\n", "Wk3"), signature.substr(0, 200), content));

    const support::Signer other;
    CHECK(counts(other.public_key(), other.sign(content, "version:0.36.224"), content));
    CHECK_FALSE(counts(key, other.sign(content, "version:0.36.224"), content));
}
