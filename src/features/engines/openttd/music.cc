/*
 * Installs, checks and removes a music pack that lives as one folder below the OpenTTD executable.
 * Its state is worked out from the folder itself, by comparing a marker file, the number of
 * entries and the digests with the release. Installing and removing look up the folder under the
 * core's lock, mark the game busy, and release the lock before the slow work on files. Folders are
 * staged or set aside in the installation folder and change places by rename, so that a
 * half-written pack does not appear under its final name.
 */
#include "engines/openttd/music.h"
#include "base/digest.h"
#include "engines/openttd/installation.h"
#include "files/guards.h"
#include "library/document.h"
#include "preferences/document.h"
#include "storage/busy.h"
#include "storage/unfinished.h"
#include <algorithm>
#include <fmt/format.h>

namespace engines::openttd {
namespace {

using files::Kind;

constexpr std::string_view place = "baseset/tolvu-openmsx-0.4.2";                // in the game's folder
constexpr const char* not_ours = "The OpenMSX folder has files Tolvu cannot replace or remove.";

Result<Path> music_folder(const Core& core) {
    const library::Entry* entry = core.library->find(game_id);
    if (!entry) return fail("Install the reviewed OpenTTD package first.");
    const Path root = TRY(files::validate_local_folder(TRY(reviewed_package(*entry))->root));
    if (!entry->now.executable.has_parent_path()) return fail("The OpenTTD installation folder is unavailable.");
    const Path installation = TRY(files::validate_local_folder(entry->now.executable.parent_path()));
    if (!files::path_inside(root, installation))
        return fail("The OpenTTD installation folder is outside the reviewed package.");
    const Path folder = TRY(files::join_archive_entry(installation, place));
    if (files::kind_of(folder.parent_path()) != Kind::folder)
        return fail("OpenTTD’s base media folder is unavailable.");
    return folder;
}

// Undoes the two parts of `place`, so a change to its depth must be matched here. Temporary
// folders go here, beside baseset and not in it.
Path installation_of(const Path& folder) { return folder.parent_path().parent_path(); }

// What the launcher puts in the folder.
std::vector<files::OwnedFile> files_of(const MusicRelease& release) {
    const std::string& marker = release.archive_sha256;
    // The marker holds the archive's digest as text, so its own digest and size are those of that
    // text.
    std::vector<files::OwnedFile> files = {{music_marker, sha256_hex(marker), marker.size()}};
    for (const Song& song : release.files) files.push_back({song.name, song.sha256, song.bytes});
    return files;
}

Result<std::size_t> count_entries(const Path& folder) {
    files::Failure failure;
    std::size_t count = 0;
    // A failure just ends the loop and has to be looked at afterwards, or a partial count would
    // pass for the whole.
    for (std::filesystem::directory_iterator entry(folder, failure), end; !failure && entry != end;
         entry.increment(failure))
        ++count;
    if (failure) return fail("Could not read the files in the OpenMSX folder.");
    return count;
}

Result<MusicState> state_of(const Path& folder, const MusicRelease& release) {
    using enum MusicState;
    const Kind kind = files::kind_of(folder);
    if (kind == Kind::missing) return available;
    if (kind == Kind::unreadable) return fail("Could not check the OpenMSX folder.");
    if (kind != Kind::folder || files::read_whole(folder / music_marker, 64) != release.archive_sha256) return modified;
    // The one more is the marker: 30 files in the release mean 31 entries. A file that the player
    // added thus makes the pack `modified`, and remove_music will not take it along.
    if (TRY(count_entries(folder)) != release.files.size() + 1) return modified;
    for (const Song& song : release.files) {
        const Path path = folder / song.name;
        if (files::kind_of(path) != Kind::file || TRY(files::sha256_file(path)) != song.sha256) return modified;
    }
    return installed;
}

struct Place { Path folder; bool is_offline; };

Result<Place> look(const Core& core) {
    TRY(storage::ensure_game_not_busy(core, game_id));
    return Place{TRY(music_folder(core)), core.preferences->is_offline()};
}

Result<> put_in_place(Store& store, const Path& folder, const MusicRelease& release, std::string_view tar) {
    const auto staging = storage::Scratch::make(store, installation_of(folder), ".tmp");
    if (!staging) return fail("Could not stage OpenMSX.");
    const Path staged = staging->path / "openmsx";
    if (files::make_folders(staged)) return fail("Could not stage the OpenMSX files.");
    TRY(stage_music(release, tar, staged));
    // Anything that has turned up under the final name since the last check makes this fail
    // instead of being overwritten.
    if (files::rename_without_replace(staged, folder)) return fail("Could not activate the OpenMSX pack.");
    (void)files::flush_folder(folder.parent_path());
    return {};
}

}

Result<MusicState> music_state(Store& store, const MusicRelease& release) {
    // The lock lasts for this statement alone; the hashing that follows goes on without it.
    const Path folder = TRY(music_folder(*TRY(store.lock())));
    return state_of(folder, release);
}

Result<MusicState> install_music(Store& store, net::Client& client, std::stop_token stop, const MusicRelease& release) {
    using enum MusicState;
    const Place before = TRY(look(*TRY(store.lock())));
    const MusicState state = TRY(state_of(before.folder, release));
    // Asked before the offline check, so that a pack already in place counts as installed without
    // a connection.
    if (state == installed) return installed;
    if (state == modified) return fail(not_ours);
    if (before.is_offline) return fail("Enable online features to download OpenMSX.", "offline");
    TRY(files::ensure_free_space(installation_of(before.folder), release.tar_bytes, "OpenMSX"));
    const std::string tar = TRY(download_music(client, release, std::move(stop)));

    auto core = TRY(store.lock());
    // The download ran without the lock, so folder, offline mode and busy state are all looked at
    // afresh.
    const Place now = TRY(look(*core));
    if (now.folder != before.folder) return fail("The OpenTTD installation changed. Reopen Add-ons and try again.");
    // Made while the core is still locked, so nothing can start between the check in look and this
    // mark. Only then may the lock go.
    const storage::BusyGame installing(store, *core, std::string(game_id));
    core.release();
    const MusicState meanwhile = TRY(state_of(now.folder, release));
    if (meanwhile == modified) return fail("The OpenMSX folder changed while the download was running.");
    if (meanwhile == installed) return installed;
    if (now.is_offline) return fail("OpenMSX installation stopped when Offline Mode was enabled.");
    TRY(put_in_place(store, now.folder, release, tar));
    return installed;
}

Result<MusicState> remove_music(Store& store, const MusicRelease& release) {
    using enum MusicState;
    auto core = TRY(store.lock());
    const Path folder = TRY(look(*core)).folder;
    const storage::BusyGame removing(store, *core, std::string(game_id));
    core.release();
    const MusicState state = TRY(state_of(folder, release));
    if (state == available) return available;
    if (state == modified) return fail(not_ours);

    const std::string id = Uuid::random().text();
    const Path aside = installation_of(folder) / (std::string(storage::removed_addon_name) + id);
    // Listed before the rename, so that the folder is already on record when it first exists under
    // this name.
    const auto listed = TRY(storage::Unfinished::list(
        store, {{aside, {storage::Leftover::Kind::original, files_of(release)}}}));
    if (files::rename_without_replace(folder, aside))
        return fail("Could not remove OpenMSX. Close OpenTTD and try again.");
    // Files may have changed between the first check and the rename, so the moved folder is
    // checked again. A check that fails with an error is not equal to `installed` either, and
    // leads to the files being put back.
    if (state_of(aside, release) == installed) return available;                // and the files go
    if (!files::rename_without_replace(aside, folder))
        return fail("OpenMSX changed during removal. Its files were restored.");
    const Path unlisted = installation_of(folder) / ("kept-openmsx-" + id);
    // A true result means that the rename failed and the files still lie in `aside`; the message
    // must name the place where they really are.
    const Path& kept = files::rename_without_replace(aside, unlisted) ? aside : unlisted;
    return fail(fmt::format("OpenMSX changed during removal. The files are saved in {}.", kept.native()));
}

std::vector<files::OwnedFile> own_files(std::string_view game, const library::InstalledVersion& version) {
    std::vector<files::OwnedFile> files = version.files;
    const auto folder = files::path_inside(version.root, version.executable.parent_path() / place);
    if (game != game_id || !folder) return files;
    // Names in the release are relative to the pack's folder and get its path in front. The disk
    // is not consulted.
    for (files::OwnedFile& file : files_of(reviewed_music())) {
        file.path = (*folder / file.path).generic_string();
        files.push_back(std::move(file));
    }
    return files;
}

}
