#pragma once
#include "shell/shell.h"

namespace shell {

// What the player picked, as the dialog answers it: no folder on the way is a link. Many a home has "Documents" as one,
// to a second disk. A file that was picked may still be a link itself.
std::optional<std::filesystem::path> without_links(const FileDialog& dialog,
                                                   std::optional<std::filesystem::path> chosen);

}
