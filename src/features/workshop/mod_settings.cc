/*
 * Reads and writes the game's mod settings and the launcher's undo history, each within its own
 * size limit. A missing file is no error but nothing, or an empty history, and a write replaces
 * the whole file by way of a temporary one. Whoever writes the settings first takes
 * `keep_game_closed` and holds its answer until the writing is done.
 */
#include "workshop/mod_settings.h"
#include "base/text.h"
#include "json/read.h"
#include "platform/processes.h"
#include "workshop/mods_change.h"

namespace workshop {

constinit const json::Record Undo::table = {"Undo", json::strict, {
    json::required("before", &Undo::before),
    json::required("after", &Undo::after)}};

namespace {

constexpr std::uint64_t largest_history = 2'097'152;

Result<std::optional<std::string>> read_bounded(const Path& file, std::uint64_t limit) {
    if (files::kind_of(file) == files::Kind::missing) return std::nullopt;
    auto content = files::read_whole(file, limit);
    if (!content) return fail(settings_unreadable);
    return content;
}

Result<> write_bounded(const Path& file, std::string_view content, std::uint64_t limit) {
    const Path temporary = Path(file) += ".tmp";              // what a kill leaves there is written over next time
    // `replace` answers with an error, so its negation means success. Content over the limit never
    // gets that far, and the file stays as it was.
    if (content.size() <= limit && !files::replace(file, content, temporary)) return {};
    (void)files::remove(temporary);
    return fail(settings_unsaved);
}

}

SettingsFiles settings_files(const Path& mods) {
    return {mods.parent_path() / "mods.json", mods.parent_path() / ".tolvu-workshop-order-v1.json"};
}

Result<UndoHistory> read_history(const Path& file) {
    const auto text = TRY(read_bounded(file, largest_history));
    if (!text) return UndoHistory();
    auto history = json::read<UndoHistory>(*text);
    // A longer history than `move` ever leaves is refused, not shortened.
    if (!history || history->size() > most_undos) return fail(settings_unreadable);
    return history;
}
Result<> write_history(const Path& file, const UndoHistory& history) {
    return write_bounded(file, json::compact(history), largest_history);
}

Result<std::optional<std::string>> read_settings(const Path& file) { return read_bounded(file, largest_settings); }
Result<> write_settings(const Path& file, std::string_view content) {
    return write_bounded(file, content, largest_settings);
}

Result<std::vector<std::string>> read_mod_ids(const json::Value& settings, std::string_view key) {
    std::vector<std::string> ids;
    const json::Value* member = settings.find(key);
    // A missing list means no mods, but one of another type or with an unfit id makes the whole
    // settings unreadable, so that no change is built on half of them.
    if (!member) return ids;
    const auto* list = std::get_if<json::Array>(member);
    if (!list) return fail(settings_unreadable);
    for (auto& item : *list) {
        const auto* id = std::get_if<std::string>(&item);
        if (!id || id->size() > 1'024 || !text_within(*id, 1, 1'024)) return fail(settings_unreadable);
        ids.push_back(*id);
    }
    return ids;
}

Result<std::unique_ptr<storage::BusyGame>> keep_game_closed(Store& store, const WorkshopGame& expected) {
    const auto is_running = platform::is_program_running(expected.executable.filename().native());
    // Not knowing whether the game runs is a refusal too, because a running game would overwrite
    // the new order when it ends.
    if (!is_running) return fail("Tolvu couldn’t confirm that Zelda 64 is closed.");
    return hold_game(store, game_id, [&](const Core& core) -> Result<> {
        // Two signs are asked: a running program with the executable's name, and the storage's own
        // note that the game is being played. Either one is enough to refuse.
        if (*is_running || storage::who_has_files(core, game_id) == storage::Busy::play)
            return fail("Close Zelda 64 before changing its load order.");
        if (same_installation(TRY(resolve_workshop_game(core)), expected)) return {};
        return fail("The Zelda 64 installation changed. Reopen the load order.");
    });
}

}
