#pragma once
#include "platform/processes.h"
#include <cstdlib>

// Windows programs start through another program, the runner. It is `wine`, unless `runner.json` in the configuration
// folder names one: {"command": ["/path/to/runner", "first argument"]}. The program's path and arguments follow. A
// script that hands them to Wine says so by "paths": "wine".
namespace platform {

struct Runner {
    enum class Paths : std::uint8_t { wine };

    std::vector<std::string> command = {"wine"};              // none: what the player named cannot be used
    std::optional<Paths> paths = {};                          // how its programs read them, unless its name tells

    static Runner find(const files::Path& configuration_folder);
    // Where its command sets a prefix for Wine, as in {"command": ["env", "WINEPREFIX=/games", "wine"]}, the launcher
    // looks for the games' own folders there too. For the program's start: it changes the environment.
    void adopt_prefix() const;
    // "Could not start the game.", with the code "no_runner", or "no_wine32" for a 32-bit program when Wine lacks what
    // those need.
    Result<Process> start(const Command& program) const;
    // One of our paths as its programs read it. For Wine's it needs a drive: without one they look on the drive of the
    // folder that they work in.
    std::string spell(const files::Path& path) const;
    files::Path wine() const;                                 // as it is called; empty when another program runs them
    static const json::Record table;
};

// Where Wine keeps its drives, when the variable WINEPREFIX says `named` or nothing.
files::Path wine_prefix(const char* named = std::getenv("WINEPREFIX"));

// A path as a Windows program was given it, as one of ours.
files::Path native_path(std::string text, const files::Path& prefix = wine_prefix());

// Whether a Windows program came with the system or with Wine: a command shell, say, but no game.
bool belongs_to_system(const files::Path& program);

// Where such programs find what belongs to their system. Absolute when it can be told.
files::Path windows_folder();

// Where they keep what belongs to the player. The variable of that name wins, as it does for them.
enum class WindowsFolder : std::uint8_t { profile, roaming_data, local_data };
files::Path windows_folder(WindowsFolder which);

}

template <> inline constexpr json::Spelling json::names<platform::Runner::Paths>[] = {"wine"};
