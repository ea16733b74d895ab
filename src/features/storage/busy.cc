/*
 * Decides whether a game's files may be touched, queued for or played, and keeps the record of the
 * work that makes it busy. That record is `operations` in the storage state, shared by all threads
 * under the library lock: a BusyGame enters itself there, and the questions read it together with
 * running games, programs in the folders and downloads. Work begins by waiting out what is brief,
 * asking whether the game is free and entering itself, all under one lock, so that no two can
 * begin at once.
 */
#include "storage/busy.h"
#include "base/workers.h"
#include "catalogue/recipes.h"
#include "library/installation.h"
#include "platform/processes.h"
#include "preferences/document.h"
#include "storage/game_work.h"

namespace storage {

using enum Busy;

namespace {

// Whoever started it, and in whichever of the game's versions: also in one that left the library with its files, or
// that is to be taken over. The next one gets what is saved there.
bool is_program_in_files(const Core& core, std::string_view game) {
    // The pointers to versions are used up while the core is at hand; only paths are kept for the
    // search.
    std::vector<files::Path> folders;
    const auto add = [&](const auto* known) {
        if (known) for (auto* version : library::recorded_versions(*known)) folders.push_back(version->root);
    };
    add(core.library->find(game));
    add(library::uninstalled_game(*core.library, game).get());
    const auto download = core.storage->neighbours.download_of(core, game);
    if (download && download->takes_over) folders.push_back(*download->takes_over);
    // Without any folder there is nothing to search, and the processes are not looked through.
    return !folders.empty() && platform::find_program_in(folders);
}

}

const char* sentence_of(Busy busy) {
    switch (busy) {
        case storage: return "Wait for the library storage operation to finish.";
        case original_data: return "Wait for original-data preparation to finish, or cancel it first.";
        case play: return "Close the tracked game before changing its files.";
        case download: break;
    }
    return "Finish or cancel this game's download first.";
}

// Whoever waits for a game's data to be made may rather end that.
static std::optional<Busy> who_works_on(const Core& core, std::string_view game) {
    // Without an entry nobody works on it, whatever an old progress record says. The progress only
    // tells which sentence fits.
    if (!core.storage->operations.contains(game)) return std::nullopt;
    const WorkProgress* preparation = find_work(core, WorkKind::preparation, game);
    return preparation && preparation->state == WorkState::running ? original_data : storage;
}

static std::optional<Busy> who_uses_files(const Core& core, std::string_view game) {
    // The launcher's own record is asked first, as that spares the search through processes. Play
    // goes before a download, so a player with both is told to close the game.
    if (core.storage->neighbours.is_running(core, game) || is_program_in_files(core, game)) return play;
    if (core.storage->neighbours.download_of(core, game)) return download;
    return std::nullopt;
}

std::optional<Busy> who_is_busy(const Core& core, std::string_view game) {
    if (auto busy = who_works_on(core, game)) return busy;
    return core.storage->neighbours.is_running(core, game) ? std::optional(play) : std::nullopt;
}

// Work of the launcher itself is named first, even if a download or a program is there as well.
std::optional<Busy> who_has_files(const Core& core, std::string_view game) {
    auto busy = who_works_on(core, game);
    return busy ? busy : who_uses_files(core, game);
}

Result<> ensure_game_not_busy(const Core& core, std::string_view game) {
    if (auto busy = who_has_files(core, game)) return fail(sentence_of(*busy));
    return {};
}

Result<> ensure_may_be_queued(const Core& core, std::string_view game) {
    // Brief work has an entry in `operations`, for which ensure_game_not_busy would refuse. So
    // only play and downloads are asked about then.
    if (!is_briefly_busy(core, game)) return ensure_game_not_busy(core, game);
    if (auto busy = who_uses_files(core, game)) return fail(sentence_of(*busy));
    return {};
}

// An installed game can be played while its update waits or is fetched: that goes on when the game has ended. Nothing
// starts while files are put in place. Whatever else downloads can be cancelled first, but not offline.
Result<> ensure_game_playable(const Core& core, std::string_view game) {
    if (auto busy = who_is_busy(core, game)) return fail(sentence_of(*busy));
    const auto download = core.storage->neighbours.download_of(core, game);
    // An installed game whose update is at 40% may start. One that is not installed is refused
    // during its download, unless the launcher is offline.
    const bool is_installed = core.library->installation(game) && !catalogue::is_setup_mode(game);
    if ((download && download->is_being_installed) || !(is_installed || core.preferences->is_offline()))
        return ensure_game_not_busy(core, game);
    return {};
}

// Leaves `operations` out on purpose: the caller has its own entry there and would otherwise
// refuse itself.
Result<> ensure_game_not_played(const Core& core, std::string_view game) {
    if (core.storage->neighbours.is_running(core, game) || is_program_in_files(core, game))
        return fail(sentence_of(play));
    return {};
}

bool is_briefly_busy(const Core& core, std::string_view game) {
    const auto operation = core.storage->operations.find(game);
    return operation != core.storage->operations.end() && operation->second.is_brief;
}

// The lock may come back with the game still busy, after the time is up or when the wait is ended.
// Callers have to ask again under it, as BusyGame::begin does.
Result<Store::Locked> lock_after_brief_work(Store& store, std::string_view game, std::stop_token stop) {
    const auto latest = steady_now() + std::chrono::seconds(5);
    for (Bell bell;;) {
        auto core = TRY(store.lock());
        if (!is_briefly_busy(*core, game) || steady_now() > latest) return core;
        // The lock must be free during the wait, because the brief work needs it to remove its
        // entry.
        core.release();
        if (!bell.wait(stop, std::chrono::milliseconds(10))) return store.lock();
    }
}

// The caller holds the lock and has made sure that the game is free, for an existing entry would
// be shared. The callback keeps its own copy of the stop source, so it needs neither the lock nor
// the entry's place in the map. If `ending` was already requested, it runs right here.
BusyGame::BusyGame(Store& store, Core& core, std::string id, std::stop_token ending, Takes takes)
    : game(std::move(id)), stop(core.storage->operations[game].stop.get_token()), store(store),
      at_end(std::move(ending), [work = core.storage->operations[game].stop] { work.request_stop(); }) {
    core.storage->operations[game].is_brief = takes == Takes::a_moment;
}

Result<std::unique_ptr<BusyGame>> BusyGame::begin(Store& store, std::string game, std::stop_token ending,
                                                  Takes takes) {
    auto core = TRY(lock_after_brief_work(store, game, ending));
    // Asked under the same lock that the entry is then made with; letting go in between would let
    // another begin.
    TRY(ensure_game_not_busy(*core, game));
    return std::make_unique<BusyGame>(store, *core, std::move(game), std::move(ending), takes);
}

void BusyGame::leave_game(Core& core, std::string id) {
    auto ongoing = core.storage->operations.extract(game);
    // The entry moves with its stop source, so tokens already given out still work. `game` changes
    // along with the key, as the destructor erases by it. The new id must not be in use, since
    // insert would keep the other entry.
    ongoing.key() = game = std::move(id);
    core.storage->operations.insert(std::move(ongoing));
}

BusyGame::~BusyGame() {
    if (auto core = store.lock()) (*core)->storage->operations.erase(game);
}

}
