/*
 * Finds the folder of a Freedoom install and gives it out only when the install matches its
 * review. The library's record is compared first, then the folder is checked for links and for its
 * place, and only Verify::content goes on to the digests of engine and levels on disk. Cloud saves
 * add the question whether the game can be played at all.
 */
#include "saves/freedoom.h"
#include "base/text.h"
#include "catalogue/review.h"
#include "launch/start.h"
#include "library/document.h"
#include "storage/busy.h"
#include "storage/state.h"
#include <algorithm>

namespace saves {
namespace {

constexpr const char* engine = "crispy-doom.exe";
constexpr std::uint64_t levels_package = 148'625'434, engine_package = 633'334'505;

bool is_reviewed_package(const ReviewedInstall& wanted, const library::InstalledVersion& installed) {
    const auto& reviewed = catalogue::distribution_review().game_assets;
    const auto game = reviewed.find(wanted.game);
    const auto& dependency = installed.dependency;
    if (game == reviewed.end() || installed.asset_id != levels_package) return false;
    if (!dependency || dependency->asset_id != engine_package) return false;
    // Both digests have to come from the same reviewed asset: the levels of one with the engine
    // archive of another do not pass.
    return std::ranges::any_of(game->second, [&](const catalogue::ReviewedAsset& asset) {
        return asset.asset_id == levels_package && asset.sha256 == installed.digest && asset.dependency &&
               asset.dependency->asset_id == engine_package && asset.dependency->archive_sha256 == dependency->sha256;
    });
}

// What the installed file was when its package was unpacked.
std::string installed_sha256(const library::InstalledVersion& installed, std::string_view name) {
    // Recorded paths are relative to the root and have forward slashes. With root D:/g and the
    // engine in D:/g/a, the levels are looked up as a/freedoom1.wad.
    const auto folder = files::path_inside(installed.root, installed.executable.parent_path());
    if (!folder) return "";
    const auto file = std::ranges::find(installed.files, (*folder / name).generic_string(), &files::OwnedFile::path);
    return file == installed.files.end() ? "" : file->sha256;
}

Result<> check_no_links(const Path& install, const Path& inside) {
    const auto linked = fail("Cloud saves require an ordinary local game folder.");
    Path folder = install;
    // Each pass makes the path one part longer: for a/b it checks install/a, then install/a/b. A
    // link at one level would be enough to lead the saves elsewhere.
    for (auto& part : inside)
        if (files::is_link(folder /= part)) return linked;
    return files::is_link(install) || files::is_link(install.parent_path()) ? linked : Result<>();
}

}

Result<Path> locate_reviewed_install(const Core& core, const ReviewedInstall& wanted, Verify verify) {
    const auto refused = fail(wanted.refusal);
    const auto entry = launch::entry_to_start(core, wanted.game);
    if (!entry || !entry->now.managed) return refused;
    const library::InstalledVersion& installed = entry->now.managed->current;
    const std::string engine_sha256 = installed_sha256(installed, engine),
                      levels_sha256 = installed_sha256(installed, wanted.levels);
    // Exactly these two arguments in this order: one more, such as -savedir, could make the engine
    // keep its saves in another folder.
    const bool is_default = entry->now.arguments == std::vector{std::string("-iwad"), std::string(wanted.levels)} &&
                            !entry->now.working_directory && entry->now.sha256 == engine_sha256;
    if (!is_default || !is_reviewed_package(wanted, installed)) return refused;

    const std::string game(wanted.game);
    const Path install = TRY(storage::resolve_installation_root(core.storage->locations, game, installed)) / game;
    const auto inside = files::path_inside(install, installed.executable.parent_path());
    if (!inside) return refused;
    TRY(check_no_links(install, *inside));
    const Path folder = TRY(files::validate_local_folder(install / *inside));
    // Checked again on the validated paths, since these are the ones used from here on.
    if (!files::path_inside(TRY(files::validate_local_folder(install)), folder)) return refused;
    // The program that would be started must be the engine in this folder, or play would not use
    // the saves beside it.
    if (folder / engine != entry->now.executable) return refused;

    if (verify == Verify::record) return folder;
    if (!install_files_are_ordinary(folder, wanted.levels)) return refused;
    if (TRY(files::sha256_of_program(folder / engine)) != engine_sha256) return refused;
    if (TRY(files::sha256_of_program(folder / wanted.levels)) != levels_sha256) return refused;
    return folder;
}

Result<Path> locate_freedoom_save_folder(const Core& core, Verify verify) {
    TRY(storage::ensure_game_playable(core, freedoom_phase_1.game));
    return locate_reviewed_install(core, freedoom_phase_1, verify);
}

bool install_files_are_ordinary(const Path& folder, std::string_view levels) {
    return files::kind_of(folder / engine) == files::Kind::file && files::kind_of(folder / levels) == files::Kind::file;
}

void read_install_ahead(Store& store, const ReviewedInstall& wanted) {
    const auto folder =
        store.read([&](const Core& core) { return locate_reviewed_install(core, wanted, Verify::record); });
    // Two layers: the read of the store can fail, and so can the search inside it.
    if (!folder || !*folder) return;
    // Runs after store.read has returned, so the long reads do not happen inside it. Results are
    // dropped, as a failure shows up again when the content is verified.
    for (auto name : {std::string_view(engine), wanted.levels}) (void)files::sha256_of_program(**folder / name);
}

}
