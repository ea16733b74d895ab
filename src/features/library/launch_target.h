#pragma once
#include "library/document.h"

// What Play starts for a game, and how, as the player decides it.
namespace library {

// Adds the checked program to the library, or puts it in the place of what the game started so far.
Result<> import_executable(State& state, const std::string& game, std::string_view title, files::Executable program);

// The words are the player's own, or come with data that he chose.
void set_arguments(Entry& entry, std::vector<std::string> arguments);
// Another program may take the place of the entry's: what a library backup said of that one goes with it.
void keep_merged_for(const std::string& sha256, Entry& entry);
// How the game starts as the launcher installs it.
std::vector<std::string> default_arguments(std::string_view game);
Result<> save_launch_options(State& state, std::string_view game, std::string_view arguments,
                             std::string_view version_label);
Result<> set_working_directory(State& state, std::string_view game,
                               const std::optional<Path>& folder); // none: the usual one

// Of a game that its own wizard builds, both can be started.
Result<> select_setup_target(State& state, std::string_view game, bool wizard);
Result<> swap_setup_targets(Entry& entry);

}
