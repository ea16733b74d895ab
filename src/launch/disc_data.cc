/*
 * Looks, before a start, whether the files that certain games need from the player's own disc are
 * in place, and otherwise fails with instructions for that game. Each check pairs a game's id with
 * the setup it was written for, since a player's own arguments or folder may point to data
 * elsewhere. Paths are resolved part by part without regard to case, and nothing on the disk is
 * changed.
 */
#include "launch/disc_data.h"
#include "base/text.h"
#include <algorithm>

namespace launch {
namespace {

using files::Path;

// The first in the folder that fits, or nothing; also nothing when the folder cannot be read.
Path first_in(const Path& folder, const auto& fits) {
    files::Failure failure;
    // With an error code given, neither opening nor advancing throws; on failure the iterator
    // becomes the end and the loop stops.
    for (std::filesystem::directory_iterator entry(folder, failure), end; entry != end; entry.increment(failure))
        if (fits(*entry)) return entry->path();
    return {};
}

// The game finds its files whatever the case of their names, and so does this.
Path find(Path folder, const Path& inside) {
    // For "game/default.xex" this finds "Game/DEFAULT.XEX" too. If two names differ only in case,
    // the one that the directory lists first is taken.
    for (auto& part : inside) {
        const Path found = first_in(folder, [&](auto& entry) {
            return same_ignoring_ascii_case(entry.path().filename().native(), part.native());
        });
        // A part that isn't there is added as written, so the path stays whole and the later test
        // for a file or folder simply says no.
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
    return !first_in(folder, [](auto& entry) {
        files::Failure failure;
        // The extension is lowered first, so ".ISO" counts, while a folder with such a name
        // doesn't.
        return ascii_lower(entry.path().extension().native()) == ".iso" && entry.is_regular_file(failure);
    }).empty();
}

}

// An id without a check here passes. `entry` holds what was set for the game, `command` what will
// really be run, and some checks need the one and some the other.
Result<> check_disc_data(const library::Entry& entry, const platform::Command& command) {
    static const std::vector<std::string> fear_arguments =
        {"--game_data_root", "assets", "--user_data_root", "user", "--cache_root", "cache"};
    const std::string& game = entry.game_id;
    const Path program_folder = command.program.parent_path();
    // The player has changed neither arguments nor working folder, so the data is expected beside
    // the program.
    const bool is_plain = entry.arguments.empty() && !entry.working_directory;
    const bool has_settings = std::ranges::find(entry.arguments, "--settings") != entry.arguments.end();

    if (game == "pc-quorvel-openh3m" && is_plain &&
        !(has_file(program_folder, "game/default.xex") && has_folder(program_folder, "game/maps")))
        return fail("Open Manage files and choose Browse files. Extract Halo 3: ODST Multiplayer Disc (Disc 2) into "
                    "the game folder beside OpenH3M.exe. It must contain default.xex and the maps folder.");
    if (game == "pc-quarnetwill-ssx3-raradu" && !has_settings && !has_file(command.folder, "game_files/default.xbe"))
        return fail("Open Manage files and choose Browse files. Use your PAL/EU SSX 3 disc to prepare "
                    "game_files/default.xbe. Version 0.3.0 includes install_game.bat for this step.");
    if (game == "pc-quarnetwill-amped2-raradu" && !has_settings && !has_file(command.folder, "game_files/default.xbe"))
        return fail("Open Manage files and choose Browse files. Extract your PAL/EU Amped 2 Xbox disc so "
                    "game_files/default.xbe sits beside the other extracted game data.");
    // The arguments must be equal in number, order and text; one more or less and the check is
    // left out.
    if (game == "pc-lindquay-fear360-raradu" && command.arguments == fear_arguments &&
        !(has_file(command.folder, "assets/default.xex") && has_folder(command.folder, "assets/Game")))
        return fail("Open Manage files and choose Browse files. Follow README.txt to extract your F.E.A.R. Xbox 360 "
                    "disc using xdvdfs.py. Place default.xex and the Game folder directly in FEAR360/fear/assets.");
    // Either the extracted program or a disc image directly in the folder will do.
    if (game == "pc-pemberwick-sims1-raradu" && is_plain &&
        !(has_file(program_folder, "assets/default.xbe") || has_disc_image(find(program_folder, "assets"))))
        return fail("Open Manage files and choose Browse files. Place your USA Xbox disc ISO or its 14 extracted "
                    "root files (including default.xbe) in the assets folder beside Sims1.exe.");
    return {};
}

}
