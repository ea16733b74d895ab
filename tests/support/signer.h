#pragma once
#include <memory>
#include <string>
#include <string_view>

namespace support {

// Signs as minisign does, with a key of its own.
class Signer {
public:
    Signer();                                                 // a new key
    explicit Signer(std::string_view secret);                 // one that was kept: 32 bytes
    std::string secret() const;
    std::string public_key() const;                           // the text of its file
    // The text of the file that lies beside the content.
    std::string sign(std::string_view content, std::string_view comment) const;

private:
    struct Key;
    std::shared_ptr<const Key> key;
};

}
