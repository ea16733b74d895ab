#pragma once
#include "json/table.h"
#include "json/value.h"
#include "storage/busy.h"
#include "workshop/game.h"

// The settings that the Workshop's game keeps of its mods, in `mods.json` beside their folder. The launcher changes
// only the order of the mods there.
namespace workshop {

inline constexpr char settings_unreadable[] =
    "Zelda 64’s mod settings could not be read safely. Open the game’s Mods menu and save its settings.";
inline constexpr char settings_unsaved[] =
    "Tolvu couldn’t save the load order. Check that the game is closed and the settings file is writable.";

inline constexpr std::uint64_t largest_settings = 262'144;    // bytes

struct SettingsFiles { Path settings, history; };
SettingsFiles settings_files(const Path& mods);

// What a change replaced, and the SHA-256 of what it wrote: it can be undone while that is what the file holds.
struct Undo {
    std::string before, after;
    static const json::Record table;
};
inline constexpr std::size_t most_undos = 2;
using UndoHistory = std::vector<Undo>;                        // the oldest first
Result<UndoHistory> read_history(const Path& file);
Result<> write_history(const Path& file, const UndoHistory& history);

// Nothing when the game never wrote it.
Result<std::optional<std::string>> read_settings(const Path& file);
Result<> write_settings(const Path& file, std::string_view content);

// "mod_order" or "enabled_mods": without it there are none.
Result<std::vector<std::string>> read_mod_ids(const json::Value& settings, std::string_view key);

// Before the settings are written. The game rewrites them when it ends, so it must not run, nor start until the answer
// is destroyed. It must be the one that was `expected`, too.
Result<std::unique_ptr<storage::BusyGame>> keep_game_closed(Store& store, const WorkshopGame& expected);

}
