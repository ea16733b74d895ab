#pragma once
#include "core/core.h"
#include "engines/openttd/music_release.h"
#include "library/records.h"

// OpenMSX as an add-on: a folder among the installed game's media, which is there as a whole or not at all.
namespace engines::openttd {

enum class MusicState : std::uint8_t {
    available,                                                // not installed
    installed,                                                // exactly as the launcher put it there
    modified,                                                 // something else lies in its place, which is the player's
};
Result<MusicState> music_state(Store& store, const MusicRelease& release = reviewed_music());
Result<MusicState> install_music(Store& store, net::Client& client, std::stop_token stop,
                                 const MusicRelease& release = reviewed_music());
Result<MusicState> remove_music(Store& store, const MusicRelease& release = reviewed_music());

// What the launcher put in the folder of a version of any game: its package, and in OpenTTD's the music, whether it is
// there or not.
std::vector<files::OwnedFile> own_files(std::string_view game, const library::InstalledVersion& version);

}

template <>
inline constexpr json::Spelling json::names<engines::openttd::MusicState>[] = {"available", "installed", "modified"};
