#pragma once
#include "files/files.h"
#include "json/table.h"
#include "net/client.h"

// OpenMSX, free music for OpenTTD. Its one reviewed release is a tar file in a ZIP archive; each layer is pinned.
namespace engines::openttd {

using files::Path;

struct Song {                                                 // or one of the texts beside them
    std::string name;
    std::uint64_t offset = 0;                                 // in the tar file; 0: where its own headers say
    std::uint64_t bytes = 0;
    std::string sha256;
    static const json::Record table;
};

struct MusicRelease {
    std::string url;
    std::uint64_t archive_bytes = 0;
    std::string archive_sha256;
    std::string tar_member;
    std::uint64_t tar_bytes = 0;
    std::string tar_sha256;
    std::vector<Song> files;
    static const json::Record table;
};
const MusicRelease& reviewed_music();

// The tar file.
Result<std::string> download_music(net::Client& client, const MusicRelease& release, std::stop_token stop);
// Writes the release's files into the empty folder, and last of all the marker that makes the folder ours.
Result<> stage_music(const MusicRelease& release, std::string_view tar, const Path& folder);
inline constexpr const char* music_marker = ".tolvu-openmsx"; // holds the archive's digest

}
