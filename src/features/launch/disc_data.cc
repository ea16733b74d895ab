/*
 * Decides whether a game that needs the player's disc data may start. check_disc_data looks the
 * game up in a fixed table, whose rows hold one function that says if the check applies to this
 * start and one that looks for the data. Both get their facts from outside: the library entry and
 * the finished command, whose folder is the base for the searches. A game without a row passes,
 * and a failed check answers with the row's instructions for the player.
 */
#include "launch/disc_data.h"
#include "base/text.h"
#include <algorithm>
#include <fmt/format.h>

namespace launch {
namespace {

using files::Path;

// The first in the folder that fits, or nothing; also nothing when the folder cannot be read.
Path first_in(const Path& folder, const auto& fits) {
    // An iterator that cannot open the folder or cannot advance becomes equal to the end, so
    // errors finish the loop instead of throwing.
    files::Failure failure;
    for (std::filesystem::directory_iterator entry(folder, failure), end; entry != end; entry.increment(failure))
        if (fits(*entry)) return entry->path();
    return {};
}

// The game finds its files whatever the case of their names, and so does this.
Path find(Path folder, const Path& inside) {
    // Resolves one part at a time against what is on disk: "assets/Game" finds "ASSETS/game". A
    // part without a match is appended as it was given, so the result is a path that does not
    // exist and the callers' checks answer false.
    for (auto& part : inside) {
        const Path found = first_in(folder, [&](auto& entry) {
            return same_ignoring_ascii_case(entry.path().filename().native(), part.native());
        });
        folder = found.empty() ? folder / part : found;
    }
    return folder;
}

bool has_file(const Path& folder, const Path& inside) {
    files::Failure failure;
    return std::filesystem::is_regular_file(find(folder, inside), failure);
}

bool has_folder(const Path& folder, const Path& inside) {
    files::Failure failure;
    return std::filesystem::is_directory(find(folder, inside), failure);
}

bool has_disc_image(const Path& folder) {
    // The extension alone decides, in either case, and a folder named "disc.iso" does not count.
    return !first_in(folder, [](auto& entry) {
        files::Failure failure;
        return ascii_lower(entry.path().extension().native()) == ".iso" && entry.is_regular_file(failure);
    }).empty();
}

// ---- players who start a game in their own way know where their data is

using Arguments = std::vector<std::string>;

bool starts_plainly(const library::Entry& entry, const Arguments&) {
    return entry.now.arguments.empty() && !entry.now.working_directory;
}
// Looks for "--settings" as an argument of its own among those of the entry, not those of the
// finished command.
bool names_no_settings(const library::Entry& entry, const Arguments&) {
    return std::ranges::find(entry.now.arguments, "--settings") == entry.now.arguments.end();
}
// Compares the command's whole list, order included. One more argument, or another folder, and the
// check does not apply.
bool has_first_arguments(const library::Entry&, const Arguments& all) {
    return all == Arguments{"--game_data_root", "assets", "--user_data_root", "user", "--cache_root", "cache"};
}

struct DiscGame {
    std::string_view game;
    // Whether the check applies to this start; has_data is not asked otherwise.
    bool (*needs_data)(const library::Entry&, const Arguments& all);
    bool (*has_data)(const Path& folder);                     // in which it works
    const char* told;
};
constexpr DiscGame disc_games[] = {
    {"pc-quorvel-openh3m", starts_plainly,
     [](const Path& folder) { return has_file(folder, "game/default.xex") && has_folder(folder, "game/maps"); },
     "Extract Halo 3: ODST Multiplayer Disc (Disc 2) into the game folder beside OpenH3M.exe. It must contain "
     "default.xex and the maps folder."},
    {"pc-quarnetwill-ssx3-raradu", names_no_settings,
     [](const Path& folder) { return has_file(folder, "game_files/default.xbe"); },
     "Use your PAL/EU SSX 3 disc to prepare game_files/default.xbe. Version 0.3.0 includes install_game.bat for this "
     "step."},
    {"pc-quarnetwill-amped2-raradu", names_no_settings,
     [](const Path& folder) { return has_file(folder, "game_files/default.xbe"); },
     "Extract your PAL/EU Amped 2 Xbox disc so game_files/default.xbe sits beside the other extracted game data."},
    {"pc-lindquay-fear360-raradu", has_first_arguments,
     [](const Path& folder) { return has_file(folder, "assets/default.xex") && has_folder(folder, "assets/Game"); },
     "Follow README.txt to extract your F.E.A.R. Xbox 360 disc using xdvdfs.py. Place default.xex and the Game folder "
     "directly in FEAR360/fear/assets."},
    {"pc-pemberwick-sims1-raradu", starts_plainly,
     [](const Path& folder) {
         // Either form will do: the extracted program, or an image lying directly in the assets
         // folder.
         return has_file(folder, "assets/default.xbe") || has_disc_image(find(folder, "assets"));
     },
     "Place your USA Xbox disc ISO or its 14 extracted root files (including default.xbe) in the assets folder beside "
     "Sims1.exe."},
};

}

Result<> check_disc_data(const library::Entry& entry, const platform::Command& command) {
    // The conditions are tried in this order, so the disk is searched only for a listed game that
    // is started in the usual way.
    const auto* disc = std::ranges::find(disc_games, entry.game_id, &DiscGame::game);
    if (disc == std::end(disc_games) || !disc->needs_data(entry, command.arguments) || disc->has_data(command.folder))
        return {};
    return fail(fmt::format("Open Manage files and choose Browse files. {}", disc->told));
}

}
