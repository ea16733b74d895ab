/*
 * Finds the known game files in a folder whatever their case, and works out which resources an
 * engine offers from its stated version and the folders beside its program. The two checks are
 * independent of each other and only look at the disk. Each refuses with a message for the player
 * rather than return a partial answer.
 */
#include "engines/openmw/engine.h"
#include "base/text.h"
#include "files/ordinary_file.h"
#include "mod_formats/version.h"
#include <algorithm>
#include <map>

namespace engines::openmw {
namespace {

constexpr std::size_t most_entries = 4'096;

// Systems list a folder in any order, and where two archives have the same file the engine takes that of the later one.
constexpr std::string_view game_files[] = {"morrowind.esm", "tribunal.esm", "bloodmoon.esm",
                                           "morrowind.bsa", "tribunal.bsa", "bloodmoon.bsa"};

}

Result<GameData> scan_game_data(const Path& folder) {
    if (files::kind_of(folder) != files::Kind::folder) return fail("Choose your Morrowind Data Files folder first.");
    // The keys point into `game_files`, so the map sorts by position in that array. If the disk
    // lists Bloodmoon.esm before Morrowind.esm, Morrowind.esm still comes first.
    std::map<const std::string_view*, std::string> found;
    files::Failure failure;
    std::size_t count = 0;
    for (std::filesystem::directory_iterator entry(folder, failure), end; entry != end; entry.increment(failure)) {
        if (++count > most_entries) return fail("The original data folder contains too many entries.");
        const std::string name = entry->path().filename();
        const auto* known = std::ranges::find(game_files, ascii_lower(name));
        if (known == std::end(game_files)) continue;
        // Opened only to learn that it is an ordinary file that can be read; the handle is dropped
        // at once.
        TRY(files::open_ordinary_file(entry->path()));
        found[known] = name;
    }
    // A failed start or step also ends the loop, so only this check tells an unreadable folder
    // from one read to its end.
    if (failure) return fail("Original game data is unavailable.");
    // The array stands for a pointer to its first element, so this asks for "morrowind.esm", the
    // only file that is required.
    if (!found.contains(game_files))
        return fail("This folder does not contain Morrowind.esm. Choose your installed game's Data Files folder.");
    GameData data;
    for (auto& [known, name] : found) (known->ends_with("esm") ? data.masters : data.archives).push_back(name);
    return data;
}

Result<Engine> check_engine(const Path& program, std::string_view version_text, platform::Runner runner) {
    const auto version = mod_formats::parse_version_triple(version_text);
    const auto unverified = fail("This profile needs OpenMW 0.48 or later. For an imported engine, set its verified "
                                 "version in launch options first.");
    if (!version || *version < mod_formats::Version{0, 48}) return unverified;
    if (!program.has_parent_path()) return fail("OpenMW engine folder unavailable.");
    Engine engine{program.parent_path() / "resources", {}, std::move(runner)};
    // The player's word for the version outlives an update of the program.
    const bool is_newer = files::kind_of(engine.resources / "vfs-mw") != files::Kind::missing;
    // A "vfs-mw" folder beside a stated 0.48 shows that the statement is out of date, so the
    // player has to set the version again.
    if (is_newer && *version < mod_formats::Version{0, 49}) return unverified;
    if (!files::open_ordinary_file(engine.resources / "vfs/builtin.omwscripts"))
        return fail("The OpenMW built-in resources are unavailable. Repair the engine installation first.");
    // Here `morrowind_resources` stays empty, which makes `needs_builtin_scripts()` true.
    if (*version < mod_formats::Version{0, 49}) return engine;
    const Path morrowind = engine.resources / "vfs-mw";
    if (files::leads_through_link(morrowind) || files::kind_of(morrowind) != files::Kind::folder)
        return fail("The OpenMW Morrowind resources are unavailable. Repair the engine installation first.");
    engine.morrowind_resources = morrowind;
    return engine;
}

}
