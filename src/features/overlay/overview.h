#pragma once
#include "desktop_api/records.h"
#include "overlay/game_target.h"
#include <vector>

// What the overlay tells of a game: how far the player is, and what is new in it.
namespace overlay {

struct SaveProgress { std::uint64_t current = 0, target = 0; static const json::Record table; };
struct Achievement {
    std::string id;
    std::optional<std::string> title, description;
    bool spoiler = false, unlocked = false;
    std::optional<SaveProgress> save_progress;
    static const json::Record table;
};

struct Overview {
    struct PlanGame { std::string id, title; static const json::Record table; };
    struct Release { std::string name, tag, body, published_at; static const json::Record table; };

    std::vector<Achievement> achievements;
    std::string game_id;
    std::optional<PlanGame> plan_game;                        // friends may be told that it is played
    std::vector<desktop_api::Panel> plugin_panels;            // what the game itself tells
    std::optional<std::string> progress_message;
    std::optional<Release> release;
    std::string title;
    std::uint64_t unlocked = 0;
    static const json::Record table;
};
Overview game_overview(const Core& core, const GameTarget& game);

}
