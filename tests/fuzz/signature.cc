#include "base/signature.h"
#include "fuzz/targets.h"

// The file of a signature, or of a key. However one of ours is changed, it counts only while it names the same version.
void fuzz_signature(std::string_view input) {
    static const auto key = read_public_key("untrusted comment: minisign public key 91D802AA6F14822\n"
                                            "RWQiSPGmKoAdCbtroHwd8wknF868SjO3ZljBr6XBEDWbu5jXcCz8VWk3\n");
    must(key.has_value());
    (void)read_public_key(input);
    if (const auto signature = read_signature(input))
        must(!is_signed_by(*key, *signature, "The next launcher.\n") || signature->comment == "version:0.36.224");
}
