#pragma once
#include "self_update/release.h"

// The folder in which a fetched update waits for its installation, beside the player's choice. Whatever lies in it is
// checked anew each time, and links are never followed.
namespace self_update {

using files::Path;

// Whether the file is there or may be made: links and folders are refused.
Result<> check_storage_entry(const Path& path);
// Replaces the file in one go, and makes the folder when there is none.
Result<> write_storage_file(const Path& folder, std::string_view name, std::string_view content);

struct StagedUpdate {
    Release release;
    std::string package;                                      // the new program itself; empty: it has its place already
};
// The package first, and then what tells of it: one without the other counts as nothing.
Result<> stage_update(const Path& folder, const StagedUpdate& update);
// Nothing when there is none that is newer than the program.
Result<std::optional<StagedUpdate>> load_staged_update(const Path& folder, const net::Endpoints& endpoints,
                                                       const Path& program);
Result<> clear_staged_update(const Path& folder);

}
