#pragma once
#include "files/files.h"

// Whose are the files among a game's mods? The launcher's are those that it installed, and what it remembers of them.
// Copies that it keeps of the player's own files are the player's.
namespace mod_folder {

// Whether it is the launcher's, whatever has become of it since.
bool is_own_file(const files::Path& file);
// The same where nobody has changed it, as the receipts prove: it may go, for it can be had again.
bool is_unchanged_own_file(const files::Path& file);

}
