#pragma once
#include "downloads/packages.h"
#include "files/installed_files.h"

// What a player made in a game's folder moves with him to the next version.
namespace downloads {

// A version of a game on the disk, with the files that its package brought.
struct GameFiles {
    const Path &root, &executable;
    std::span<const OwnedFile> files;
    bool only_adds = false;                                   // what the versions before it have stays, older or not
    bool may_stay = false;                                    // what cannot be copied is left there, and refuses nothing
    bool keeps_changed = false;                               // files of the package too: nobody can go back to this copy
    bool keeps_apart = false;                                 // nothing of it comes into a folder where he has files
    Path version_note = {};                                   // tells the game its release: an old one never replaces it
};

struct Carried {
    struct Version { Path root; files::InstalledListing found; bool may_stay; };
    std::vector<Version> from;                                // as they were
    bool is_whole = true;                                     // nothing stayed of what the player has there
    bool may_bring_more = false;                              // there was no room, or something could not be read
    std::vector<Path> keep_replaced;                          // versions with the only copy of what it replaced
};

// Where the new version has what was changed of the files that it replaced: beside its program, by the old version's
// folder, and with an ending by which no game takes it for one of its own.
inline constexpr const char *replaced_files = "repair-backups", *replaced_ending = ".tolvu-backup";

// Copies into the new version, which is still being staged, the files that did not come with the old ones, and settings
// that were changed. Of a file that several have, the newest counts; but mods that the launcher installed come from the
// first version alone. What stays behind are files of those that only add, and where it may stay. `progress` is told of
// the bytes.
Result<Carried> carry_user_files(const std::vector<GameFiles>& old, const GameFiles& next,
                                 const archive::Progress& progress = {});

// Asked right before the new version counts: what somebody wrote since into an old one would be torn, or missing.
Result<> ensure_unchanged(const Carried& carried);
inline constexpr const char* written_since = "written_since"; // the refusal's code

// A date ahead of the clock: it was written under a wrong one, and makes a file no newer than others.
bool lies_ahead(std::filesystem::file_time_type date);

// With such endings only saves are written, in any game.
bool has_save_ending(const Path& path);
// Settings or a save, by its name.
bool is_settings_file(const Path& path);

}
