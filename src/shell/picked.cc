/*
 * Resolves links in the folder part of a picked path, and returns the path as it came when it is
 * relative or cannot be resolved.
 */
#include "shell/picked.h"

std::optional<std::filesystem::path> shell::without_links(const FileDialog& dialog,
                                                          std::optional<std::filesystem::path> chosen) {
    if (!chosen || !chosen->is_absolute()) return chosen;
    const bool is_folder = dialog.kind == FileDialog::Kind::open_folder;
    std::error_code missing;
    // A file to be saved may not exist yet, so only its parent is resolved.
    const auto folder = std::filesystem::canonical(is_folder ? *chosen : chosen->parent_path(), missing);
    if (missing) return chosen;                               // whoever asked tells what is wrong with it
    return is_folder ? folder : folder / chosen->filename();
}
