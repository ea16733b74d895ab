#pragma once
#include "library/document.h"

// Which installed release of a game counts: a new one, an earlier one again, or none any more. Files are only looked
// at.
namespace library {

// The installed version takes the place of the current one, which is retained. What the player set for the game stays.
// `left_by_repair` are earlier versions in which files of his had to stay. A game that was uninstalled starts as he had
// set it; but a copy of his own that was `taken_over` as usual, with the arguments by which it finds its settings.
Result<> record_managed_installation(State& state, const std::string& game, const std::string& title,
                                     InstalledVersion installed, const std::vector<Path>& left_by_repair = {},
                                     const std::optional<std::vector<std::string>>& taken_over = {});
// The earlier versions that leave the library when the next one is recorded.
std::vector<InstalledVersion> versions_to_forget(const Entry& entry, const InstalledVersion& next);
// The newest retained version that is another one, or has other files of the player's.
const InstalledVersion* version_to_go_back_to(const ManagedInstallation& installed);
Result<> rollback_game(State& state, std::string_view game);
// Remembers an installed game that leaves the library. What the player has in its folders stays there, and the next
// install takes it over, or a later one when its disk is away. Refused only while there may be no room for that.
Result<> remember_uninstalled_game(State& state, Entry entry);
// After that: of a game with a setup wizard, what the wizard built stays in the library.
Result<> release_managed_installation(State& state, std::string_view game);
// The game as it was remembered. Nothing when it is installed there after all.
std::shared_ptr<const UninstalledGame> uninstalled_game(const State& state, std::string_view game);
// All that can come back of the versions in these folders is in the game again. The rest stays where it is, and is
// remembered.
void settle_uninstalled_game(State& state, const std::string& game, const std::set<Path>& came_back);
void forget_uninstalled_game(State& state, const std::string& game);

}
