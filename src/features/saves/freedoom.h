#pragma once
#include "core/core.h"

// The reviewed installs of Freedoom: only in their folders does the launcher read and write saves.
namespace saves {

using files::Path;

struct ReviewedInstall {
    std::string_view game, levels;
    const char* refusal;                                      // of every other install
};
inline constexpr ReviewedInstall freedoom_phase_1{
    "freedoom-1", "freedoom1.wad",
    "Cloud saves require the reviewed Freedoom Phase 1 install with its default launch options."};

inline constexpr ReviewedInstall freedoom_phase_2{
    "freedoom-2", "freedoom2.wad",
    "Save archives require the reviewed Freedoom Phase 2 install with its default launch options."};

// By its record in the library, or also by what its engine and levels contain now.
enum class Verify : bool { record, content };

// The folder with the engine, its levels and the saves.
Result<Path> locate_reviewed_install(const Core& core, const ReviewedInstall& wanted, Verify verify);
// The same for cloud saves, while the game could be played.
Result<Path> locate_freedoom_save_folder(const Core& core, Verify verify);

// Whether engine and levels are there, and no links.
bool install_files_are_ordinary(const Path& folder, std::string_view levels);

// Reads engine and levels before somebody has their content verified under the library lock: what did not change since
// is not read again.
void read_install_ahead(Store& store, const ReviewedInstall& wanted);

}
