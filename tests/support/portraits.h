#pragma once
#include "base/result.h"
#include <filesystem>

namespace support {

// The pictures that people and creators choose for their pages, as WebP files in a folder.
class Portraits {
public:
    explicit Portraits(std::filesystem::path given) : folder(std::move(given)) {}
    // `owner` is a handle or an id that is known; kinds are "avatar", "logo" and "banner".
    std::string content(std::string_view owner, std::string_view kind) const;                    // empty without one
    Result<> keep(std::string_view owner, std::string_view kind, std::string_view data_address);
    void remove(std::string_view owner, std::string_view kind);

private:
    std::filesystem::path file_of(std::string_view owner, std::string_view kind) const;

    const std::filesystem::path folder;
};

}
