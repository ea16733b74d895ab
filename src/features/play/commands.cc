/*
 * The commands by which pages start and stop games, choose a cartridge image and play a waiting
 * shortcut. The functions are thin: they look up what a request refers to, then hand over to
 * `play::play`, `play::play_cartridge` or `launch::stop_game`. The table at the end gives each its
 * name, the way it runs and who may call it.
 */
#include "launch/shortcut_requests.h"
#include "launch/tracking.h"
#include "library/document.h"
#include "library/shortcuts.h"
#include "overlay/overlay.h"
#include "play/cartridge.h"
#include "play/play.h"

using namespace commands;

namespace {

using account::Account;
using Text = std::string;

Result<std::uint32_t> launch_game(play::Player& player, std::stop_token stop, Text game) {
    return play::play(player, game, Account::PlayMode::online, stop);
}

Result<std::uint32_t> launch_offline_game(play::Player& player, std::stop_token stop, Text game) {
    return play::play(player, game, Account::PlayMode::offline, stop);
}

// It may ask its player something then, which the overlay above it would cover.
Result<> stop_game(Store& store, overlay::Overlay& overlay, Text game, std::optional<bool> now) {
    // The lock lasts just for this statement, so the store is free again when the overlay is asked
    // and closed.
    TRY(launch::stop_game(*TRY(store.lock()), game, now));
    const auto below = overlay.target().value_or(std::nullopt);
    // An overlay over another game stays open. A failure to close is ignored, as the request to
    // stop has already gone through.
    if (below && below->game_id == game) (void)overlay.close();
    return {};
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
    // The lock served to find the game behind the token; it is released before `play::play` begins
    // its own work with the player.
    core.release();
    return play::play(player, game, mode, stop);
}

// Nothing when none waits.
Result<std::optional<Outcome>> play_pending_library_shortcut(play::Player& player,
                                                             launch::ShortcutRequests& requests,
                                                             std::stop_token stop) {
    // Read before the request is taken, so a failure here leaves the shortcut waiting.
    const auto mode = TRY(player.account.shortcut_play_mode());
    const auto token = TRY(requests.take());
    if (!token) return std::nullopt;
    const auto played = play_shortcut(player, *token, mode, stop);
    // A start that failed is still a successful command, with the reason inside the outcome. Just
    // the two steps above, finding the mode and taking the request, can make the command itself
    // fail.
    return played ? Outcome() : Outcome{played.error().text};
}

Result<std::optional<std::uint32_t>> choose_game_cartridge(Store& store, shell::Shell& shell, Text game) {
    // Comes first, since the dialog takes its title and the allowed extensions from the port. A
    // game without one fails before the player is asked.
    const auto port = TRY(catalogue::cartridge_port(game));
    const auto rom =
        TRY(shell.pick({.title = std::string(port.prompt),
                        .filters = {{"Cartridge image", {port.extensions.begin(), port.extensions.end()}}},
                        .not_local = "Choose a local ROM file."}));
    // Nothing was picked: no error, and the game's arguments stay as they are.
    if (!rom) return std::nullopt;
    return play::play_cartridge(store, game, *rom);
}

// The same choice for one fixed game, so the page passes no id.
Result<std::optional<std::uint32_t>> choose_lamborghini_rom(Store& store, shell::Shell& shell) {
    return choose_game_cartridge(store, shell, "pc-tesmarik-automobililamborghini-raradu");
}

constexpr std::string_view choose_rom = "Choose your ROM from the main library.",
                           rom_interrupted = "ROM selection was interrupted.";

// The names after the run mode belong to the parameters that the page supplies, in their order;
// the store, the shell, the player and the stop token have none. `stop_game` is the one that runs
// `at_once`, the others as tasks that can be interrupted.
constexpr Command rows[] = {
    command<choose_game_cartridge>("choose_game_cartridge", Run::task, "gameId")
        .only("main", choose_rom).when_interrupted(rom_interrupted),
    command<choose_lamborghini_rom>("choose_lamborghini_rom", Run::task)
        .only("main", choose_rom).when_interrupted(rom_interrupted),
    command<launch_game>("launch_game", Run::task, "gameId").in_chat().when_interrupted(play::interrupted),
    command<launch_offline_game>("launch_offline_game", Run::task, "gameId")
        .with(Needs::offline_play).when_interrupted(play::interrupted),
    command<play_pending_library_shortcut>("play_pending_library_shortcut", Run::task)
        .with(Needs::play).when_interrupted(play::interrupted),
    command<stop_game>("stop_game", Run::at_once, "gameId", "now").in_chat(),
};

}

// A constant at namespace scope is private to its source file by default; declaring it `extern`
// first lets other files link to it.
extern const std::span<const Command> play_commands;
constinit const std::span<const Command> play_commands = rows;
