#pragma once
#include "files/files.h"
#include "json/table.h"

// Files on the desktop and in the menu that start a game. Each names a token only; which game that is stands in
// `game-shortcuts-v1.json`, and without its record there a shortcut starts nothing any more.
namespace library {

using files::Path;

enum class ShortcutLocation : std::uint8_t { desktop, start_menu };
enum class ShortcutAction : std::uint8_t { create, remove, forget };
enum class ShortcutStatus : std::uint8_t {
    absent, ready, missing,
    changed                                                   // by somebody else: it is not touched any more
};
using ShortcutStatuses = std::map<ShortcutLocation, ShortcutStatus>;

Result<ShortcutStatuses> shortcut_statuses(const Path& data_folder, const std::string& game);
Result<Path> shortcut_folder(ShortcutLocation location);
// One that is ready stays as it is. A new one is first written to `temporary`, in the same folder.
Result<> create_shortcut(const Path& data_folder, const std::string& game, std::string_view title,
                         ShortcutLocation location, const Path& temporary);
// Forgets the shortcut; with `file`, deletes it first.
Result<> remove_shortcut(const Path& data_folder, const std::string& game, ShortcutLocation location, bool file);

// Takes all of a game away that left the library. What somebody changed stays where it is, and starts nothing any more.
void drop_shortcuts(const Path& data_folder, const std::string& game);

Result<std::string> game_of_shortcut(const Path& data_folder, const Uuid& token);

}

template <> inline constexpr json::Spelling json::names<library::ShortcutLocation>[] = {"desktop", "start-menu"};
template <> inline constexpr json::Spelling json::names<library::ShortcutAction>[] = {"create", "remove", "forget"};
template <> inline constexpr json::Spelling json::names<library::ShortcutStatus>[] =
    {"absent", "ready", "missing", "changed"};
