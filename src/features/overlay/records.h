#pragma once
#include "json/table.h"
#include <optional>
#include <string>

namespace overlay {

enum class Shortcut : std::uint8_t { ctrl_shift_k, ctrl_shift_o, alt_shift_k };

struct Config {                                               // `game-overlay-v1.json`
    bool enabled = false;
    Shortcut shortcut = Shortcut::ctrl_shift_k;
    static const json::Record table;
};

// What the settings show.
struct Status {
    Config config;
    bool registered = false;                                  // the shortcut is ours now
    std::optional<std::string> error;                         // what last went wrong, for the player
    bool supported = true;
    bool awaiting_window = false;                             // the next press attaches the window in front
    std::optional<std::string> attached_window;               // its title
    static const json::Record table;
};

// A note that the player pins above a game. What its parts mean is up to the pages.
struct Panel {
    std::string game_id, title, body;
    json::Value timer;
    std::uint8_t opacity = 0;                                 // percent
    static const json::Record table;
};

// What its window shows.
struct PanelSnapshot {
    Panel panel;
    bool arranging = false;                                   // the player may move it
    static const json::Record table;
};

struct Playing {
    std::string game_id, title;
    std::uint64_t seconds = 0;
    bool attached = false;                                    // by the player: not a game that the launcher knows
    bool launched = false;                                    // by us: the keys for captures work in it
    static const json::Record table;
};

// What the overlay's page shows.
struct Context {
    std::optional<Playing> playing;
    Shortcut shortcut = Shortcut::ctrl_shift_k;
    bool preview = false;                                     // opened without a game
    bool ended = false;
    static const json::Record table;
};

}

template <>
inline constexpr json::Spelling json::names<overlay::Shortcut>[] = {"ctrl-shift-k", "ctrl-shift-o", "alt-shift-k"};
