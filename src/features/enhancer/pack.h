#pragma once
#include "core/core.h"
#include "enhancer/records.h"

// What the player brings from outside to be put into games: one pack for all of them, kept in a folder of its own.
namespace enhancer {

// The empty status unless every file is still as it came.
PackStatus load_pack_status(const files::Path& folder);

// Takes what it knows of an archive, a folder or a single library. The earlier pack stays until the new one is whole.
Result<> import_pack(Store& store, const files::Path& folder, const files::Path& chosen, const files::GoOn& go_on);

}
