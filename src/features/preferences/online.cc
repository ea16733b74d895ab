/*
 * Reads the player's offline switch from the store, and can turn it into a failure marked
 * "offline".
 */
#include "preferences/online.h"
#include "preferences/document.h"

Result<bool> is_offline(Store& store) {
    return store.read([](const Core& core) { return core.preferences->is_offline(); });
}

Result<> ensure_online(Store& store, const char* otherwise) {
    if (TRY(is_offline(store))) return fail(otherwise, "offline");
    return {};
}
