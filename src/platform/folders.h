#pragma once
#include "files/files.h"

namespace platform {

// The player's folders, where the desktop keeps them.
enum class Folder : std::uint8_t {
    home, data, configuration, cache, desktop, documents, downloads, music, pictures, shared, templates, videos
};
files::Path folder(Folder which);

}
