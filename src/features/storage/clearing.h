#pragma once
#include "storage/unfinished.h"

// How leftovers go: each only where the launcher itself would have made it, and where nobody needs it by now.
namespace storage {

// Answers those for which nothing is left to do. `hash` may know what files hold that were read already.
Leftovers clear_leftovers(Store& store, const Leftovers& items, const files::GoOn& go_on,
                          const files::HashFile& hash = files::sha256_file);

}
