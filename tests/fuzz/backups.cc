#include "fuzz/targets.h"
#include "backups/portable_archive.h"
#include "downloads/checks.h"
#include "json/read.h"
#include <set>

namespace {

// Each name lies in the game's folder, and no other takes its place there.
void check(const std::vector<files::OwnedFile>& files, std::set<std::string> taken = {}) {
    for (auto& [name, sha256, bytes] : files) {
        const files::Path path = name;
        must(path.is_relative() && path.has_filename() && path.lexically_normal() == path && *path.begin() != "..");
        must(name.find_first_of("\\:") == std::string::npos && taken.insert(name).second);
    }
}

}

// The input is the manifest of a backup, of either kind.
void fuzz_backups(std::string_view input) {
    if (const auto backup = json::read<backups::Backup>(input); backup && backups::validate_backup_manifest(*backup))
        check(backup->files, {backup->folders.begin(), backup->folders.end()});
    if (const auto backup = json::read<backups::PortableManifest>(input)) {
        if (backups::validate_portable_saves(backup->saves)) check(backup->saves);
        (void)downloads::portable_reference_job(backup->game, backup->package);
    }
}
