/*
 * Finds the recorded OpenTTD installation and decides whether it still is the package that the
 * launcher pins. Judging the record touches no files; whether a file still matches it is asked one
 * at a time through `is_as_installed`. Entries are handed out as shared pointers, so callers can
 * go on using them after the store's lock is gone.
 */
#include "engines/openttd/installation.h"
#include "catalogue/official.h"
#include "downloads/install_request.h"
#include "files/guards.h"
#include "library/document.h"
#include <algorithm>

namespace engines::openttd {
namespace {

constexpr std::uint64_t reviewed_asset = 305326083;

}

// The asset number has to match first, then a pin with the same release, name and size, and last
// the digest, which has a message of its own. The pointer leads into `entry` and is good only as
// long as that lives.
Result<const library::InstalledVersion*> reviewed_package(const library::Entry& entry) {
    if (!entry.now.managed || entry.game_id != game_id || entry.now.managed->current.asset_id != reviewed_asset)
        return fail("Game language is available for the reviewed OpenTTD 15.3 Windows installation.");
    const library::InstalledVersion& version = entry.now.managed->current;
    const auto pins = catalogue::official_pins(game_id);
    const auto pin = std::ranges::find_if(pins, [&](const catalogue::OfficialPin& pin) {
        return pin.release_id == version.release_id && pin.asset_id == reviewed_asset &&
               pin.name == version.asset_name && pin.bytes == version.archive_bytes;
    });
    if (pin == pins.end()) return fail("The selected OpenTTD package is no longer verified.");
    if (pin->sha256 != version.digest) return fail("The selected OpenTTD package fingerprint changed.");
    return &version;
}

Result<std::shared_ptr<const library::Entry>> library_entry(const Core& core) {
    auto entry = core.library->share(game_id);
    if (!entry) return fail("Install OpenTTD Stable first.");
    return entry;
}

Result<std::shared_ptr<const library::Entry>> reviewed_entry(const Core& core) {
    auto entry = TRY(library_entry(core));
    TRY(reviewed_package(*entry));
    return entry;
}

Result<Path> managed_folder(const Core& core) {
    const Path folder = TRY(downloads::game_install_folder(core, game_id));
    if (files::is_link(folder)) return fail("OpenTTD's installation folder is redirected.");
    return files::validate_local_folder(folder);
}

// A path that cannot be joined, a missing file and one with another hash all give false, so
// callers cannot tell them apart.
bool is_as_installed(const Path& root, const files::OwnedFile& file) {
    const auto path = files::join_archive_entry(root, file.path);
    return path && files::kind_of(*path) == files::Kind::file && files::sha256_of_program(*path) == file.sha256;
}

}
