#include "storage/busy.h"
#include "downloads/queue.h"
#include "launch/state.h"
#include "storage/state.h"

namespace storage {

Result<> ensure_game_can_download(const Core& core, std::string_view game) {
    if (core.storage->operations.contains(game) || core.storage->moves.contains(game))
        return fail("Wait for the library storage operation to finish.");
    if (core.launch->preparations.contains(game))
        return fail("Wait for original-data preparation to finish, or cancel it first.");
    if (core.launch->games.contains(game)) return fail("Close the tracked game before changing its files.");
    return {};
}

Result<> ensure_game_not_busy(const Core& core, std::string_view game) {
    TRY(ensure_game_can_download(core, game));
    if (downloads::has_active_download(*core.downloads, game))
        return fail("Finish or cancel this game's download first.");
    return {};
}

Operation::Operation(Store& store, Core& core, std::string id) : store(store), game(std::move(id)) {
    core.storage->operations.insert(game);
}

Operation::~Operation() {
    if (auto core = store.lock()) (*core)->storage->operations.erase(game);
}

}
