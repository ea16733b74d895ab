#pragma once
#include "backups/backup_archive.h"
#include "downloads/records.h"

// The archive of a portable backup: the game's reviewed packages as their publisher serves them, and the player's
// saves. Every computer can install the game from it.
//
//     publisher/0 …, saves/0 …, portable.json, manifest.sha256
namespace backups {

struct PortableManifest {                                     // `portable.json`
    std::string format = "tolvu-portable-v1";
    std::string game;
    library::InstalledVersion package;                        // without what lies on a computer
    std::vector<files::OwnedFile> saves;
    static const json::Record table;
};

inline constexpr std::string_view portable_record = "portable.json", portable_digest = "manifest.sha256";

// The packages that the job installs, by the names of their members.
std::vector<files::OwnedFile> publisher_members(const downloads::Job& job);

// What remains of an installed version's record when it leaves the computer.
library::InstalledVersion without_computer(library::InstalledVersion version);
bool has_save_extension(const Path& path);
Result<> validate_portable_saves(const std::vector<files::OwnedFile>& saves);

// A portable backup whose manifest is whole and names a build that may be installed.
struct PortableArchive {
    archive::Zip zip;
    PortableManifest manifest;
    downloads::Job job;

    static Result<PortableArchive> open(const Path& path);
    Result<std::uint64_t> bytes() const;                      // of the packages and saves

    // These read all files of their kind and compare the digests. With a target, the files are made there too.
    Result<std::vector<Path>> copy_publisher_files(const files::GoOn& go_on, const Path* target = nullptr) const;
    Result<> copy_saves(const files::GoOn& go_on, const Path* target = nullptr) const;
};

}
