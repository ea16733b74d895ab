#pragma once
#include "base/result.h"
#include "base/uuid.h"
#include "json/table.h"

namespace support {

struct CloudSave {
    std::uint64_t slot = 0;
    Uuid revision;
    std::string digest;
    std::uint64_t bytes = 0, updated_at = 0;                  // Unix ms
    std::optional<Uuid> id;                                   // of one that was set aside
    std::string contents;                                     // Base64; nobody is told by "status"
    static const json::Record table;
};

// Freedoom's saves of each account, with up to five older versions of each slot and what was set aside; kept in a file.
//
//     status {enabled, gameId, saves, history, recovery}
//     upload: `contents` in the place of `revision`, null for an empty slot {slot, revision, digest, bytes}
//     download, export, export-recovery {slot, revision, digest, bytes, contents}
//     delete, copy-slot, delete-history, promote-history: `revision` is the slot's own, `previousRevision` an older one
//     move-to-recovery: by an `id` of the caller's; restore-from-recovery, purge-recovery
class CloudSaves {
public:
    explicit CloudSaves(std::filesystem::path file);
    Result<json::Value> answer(std::string_view action, const json::Value& data, const std::string& account_key);
    std::string archive(const std::string& account_key);      // all of the account's, as a ZIP file

    struct Shelf {
        bool enabled = false;
        std::vector<CloudSave> saves, history, recovery;      // the newest history first
        static const json::Record table;
    };

private:
    const std::filesystem::path file;
    std::map<std::string, Shelf> shelves;                     // by account
};

}
