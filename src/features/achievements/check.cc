/*
 * Reads the save files of registered games that have a reader and a place to look, measures their
 * goals and writes newly reached achievements to the journal. A pass takes snapshots under the
 * library lock, reads files without it and takes the lock again to publish. `is_checking` keeps
 * passes apart, and comparing `sources` shows whether a folder was changed meanwhile. The watching
 * loop repeats this and leaves telling the account to a thread of its own.
 */
#include "achievements/check.h"
#include "achievements/progress.h"
#include "achievements/save_search.h"
#include "base/clock.h"
#include "base/workers.h"
#include "catalogue/achievements.h"
#include "library/document.h"
#include <algorithm>
#include <fmt/format.h>

namespace achievements {

using namespace catalogue;

namespace {

using files::Path;
using save_formats::ProgressReading, save_formats::Readings;

struct UnlockCandidate {
    std::string game, achievement;
    Unlock unlock;
};

// One look at all saves, made without the library lock. Nobody else looks until it is over, however it ends.
class Pass {
public:
    explicit Pass(Store& store);
    ~Pass();
    explicit operator bool() const { return journal != nullptr; }
    void look_at(const Series& series);
    void record();

private:
    GameProgressStatus look_at_saves(const Series& series, const Path* chosen, const library::Entry* entry);
    void look_for_unlocks(const Series& series, const SaveRead& save, const Readings& readings);

    Store& store;
    std::shared_ptr<const Journal> journal;                   // none: somebody else is looking
    std::shared_ptr<const library::Document> library;
    SaveReads reads;
    Statuses statuses;
    std::vector<UnlockCandidate> candidates;
};

Pass::Pass(Store& store) : store(store) {
    auto core = store.lock();
    // Leaves `journal` null, which makes the Pass false and its destructor do nothing, so the flag
    // of a pass under way is not cleared.
    if (!core || (*core)->progress->is_checking) return;
    State& progress = *(*core)->progress;
    library = (*core)->library->stored.share();
    reads = std::exchange(progress.reads, {});
    journal = progress.journal.share();
    progress.is_checking = true;
}

Pass::~Pass() {
    if (!journal) return;
    auto core = store.lock();
    if (!core) return;
    State& progress = *(*core)->progress;
    progress.is_checking = false;
    // set_progress_source clears the reads when it changes a folder. Putting back ones taken
    // before that would undo it, so they are dropped when the sources differ.
    if (progress.journal->sources == journal->sources) progress.reads = std::move(reads);
}

// Where one reader serves several games, only the readings of this one.
Readings keep_readings_for_game_version(Readings readings, const Adapter& adapter) {
    if (adapter.game_version) std::erase_if(readings, [&](const ProgressReading& reading) {
        const auto version = reading.find("gameVersion");
        // A reading that names no version is dropped too, as it cannot be told which game it is
        // of.
        return version == reading.end() || version->second != adapter.game_version;
    });
    return readings;
}

void measure_goals(const Series& series, const Readings& readings, std::map<std::string, std::uint64_t>& progress) {
    for (auto& [id, title, description, rule, spoiler] : series.achievements) {
        // Creates the entry at 0, so a goal without a matching reading is listed as well. The map
        // is shared by all saves of the game: rule values of 3, 7 and 5 leave 7.
        std::uint64_t& best = progress[id];
        for (auto& reading : readings)
            if (const auto value = reading.find(rule.metric); value != reading.end())
                best = std::max(best, rule_value(rule, value->second));
    }
}

void Pass::look_for_unlocks(const Series& series, const SaveRead& save, const Readings& readings) {
    for (auto& [id, title, description, rule, spoiler] : series.achievements) {
        const bool is_reached = std::ranges::any_of(readings, [&](const ProgressReading& reading) {
            const auto value = reading.find(rule.metric);
            return value != reading.end() && rule_satisfied(rule, value->second);
        });
        // Two saves can both reach the same goal and add it twice; record keeps the first.
        if (is_reached)
            candidates.push_back(
                {series.game_id, id, {now_unix_ms(), series.adapter->id, series.adapter->version, save.sha256}});
    }
}

GameProgressStatus Pass::look_at_saves(const Series& series, const Path* chosen, const library::Entry* entry) {
    // A set, so a path found through two folders is read and counted once.
    std::set<Path> saves;
    for (auto& folder : save_folders_for_game(series.game_id, chosen, entry))
        find_saves(folder, series.adapter->patterns, saves);
    GameProgressStatus status{.checked_at = now_unix_ms(), .files_found = saves.size()};
    for (auto& path : saves) {
        const auto save = read_found_save(path, series.adapter->id, reads);
        const auto readings = save ? keep_readings_for_game_version(*(*save)->readings, *series.adapter) : Readings();
        if (readings.empty()) {
            // Keeps the first reason only. It stays when no save is valid, and a single valid one
            // replaces it below: three files with one readable give "Tracking 1 readable save
            // file."
            if (status.message.empty())
                status.message = save ? "This save does not contain progress for the selected game." : save.error().text;
            continue;
        }
        ++status.valid_files;
        measure_goals(series, readings, status.goal_progress);
        look_for_unlocks(series, **save, readings);
    }
    if (status.valid_files)
        status.message = fmt::format("Tracking {} readable save file{}.", status.valid_files,
                                     status.valid_files == 1 ? "" : "s");
    else if (saves.empty())
        status.message = "Waiting for this game's save files. Choose its save folder if it uses another location.";
    return status;
}

void Pass::look_at(const Series& series) {
    if (!series.has_reader()) return;
    const auto source = journal->sources.find(series.game_id);
    const auto entry = library->entries.find(series.game_id);
    const library::Entry* installed = entry == library->entries.end() ? nullptr : entry->second.get();
    std::optional<Path> chosen;
    if (source != journal->sources.end()) chosen = present_save_folder(source->second, installed);
    // With neither a folder nor an installed game there is no status at all. From here on
    // `installed` is set whenever `chosen` is not, which the next test relies on when it reads
    // `installed->now`.
    if (!chosen && !installed) return;
    GameProgressStatus& status = statuses[series.game_id];
    if (series.adapter->requires_binding && !chosen && !installed->now.managed) {
        status.checked_at = now_unix_ms();
        status.message = "Bind this game's own save folder. "
                         "This shared engine format does not include a game-identity header.";
        return;
    }
    status = look_at_saves(series, chosen ? &*chosen : nullptr, installed);
    // Set last, because the assignment above replaces the whole status.
    status.source = chosen;
}

void Pass::record() {
    auto core = store.lock();
    if (!core) return;
    State& progress = *(*core)->progress;
    if (progress.journal->sources != journal->sources) return;                   // the next pass looks in the new folders
    // Compared with the journal as it is now, not with the snapshot, so an unlock already written
    // keeps its time and save.
    std::erase_if(candidates, [&](const UnlockCandidate& one) {
        const auto game = progress.journal->unlocked.find(one.game);
        return game != progress.journal->unlocked.end() && game->second.contains(one.achievement);
    });
    progress.failure.reset();
    // The journal is changed only when something new was reached. A failed write is kept as text,
    // and the statuses are published all the same.
    if (!candidates.empty()) {
        const auto written = progress.journal.change([&](Journal& next) {
            for (auto& [game, achievement, unlock] : candidates) next.unlocked[game].try_emplace(achievement, unlock);
        });
        if (!written) progress.failure = written.error().text;
    }
    progress.statuses = std::make_shared<const Statuses>(std::move(statuses));
}

}

void run_progress_check(Store& store, std::stop_token stop) {
    Pass pass(store);
    if (!pass) return;
    for (const Series& series : achievement_registry().series) {
        // Ends without record, so a half-made pass publishes nothing; the destructor still frees
        // the way for the next.
        if (stop.stop_requested()) return;
        pass.look_at(series);
    }
    pass.record();
}

void watch_progress(Store& store, net::Client& client, std::stop_token stop) {
    constexpr std::chrono::seconds between_looks(5);
    Bell never, looked;
    // Declared after the bells, so it is destroyed before `looked`, on which its thread waits. The
    // thread is separate because telling the account waits for the network.
    Worker account;
    account.keep("tolvu-achieved", [&](std::stop_token ended) {
        while (looked.wait(ended, between_looks)) sync_automatic_achievements(store, client);
    });
    do {
        // An exception ends only this pass: unwinding destroys the Pass, which clears
        // `is_checking`, and the loop goes on.
        try {
            run_progress_check(store, stop);
        } catch (const std::exception&) {}                    // such as a save that is too much for the memory now
        looked.ring();
    } while (never.wait(stop, between_looks));
}

Result<> set_progress_source(Store& store, const std::string& game, const std::optional<Path>& folder) {
    Path source;
    if (folder) {
        // The folder is examined before the lock is taken, so a slow disk does not hold up the
        // library.
        const auto kind = files::kind_of(*folder);
        if (kind == files::Kind::missing || kind == files::Kind::unreadable)
            return fail("Choose a readable local save folder.");
        if (kind != files::Kind::folder) return fail("Choose a regular local save folder, rather than a link.");
        std::error_code failure;
        source = std::filesystem::canonical(*folder, failure);
        if (failure) return fail("Could not resolve this save folder.");
    }
    auto core = TRY(store.lock());
    State& progress = *core->progress;
    TRY(progress.journal.change([&](Journal& next) {
        if (folder) next.sources[game] = source;
        else next.sources.erase(game);
    }));
    // A pass under way holds the reads it took, and drops them itself once it sees other sources.
    progress.reads.clear();
    return {};
}

}
