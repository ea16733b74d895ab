/*
 * Finds the installed game in the library and works out where its mods lie, now and in earlier
 * versions kept for going back. The result is a snapshot taken under the library lock; later work
 * takes a new one and compares the two with same_installation before it changes files.
 */
#include "workshop/game.h"
#include "catalogue/mod_adapters.h"
#include "files/guards.h"
#include "files/version_folders.h"
#include "library/document.h"
#include "mod_folder/mods_folder.h"
#include "platform/runner.h"
#include "storage/busy.h"
#include "storage/state.h"
#include <tuple>

namespace workshop {
namespace {

// Empty for a game that is not managed, and also when the library now starts another program than
// the installed one. The installed path is made canonical first, so that a different spelling does
// not count as another program.
std::optional<WorkshopGame::Release> release_of(const library::Entry& entry) {
    if (!entry.now.managed) return std::nullopt;
    const auto& installed = entry.now.managed->current;
    std::error_code failure;
    const Path program = std::filesystem::canonical(installed.executable, failure);
    if (failure || program != entry.now.executable) return std::nullopt;
    return WorkshopGame::Release{installed.version, entry.now.sha256};
}

}

bool same_installation(const WorkshopGame& a, const WorkshopGame& b) {
    // A field added to WorkshopGame has to be added here too, or a change in it would go unnoticed
    // between two snapshots.
    const auto all = [](const WorkshopGame& game) {
        return std::tie(game.executable, game.install_root, game.mods, game.release);
    };
    return all(a) == all(b);
}

Result<WorkshopGame> find_workshop_game(const Core& core, bool create) {
    const auto* entry = core.library->find(game_id);
    if (!entry) return fail("Install Zelda 64: Raraduiled in your Tolvu library first.");
    const auto& now = entry->now;
    // Asked before the mods folder is resolved, and perhaps created, because a managed game may
    // lie in a location that is not connected.
    if (now.managed) TRY(storage::ensure_connected(core.storage->locations, game_id, now.managed->current));
    const auto* adapter = TRY(catalogue::adapter_for_game(game_id));
    const Path local_data = platform::windows_folder(platform::WindowsFolder::local_data);
    Path mods = TRY(
        mod_folder::resolve_mods_folder(now.executable, now.working_directory, local_data, *adapter, create));
    return WorkshopGame{now.executable, now.working_directory, std::move(mods), release_of(*entry)};
}

Result<WorkshopGame> resolve_workshop_game(const Core& core, bool create) {
    TRY(storage::ensure_game_not_busy(core, game_id));
    return find_workshop_game(core, create);
}

// A game that cannot be found is no failure here: the data folder is returned without a mods
// folder. Just a failed lock is passed on.
Result<Folders> folders_of(Store& store) {
    const auto core = TRY(store.lock());
    auto game = find_workshop_game(*core);
    return Folders{core->data_folder, game ? std::optional(std::move(game->mods)) : std::nullopt};
}

Result<std::vector<Path>> retained_mods_folders(Store& store) {
    const auto core = TRY(store.lock());
    const auto game = find_workshop_game(*core);
    const auto* entry = core->library->find(game_id);
    std::vector<Path> folders;
    // The order matters: entry may be null, but not once find_workshop_game has succeeded under
    // the same lock.
    if (!game || !entry->now.managed) return folders;
    const auto& [current, previous] = *entry->now.managed;
    files::Failure failure;
    const Path root = std::filesystem::canonical(current.root, failure);
    const auto inside = files::path_inside(root, game->mods);
    if (failure || !inside) return folders;                   // all versions share one
    for (auto& version : previous) {
        const auto alike = files::version_folders(program_in(current), program_in(version));
        // Moves the mods folder's place from the current version to the earlier one. If mods lies
        // in "game/mods" below the current root, that part is carried over to the earlier root,
        // adjusted where the two versions name their folders differently.
        folders.push_back(version.root / files::place_in_next(alike, *inside));
    }
    return folders;
}

std::optional<std::string> verified_game_version(const WorkshopGame& game) {
    if (!game.release) return std::nullopt;
    const auto program = files::validate_windows_executable(game.executable);
    // The file is hashed anew, so a program patched after the install gives no version, even
    // though its path is the same.
    return program && program->sha256 == game.release->sha256 ? std::optional(game.release->version) : std::nullopt;
}

}
