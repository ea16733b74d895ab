/*
 * Gives tests a player with a game already installed, and short names for backing it up and
 * restoring it. Those commands ask for a path in a dialog, so `with_dialog` first tells the
 * launcher which one to choose.
 */
#pragma once
#include "support/player.h"
#include <fmt/format.h>

namespace fs = std::filesystem;

// A player who has the sample game, with a save.
struct Keeper : Player {
    const fs::path games = data() / "games/paper-boats", backup = home / "boats.tolvu-backup";
    const bool has_sample = install_sample();

    fs::path current() {
        // Accepts the first state that comes and takes its first entry, so the folder is the one
        // the launcher itself records.
        const auto now = wait_for([](auto&) { return true; });
        const json::Value& entry = now.find<json::Array>("entries")->at(0);
        return fs::path(*entry.find<std::string>("executable")).parent_path();
    }
    std::string with_dialog(const fs::path& chosen, std::string_view command, std::string_view arguments = "{}") {
        // Has to go out before the command. The path is put in unescaped, so it may hold no quote
        // or backslash.
        launcher->say(fmt::format(R"({{"dialog":"{}"}})", chosen.native()));
        return (*this)(command, arguments);
    }
    std::string back_up(const fs::path& to) {
        return with_dialog(to, "back_up_game_files", R"({"gameId":"paper-boats"})");
    }
    std::string take_along(const fs::path& to) {
        return with_dialog(to, "back_up_portable_game", R"({"gameId":"paper-boats"})");
    }
    std::string restore(const fs::path& from) { return with_dialog(from, "restore_game_files"); }
};

inline std::string save_in(const fs::path& folder) {
    return fs::exists(folder / "boats.sav") ? text_in(folder / "boats.sav") : "none";
}
