#pragma once
#include "base/background.h"
#include "core/core.h"
#include "launch/state.h"
#include "shell/shell.h"

// Games that play from the player's own disc: a program that came with their engine makes the data out of the disc's
// image, on this computer.
namespace launch {

using files::Path;

bool needs_disc_image(std::string_view game);
// Whether the game has such a program, before the player is asked for an image.
Result<> check_preparable(const Core& core, std::string_view game);
// Answers the program's number, and looks after it in the background.
Result<std::uint32_t> start_preparation(Store& store, shell::Shell& shell, Background& background,
                                        const std::string& game, const Path& disc_image);
Result<> cancel_preparation(Core& core, std::string game);

// How the making of a game's data stands, or how it ended.
struct PreparationStatus {
    enum class Kind : std::uint8_t { preparing, complete, failed };
    std::string game_id;
    Kind status = Kind::preparing;
    std::uint64_t seconds = 0;
    std::string message;
    static const json::Record table;
};
// How the last one of each game ended, then those that run.
std::vector<PreparationStatus> preparations(const Core& core);

// Pages read what a game's program said last by the address "/setup-logs/GAME".
inline constexpr std::string_view setup_log_addresses = "/setup-logs/";
shell::MediaAnswer show_setup_log(Store& store, std::string_view address);

}

template <>
inline constexpr json::Spelling json::names<launch::PreparationStatus::Kind>[] = {"preparing", "complete", "failed"};
