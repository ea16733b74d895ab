/*
 * Keeps one progress record for each game and kind of work, and ties it to the operation that
 * holds the game. The constructor puts the record into `core.storage->works`, the function from
 * `count` adds bytes and watches for a stop, and `end` stores the outcome. Pages hear an event at
 * the start and at the end, and `list_game_work` turns the records into what they read.
 */
#include "storage/game_work.h"
#include "base/about.h"
#include "base/clock.h"
#include "base/text.h"

namespace storage {

using json::required;

constinit const json::Record WorkStatus::table = {"GameWork", json::strict, {
    required("gameId", &WorkStatus::game_id),
    required("kind", &WorkStatus::kind),
    required("state", &WorkStatus::state),
    required("began", &WorkStatus::began),
    required("seconds", &WorkStatus::seconds),
    required("done", &WorkStatus::done),
    required("total", &WorkStatus::total),
    required("message", &WorkStatus::message),
    required("file", &WorkStatus::file),
    required("operation", &WorkStatus::operation),
    required("canCancel", &WorkStatus::can_cancel),
    required("isWaiting", &WorkStatus::is_waiting)}};

namespace {

std::uint64_t milliseconds(std::chrono::steady_clock::time_point time) {
    return std::uint64_t(std::chrono::duration_cast<std::chrono::milliseconds>(time.time_since_epoch()).count());
}

std::uint64_t seconds_of(const WorkProgress& work) {
    // Grows while the work runs, then stays at the span from `start` to `end`.
    const auto passed = (work.state == WorkState::running ? steady_now() : work.end) - work.start;
    return std::uint64_t(std::chrono::duration_cast<std::chrono::seconds>(passed).count());
}

}

std::vector<WorkStatus> list_game_work(const Core& core) {
    std::vector<WorkStatus> all;
    for (auto& [name, work] : core.storage->works)
        all.push_back({name.first, name.second, work->state, milliseconds(work->start), seconds_of(*work), work->done,
                       work->total, work->message, work->file, work->operation,
                       work->state == WorkState::running && !work->finishing, work->is_waiting});
    return all;
}

const WorkProgress* find_work(const Core& core, WorkKind kind, std::string_view game) {
    const auto found = core.storage->works.find(std::pair(std::string(game), kind));
    return found == core.storage->works.end() ? nullptr : found->second.get();
}

// Only asks for the stop: the work notices at its next call of the function from `count`. A name
// that is gone is no error, as the work may have ended just before.
Result<> end_operation(Core& core, std::string name) {
    const auto operation = core.storage->operations.find(name);
    if (operation == core.storage->operations.end()) return {};
    for (auto& [game, work] : core.storage->works)
        if (work->operation == name && work->state == WorkState::running && work->finishing)
            return fail("Tolvu is finishing the move.");
    operation->second.stop.request_stop();
    return {};
}

GameWork::GameWork(Store& store, Core& core, shell::Shell& shell, WorkKind kind, const std::string& game,
                   std::unique_ptr<BusyGame> begun)
    : store(store), shell(shell), name(game, kind), operation(std::move(begun)),
      work(std::make_shared<WorkProgress>()) {
    work->operation = operation->game;
    // Shares its stop state with the operation's entry, so that `end_operation` reaches this work.
    work->cancel = core.storage->operations[operation->game].stop;
    core.storage->works[name] = work;
    shell.emit(work_event);
}

Result<std::unique_ptr<GameWork>> GameWork::begin(Store& store, shell::Shell& shell, WorkKind kind,
                                                  const std::string& game, std::stop_token ending) {
    auto core = TRY(lock_after_brief_work(store, game, ending));
    TRY(ensure_game_not_busy(*core, game));
    // After `leave_game` the work may still run though the game is free. A second one of the same
    // kind would take its place in `works`.
    const WorkProgress* earlier = find_work(*core, kind, game); // it may have left the game since
    if (earlier && earlier->state == WorkState::running) return fail(sentence_of(Busy::storage));
    auto operation = std::make_unique<BusyGame>(store, *core, game, std::move(ending));
    return std::make_unique<GameWork>(store, *core, shell, kind, game, std::move(operation));
}

// `end` gives up the operation, so one still held here means that no outcome was told, and the
// record goes.
GameWork::~GameWork() {
    if (!operation) return;
    if (auto core = store.lock()) (*core)->storage->works.erase(name);
    operation.reset();
    shell.emit(work_event);
}

Result<> GameWork::leave_game() {
    const auto core = TRY(store.lock());
    operation->leave_game(*core, "work for " + name.first);
    // The operation may go by another name now, and `end_operation` finds the work by it.
    work->operation = operation->game;
    return {};
}

// The function shares the record and may outlive this object, but `interrupted` is only a view, so
// its text must last as long.
files::GoOn GameWork::count(std::uint64_t total, std::string_view interrupted) {
    work->total = total;
    return [work = work, interrupted](std::uint64_t more) -> Result<> {
        if (work->cancel.stop_requested()) return fail(std::string(interrupted));
        work->done += more;
        return {};
    };
}

// Whoever hears of the end may begin anew at once.
Result<std::string> GameWork::end(Result<std::string> outcome) {
    operation.reset();
    if (auto core = store.lock()) {
        using enum WorkState;
        work->end = steady_now();
        // Success wins over a late stop. A failure counts as cancelled only if a stop was asked
        // for and finishing had not begun.
        work->state = outcome ? complete : work->cancel.stop_requested() && !work->finishing ? cancelled : failed;
        work->message = outcome ? *outcome : outcome.error().text;
        if (!outcome && outcome.error().code == file_code) work->file = valid_utf8(outcome.error().about);
    }
    shell.emit(work_event);
    return outcome;
}

}
