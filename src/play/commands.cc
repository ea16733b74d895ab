/*
 * Offers the commands that start games: online, offline, or from a shortcut that is waiting. All
 * three end in `play::play`, run as tasks and share its text for an interruption. The shortcut's
 * command first turns a token into a game, and hands a failed start back as an `Outcome` instead
 * of failing itself.
 */
#include "launch/shortcut_requests.h"
#include "library/document.h"
#include "library/shortcuts.h"
#include "play/play.h"

using namespace commands;

namespace {

using community::Account;
using Text = std::string;

Result<std::uint32_t> launch_game(play::Player& player, std::stop_token stop, Text game) {
    return play::play(player, game, Account::PlayMode::online, stop);
}

Result<std::uint32_t> launch_offline_game(play::Player& player, std::stop_token stop, Text game) {
    return play::play(player, game, Account::PlayMode::offline, stop);
}

// What became of a shortcut that the player used.
struct Outcome {
    // Empty when the game was started.
    std::optional<std::string> error;
    static const json::Record table;
};
constinit const json::Record Outcome::table = {"ShortcutOutcome", json::strict, {
    json::required("error", &Outcome::error)}};

Result<std::uint32_t> play_shortcut(const play::Player& player, const Uuid& token, Account::PlayMode mode,
                                    std::stop_token stop) {
    auto core = TRY(player.store.lock());
    const Text game = TRY(library::game_of_shortcut(core->data_folder, token));
    if (!core->library->find(game))
        return fail("The game for this Windows shortcut is no longer installed or linked. Add it to your library "
                    "to play.");
    // `play::play` locks the store itself, so the lock must be given back before the call.
    core.release();
    return play::play(player, game, mode, stop);
}

// Nothing when none waits.
Result<std::optional<Outcome>> play_pending_library_shortcut(play::Player& player,
                                                             launch::ShortcutRequests& requests,
                                                             std::stop_token stop) {
    // Asked before a request is taken: if the mode cannot be told, the command ends without having
    // touched the requests.
    const auto mode = TRY(player.account.shortcut_play_mode());
    const auto token = TRY(requests.take());
    if (!token) return std::nullopt;
    const auto played = play_shortcut(player, *token, mode, stop);
    // Only a failed start becomes an outcome; failures of the two steps above fail the command.
    return played ? Outcome() : Outcome{played.error().text};
}

constexpr Command rows[] = {
    command<launch_game>("launch_game", Run::task, "gameId").in_chat().when_interrupted(play::interrupted),
    command<launch_offline_game>("launch_offline_game", Run::task, "gameId")
        .with(Needs::offline_play).when_interrupted(play::interrupted),
    command<play_pending_library_shortcut>("play_pending_library_shortcut", Run::task)
        .with(Needs::play).when_interrupted(play::interrupted),
};

}

// A constant at namespace scope is private to its file unless declared `extern` first.
extern const std::span<const Command> play_commands;
constinit const std::span<const Command> play_commands = rows;
