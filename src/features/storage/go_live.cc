/*
 * Moves staged files into place and records the change under one library lock, and moves them back
 * if either step fails.
 */
#include "storage/go_live.h"
#include "storage/busy.h"
#include <ranges>

namespace storage {
namespace {

// The game's folder may be new in the library.
Result<> flush(const files::Path& folder, const char* refusal) {
    if (files::flush_folder(folder) || files::flush_folder(folder.parent_path())) return fail(refusal);
    return {};
}

}

Result<Store::Locked> lock_when_not_played(Store& store, std::string_view game) {
    auto core = TRY(store.lock());
    const auto free = ensure_game_not_played(*core, game);
    if (!free) return fail(free.error().text, is_played);
    return core;
}

Result<> go_live(Store& store, std::string_view game, const LiveChange& change) {
    // The lock is held until the change is recorded or undone, so that what `check` found in Core
    // still holds then.
    const auto core = TRY(lock_when_not_played(store, game));
    TRY(change.check(*core));
    std::vector<Staged> placed;
    const auto place_and_record = [&]() -> Result<> {
        for (const Staged& one : change.staged) {
            if (files::rename_without_replace(one.from, one.to)) return fail(change.not_placed);
            // Only what was really moved is listed, so the undoing touches nothing else.
            placed.push_back(one);
        }
        if (!placed.empty()) TRY(flush(placed.back().to.parent_path(), change.not_placed));
        return change.record(*core);
    };
    auto done = place_and_record();
    if (done) return done;

    // Newest first. The rename stands before `&& is_undone`, so that one failure does not keep the
    // others from being moved back.
    bool is_undone = true;
    for (const Staged& one : std::views::reverse(placed))
        is_undone = !files::rename_without_replace(one.to, one.from) && is_undone;
    if (is_undone) return done;
    return fail(change.tells_reason ? done.error().text + ' ' + change.not_put_back : change.not_put_back);
}

}
