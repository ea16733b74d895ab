#pragma once
#include "platform/processes.h"
#include <memory>

struct Core;

namespace launch {

// What another feature does for a game from its start to its end. Called while the library lock is held.
class Follower {
public:
    virtual ~Follower() = default;
    // How long it has been played by now: about once a second, and for the last time when the game or the launcher ends.
    virtual void played(Core&, std::uint64_t /*seconds*/, bool /*is_last*/) {}
    virtual void ended(Core&, std::optional<int> /*exit_code*/) {}
    virtual std::optional<std::string> failure() const { return std::nullopt; }  // that the player has to know
};

// Whose private preview it is. Only he may stop it, and it ends with the launcher.
struct PreviewOwner {
    std::string account_key;
    std::uint64_t identity = 0;                               // of the sign-in, as `account::Sessions` counts them
};

// One start of a game. Each step of Play adds to it, and the game keeps it while it runs.
struct Launch {
    enum class Kind : std::uint8_t {
        game,
        setup,                                                // makes the game that is played later
        web_game,
        web_page,                                             // in the gaming browser, or a web game without a trace
        preview
    };
    Kind kind = Kind::game;
    platform::Command command;
    std::vector<std::string> engine_arguments;                // behind all others
    std::vector<std::shared_ptr<Follower>> followers;         // none of them may be missing
    std::optional<PreviewOwner> owner;                        // of a preview

    bool counts_time() const { return kind == Kind::game || kind == Kind::web_game; }    // towards the player's history
    bool is_preview() const { return kind == Kind::preview; }
    bool is_in_browser() const { return kind == Kind::web_game || kind == Kind::web_page; }
    void add(std::shared_ptr<Follower> follower) { if (follower) followers.push_back(std::move(follower)); }
};

}
