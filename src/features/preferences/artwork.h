#pragma once
#include "files/files.h"
#include "preferences/records.h"

// Pictures that the player puts in the place of a game's own. They lie in one folder, named after their content, so that
// the preferences only hold names and a picture is there once however many games show it.
namespace preferences {

// The picture as a PNG of the size that the launcher shows.
Result<std::string> prepare_artwork(const files::Path& picture, ArtworkKind role);
// Puts it into the folder and answers its name there.
Result<std::string> keep_artwork(const files::Path& folder, std::string_view png);
// Removes the pictures that no game shows any more, and what a killed program left of those that it was writing. For
// the program's start: until then the player can have a picture back.
void clear_artwork(const files::Path& folder, const PreferencesDocument& document);
// A picture in the folder; nothing when it is none or too large to show.
std::optional<std::string> read_artwork(const files::Path& folder, const std::string& name);

// The same at the size of a list's covers, which scrolls much faster: a JPEG unless one sees through it. It is made when it
// is first asked for, and kept beside the large one.
std::optional<std::string> read_cover(const files::Path& folder, const std::string& name);

}
