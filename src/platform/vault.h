#pragma once
#include "files/files.h"

namespace platform {

// A text that leaves nothing of itself in memory.
class Secret {
public:
    explicit Secret(std::string text) : text(std::move(text)) {}
    Secret(Secret&&) = default;
    ~Secret();
    operator std::string_view() const { return text; }

private:
    std::string text;
};

// Seals secrets for this player on this computer. The key lies in a file of its own, apart from the data, and is made
// with the first secret; while one is there that cannot be read, nothing is sealed. What was sealed opens only for the
// purpose that it was sealed for.
class Vault {
public:
    explicit Vault(files::Path key_file) : key_file(std::move(key_file)) {}
    std::optional<std::string> seal(std::string_view secret, std::string_view purpose) const;
    std::optional<Secret> open(std::string_view sealed, std::string_view purpose) const;

private:
    const files::Path key_file;
};

}
