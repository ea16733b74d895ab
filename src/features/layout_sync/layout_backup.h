#pragma once
#include "core/core.h"
#include "layout_sync/layout_sync.h"

// The library's layout in a file of the player's own, and back again in two steps.
namespace layout_sync {

struct LayoutBackup {
    std::string format;
    std::uint32_t version = 0;
    Layout layout;
    static const json::Record table;
};

struct LayoutPreview {
    Layout layout;                                            // of the file
    std::string expected;                                     // tells whether the library is still as it was seen
    static const json::Record table;
};

Result<> export_layout_backup(Store& store, const files::Path& path);
Result<LayoutPreview> preview_layout_backup(Store& store, const files::Path& path);
// While sync is on, the player then chooses between this layout and the account's.
Result<> restore_layout_backup(Store& store, SyncLock& sync, const Layout& layout, std::string_view expected);

}
