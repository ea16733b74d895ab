/*
 * Makes the publishing functions callable as named commands of the launcher. Thin adapters take
 * the page's arguments by value and pass them, together with the shared build uploads or changes,
 * to the functions that do the work. A constant table ties each adapter to its command name, its
 * argument names and the sentence for an interruption, and the span at the end offers that table
 * to other code.
 */
#include "json/named.h"
#include "marketplace/publishing/builds.h"
#include "marketplace/publishing/requests.h"

using namespace commands;
using service::PageCall;

namespace publishing {
namespace {

Result<std::optional<uploads::SelectionView>> choose_zip(BuildUploads& builds, ListingTarget target) {
    return builds.choose(target);
}
Result<> upload_zip(BuildUploads& builds, ListingTarget target, std::string build_id, std::string selection_id) {
    return builds.send(target, build_id, selection_id);
}
Result<> release_zip(BuildUploads& builds, std::string selection_id, bool keeps_selection) {
    return builds.release(selection_id, keeps_selection);
}

Result<json::Value> editor_context(PageCall& call, Changes& changes, std::string account_key, std::string space_id,
                                   std::optional<std::string> listing_id) {
    return open_editor(changes.journals, changes.leases, call, account_key, space_id, listing_id);
}
// Hands on only the caller, not the whole page call, and moves the snapshot, which may hold a
// complete listing text.
Result<json::Value> edit_local(PageCall& call, Changes& changes, std::string lease, json::Named<DraftEdit> operation,
                               std::optional<json::Value> snapshot) {
    return edit_draft(changes.journals, changes.leases, call.caller, lease, operation, std::move(snapshot));
}
Result<json::Value> recover(PageCall& call, Changes& changes, json::Named<Recovery> operation,
                            std::optional<std::string> request_key, std::string account_key) {
    return recover_change(changes, call, operation, request_key, account_key);
}

// The strings after the run mode name the adapter's own arguments in their order, without the
// shared objects in front: `upload_zip` takes `builds` and then `target`, `buildId` and
// `selectionId`. Reordering an adapter's parameters means reordering the names here. `release_zip`
// differs in running at once; it only changes the workspace under its lock and does not wait for
// the transfer that it stops.
constexpr Command rows[] = {
    command<choose_zip>("choose_marketplace_zip", Run::task, "target")
        .in_chat().when_interrupted("Build file selection was interrupted."),
    command<edit_local>("marketplace_edit_local", Run::task, "lease", "operation", "snapshot")
        .in_chat().when_interrupted("The local listing draft operation was interrupted."),
    command<editor_context>("marketplace_editor_context", Run::task, "accountKey", "spaceId", "listingId")
        .in_chat().when_interrupted("The listing draft check was interrupted."),
    command<recover>("marketplace_recover", Run::task, "operation", "requestKey", "accountKey")
        .in_chat().when_interrupted("Marketplace request history was interrupted."),
    command<marketplace_request>("marketplace_request", Run::task, "action", "data", "requestHash", "listingDraft")
        .in_chat().when_interrupted("The marketplace listing connection was interrupted."),
    command<release_zip>("release_marketplace_zip", Run::at_once, "selectionId", "keepSelection")
        .in_chat().when_interrupted("The build upload workspace is busy."),
    command<upload_zip>("upload_marketplace_zip", Run::task, "target", "buildId", "selectionId")
        .in_chat().when_interrupted("The private build transfer was interrupted."),
};

}
}

// A constant at namespace scope is private to its source file unless it is declared `extern`
// first, so without this line other files could not link to it.
extern const std::span<const commands::Command> publishing_commands;
// `constinit` makes the build fail if the span could not be set up at compile time, so it is ready
// before any code that runs at startup. It points into `rows`, which lasts as long as the program.
constinit const std::span<const commands::Command> publishing_commands = publishing::rows;
