/*
 * Offers the page its commands for layout backups, library sync and opening a synced collection.
 * The handlers check the arguments, ask for a file where one is needed and leave the work to the
 * functions they call. The table `rows` ties each command name to its handler and argument names,
 * and `layout_commands` makes the table visible outside.
 */
#include "json/named.h"
#include "layout_sync/layout_backup.h"
#include "store/state_files.h"

namespace layout_sync {
enum class BackupAction : std::uint8_t { save, preview, restore };
}

// In the order of the enumerators, so `save` is "export" to the page. A new action needs its
// spelling at the same position.
template <> inline constexpr json::Spelling json::names<layout_sync::BackupAction>[] = {
    "export", "preview", "restore"};

namespace layout_sync {
namespace {

using preferences::Layout, std::optional, std::string;

Result<json::Value> library_layout_backup(shell::Shell& shell, Store& store, SyncLock& sync,
                                          json::Named<BackupAction> action, optional<Layout> layout,
                                          optional<string> expected) {
    using Kind = shell::FileDialog::Kind;
    const std::vector<shell::Filter> filters = {{"Tolvu library layout", {"json"}}};
    if (action == BackupAction::save) {
        const auto path = TRY(shell.pick({.kind = Kind::save_file,
                                          .title = "Export this PC’s library layout",
                                          .filters = filters,
                                          .file_name = string(store::library_layout_export.name)}));
        // A closed dialog is no error: the answer is null, where a finished export gives true.
        if (!path) return nullptr;
        TRY(export_layout_backup(store, *path));
    } else if (action == BackupAction::preview) {
        const auto path = TRY(shell.pick({.title = "Open a Tolvu library layout backup", .filters = filters}));
        if (!path) return nullptr;
        return json::free(TRY(preview_layout_backup(store, *path)));
    } else if (action == BackupAction::restore) {
        // Restoring opens no dialog. The page sends the layout itself, together with `expected`,
        // which stands for the current layout that the player reviewed; without either, nothing is
        // changed.
        if (!layout) return fail("Open a library layout backup first.");
        if (!expected) return fail("Review the current library layout first.");
        TRY(restore_layout_backup(store, sync, *layout, *expected));
    } else {
        return fail("Unknown library layout action.");
    }
    return true;
}

Result<SyncStatus> library_sync_control(Store& store, net::Client& client, SyncLock& lock,
                                        json::Named<SyncAction> action, optional<Stamp> expected) {
    // A spelling that names no action leaves `action` empty, so this must come before it is
    // dereferenced.
    if (!action) return fail("Unknown library sync action.");
    return run_library_sync(store, client, lock, *action, expected);
}

using commands::command, commands::Command, commands::Run;

// The names are those of the handler's last parameters, in the same order; the shell, store,
// client and lock before them are not the page's to send.
constexpr Command rows[] = {
    command<library_layout_backup>("library_layout_backup", Run::task, "action", "layout", "expected")
        .when_interrupted("The library layout operation was interrupted."),
    command<library_sync_control>("library_sync_control", Run::task, "action", "expected").in_chat()
        .when_interrupted("Library sync was interrupted."),
    command<verify_collection_handoff>("verify_library_collection_handoff", Run::task, "target")
        .only("main", "Open synced collections in your library.")
        .when_interrupted("Opening your collection was interrupted."),
};

}
}

// A const object at namespace scope is private to its source file unless it was declared `extern`
// before, so the definition needs this line.
extern const std::span<const commands::Command> layout_commands;
constinit const std::span<const commands::Command> layout_commands = layout_sync::rows;
