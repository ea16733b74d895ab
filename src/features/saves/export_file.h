#pragma once
#include "core/core.h"
#include "shell/shell.h"

namespace saves {

// Where the player wants a file to go; nothing when he cancelled.
struct ExportDialog {
    const char* title;
    std::string file_name;
    const char *kind, *extension;
    const char* not_local;                                    // said to places that are no files of this computer
};
Result<std::optional<files::Path>> choose_export_file(shell::Shell& shell, ExportDialog dialog);

// Never replaces a file. Nobody on this thread may hold the library lock.
Result<> write_export_file(Store& store, const files::Path& path, std::string_view content,
                           std::string_view extension);

}
