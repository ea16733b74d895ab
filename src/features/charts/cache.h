#pragma once
#include "base/guarded.h"
#include "charts/rules.h"
#include "files/files.h"
#include <memory>

namespace charts {

// The charts that were fetched last, for when the service cannot be asked. What is damaged in the file is left out.
class Cache {
public:
    Cache(const files::Path& data_folder, std::shared_ptr<const net::Endpoints> endpoints);

    Result<> save(const json::Value& chart);                  // one that is valid
    Result<json::Value> chart(const Choice& wanted);
    Result<json::Value> history(const Choice& wanted);        // {"items": [{"id", "day", "publishedAt"}]}, newest first

private:
    struct Saved;
    struct Document;
    std::vector<Saved> read(const files::Path& path) const;
    Result<std::vector<json::Value>> matching(const Choice& wanted);

    Guarded<const files::Path> file;
    const std::shared_ptr<const net::Endpoints> endpoints;
};

}
