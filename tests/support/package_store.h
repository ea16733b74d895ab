#pragma once
#include "support/web_server.h"
#include <chrono>
#include <filesystem>

namespace support {

struct SignedLink {
    std::string address;
    std::uint64_t expires_at;                                 // Unix ms, as the address says it too
};

// Private packages. They are taken and given by signed links only, and what was taken survives a restart.
class PackageStore {
public:
    // `offered` has packages that nobody needs to send; `origin` is the store's own address.
    PackageStore(std::filesystem::path folder, std::filesystem::path offered, std::string origin);

    SignedLink sign(const std::string& path, std::uint64_t bytes, std::string_view sha256,
                    std::chrono::milliseconds lifetime = std::chrono::seconds(50)) const;
    Reply answer(const Asked& asked) const;
    bool keep(const std::string& path, std::string_view content) const;       // false when it could not be written
    std::filesystem::path find(const std::string& path) const;                // where it lies, or would lie

private:
    std::string signature(std::string_view path, std::string_view bytes, std::string_view expires,
                          std::string_view sha256) const;

    const std::filesystem::path folder, offered;
    const std::string origin, key;
};

}
