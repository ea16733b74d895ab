#pragma once
#include "downloads/user_files.h"

// Taking over a game that the player installed by himself.
namespace downloads {

// The folder that he chose, in its canonical form.
Result<Path> existing_game_folder(const Path& chosen);

// Proves that the folder has the very package that was staged, but for settings, and brings what else is in it into the
// staging folder. The chosen folder is only read.
Result<Carried> adopt_existing_folder(const Path& chosen, const Path& payload, const StagedInstall& staged,
                                      const archive::Progress& progress = {});

}
