#pragma once
#include "base/owned.h"
#include "library/records.h"
#include "store/document.h"

namespace library {

inline constexpr const char* add_or_install_first = "Add or install this game first.";

// What the library lock guards of the player's games. An entry never changes: a new one takes its place.
struct State {
    store::Document<Document> stored;
    // As they were, with what stayed of their files. Nothing while their list is out of reach: it stays as it is then.
    std::optional<store::Document<UninstalledGames>> uninstalled;

    const Entry* find(std::string_view game) const;           // nothing when the game is not in the library
    // The same, for work that goes on without the lock.
    std::shared_ptr<const Entry> share(std::string_view game) const;
    const ManagedInstallation* installation(std::string_view game) const;        // that the launcher made, if any
};

// Whether any game of the library but `leaving` needs something in the folder: an installed version, a program, a working
// folder, or what its launch arguments name.
bool is_named(const State& state, const files::Path& folder, std::string_view leaving = {});
// Whether a game that left the library had a version there. What the player has in it comes back with the game.
bool is_remembered(const State& state, const files::Path& folder);

Result<Owned<State>> load_local_library(const files::Path& data_folder);

// Stores the entry in the place of the game's old one. Like every change here, it changes nothing when it fails.
Result<> put_library_entry(State& state, Entry entry);
// Adds the games that are not there yet, and answers how many these are. Those for which there was room stay when the
// library is full.
Result<std::size_t> add_library_entries(State& state, std::span<const std::shared_ptr<const Entry>> entries);
// Forgets the game; its files stay. A game that is not there is no failure.
Result<> remove_game(State& state, std::string_view game);

bool are_launch_arguments(const std::vector<std::string>& words);
// Whether the entries are written the same way.
bool entries_equal(const Entry& a, const Entry& b);

}
