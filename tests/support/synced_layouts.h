#pragma once
#include "base/result.h"
#include "json/value.h"
#include <filesystem>

namespace support {

// The layout that each account syncs between its computers; kept in a file.
class SyncedLayouts {
public:
    explicit SyncedLayouts(std::filesystem::path file);
    // Without an `action` the account's layout as it is; "sync" replaces the revision that it names.
    Result<json::Value> answer(const json::Value& data, const std::string& account_key);

private:
    const std::filesystem::path file;
    json::Object by_account;
};

}
