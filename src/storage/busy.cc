/*
 * Tells whether a game's files are free, by asking each activity that could be using them, and
 * lets longer work claim a game. Operation enters the game's id in the set that
 * ensure_game_can_download() looks at first, and takes it out when it ends. Callers run the check
 * and make the claim under the same library lock.
 */
#include "storage/busy.h"
#include "downloads/queue.h"
#include "launch/state.h"
#include "library/document.h"
#include "platform/processes.h"
#include "storage/state.h"

namespace storage {
namespace {

constexpr const char* is_played = "Close the tracked game before changing its files.";

}

Result<> ensure_game_can_download(const Core& core, std::string_view game) {
    if (core.storage->operations.contains(game) || core.storage->moves.contains(game))
        return fail("Wait for the library storage operation to finish.");
    if (core.launch->preparations.contains(game))
        return fail("Wait for original-data preparation to finish, or cancel it first.");
    if (core.launch->games.contains(game)) return fail(is_played);
    return {};
}

Result<> ensure_game_not_busy(const Core& core, std::string_view game) {
    // A download asks only this first part, since has_active_download() would make it wait for
    // itself.
    TRY(ensure_game_can_download(core, game));
    if (downloads::has_active_download(*core.downloads, game))
        return fail("Finish or cancel this game's download first.");
    if (is_played_untracked(core, game)) return fail(is_played);
    return {};
}

bool is_played_untracked(const Core& core, std::string_view game) {
    const library::Entry* entry = core.library->find(game);
    const auto* installed = entry ? library::installation(*entry) : nullptr;
    // Matches running programs by the folder of the current version; a game without a recorded
    // installation counts as not played.
    return installed && platform::is_used_by_program(installed->current.root);
}

Operation::Operation(Store& store, Core& core, std::string id) : store(store), game(std::move(id)) {
    core.storage->operations.insert(game);
}

Operation::~Operation() {
    if (auto core = store.lock()) (*core)->storage->operations.erase(game);
}

}
