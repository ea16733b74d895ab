#pragma once
#include "files/known_paths.h"
#include "files/version_folders.h"
#include "marketplace/previews/records.h"

// Which of the files that an earlier preview has are the player's saves, and where a newer one looks for them.
namespace previews {

// The two, both installed and as the service knows them.
struct SaveRoad {
    Path from, to;                                            // their files
    Installation earlier, newer;
    files::VersionFolders folders;                            // in which both have the same
    files::KnownPaths names;                                  // what lies in the newer one, then what it came with
};
Result<SaveRoad> open_save_road(const Path& data_folder, const Target& target, const Release& source);

// What there is to carry over, sorted by path. Changes nothing.
Result<std::vector<Save>> find_saves(const SaveRoad& road, const files::GoOn& go_on);

// By its name and folders.
bool is_save(const Path& file);
// A save beside the program stays beside it, where the newer preview has its program elsewhere. Folders and files that
// are there are named as they are spelled there: the game looks for them so.
std::string destination_of(const SaveRoad& road, const Path& save);
// Whether it can go there. A save that the newer preview came with makes way, unless the player has used it already.
Result<SaveState> state_of(const SaveRoad& road, const std::string& destination, const files::GoOn& go_on);
// Whether the earlier preview came with it, and the player changed nothing.
bool is_untouched(const SaveRoad& road, const std::string& save, const std::string& sha256);
// Programs and scripts are no saves, whatever their names.
bool is_program(const files::File& file);

inline constexpr std::uint64_t largest_save = 64 * 1'048'576;
inline constexpr std::size_t most_saves = 128;
inline constexpr char save_changed[] = "A selected save changed. Review the files again before copying.";

}
