/*
 * Compares a folder chosen by the player with a staged package, file by file, and passes it on to
 * carry_user_files once all but the settings agree. Since he may have picked a folder inside the
 * package, each level down to the program is tried in turn. A mismatch leads to the next level,
 * while a refusal by the progress callback ends the whole attempt.
 */
#include "downloads/adoption.h"
#include "base/parallel.h"
#include "files/guards.h"
#include <mutex>

namespace downloads {
namespace {

Result<> check_unchanged(const Path& folder, const OwnedFile& file, const files::GoOn& go_on) {
    if (is_settings_file(file.path)) return {};
    const Path path = TRY(files::join_archive_entry(folder, file.path));
    std::error_code failure;
    if (files::kind_of(path) != files::Kind::file) return fail("A reviewed package file is missing.");
    // The size is compared first, so a file of another length is never hashed. If it can't be
    // read, file_size yields the largest value, which counts as a change.
    if (std::filesystem::file_size(path, failure) != file.bytes || TRY(files::sha256_file(path, go_on)) != file.sha256)
        return fail("A reviewed package file has changed.");
    return {};
}

// Whether the folder has them all, as the package brings them but for settings. A refusal is that of `progress`.
Result<bool> has_unchanged(const Path& folder, const std::vector<OwnedFile>& files, const archive::Progress& progress) {
    std::uint64_t done = 0, total = 0;
    // Settings are left out because check_unchanged never reads them, and the total would not be
    // reached.
    for (const OwnedFile& file : files) if (!is_settings_file(file.path)) total += file.bytes;
    std::mutex telling;                                       // many threads read
    Result<> may_go_on;
    const auto go_on = [&](std::uint64_t more) -> Result<> {
        constexpr std::uint64_t often = 1'048'576;
        const std::scoped_lock lock(telling);
        const std::uint64_t before = std::exchange(done, done + more);
        // Tells only when a whole MiB is crossed: from 1,000,000 to 1,100,000 bytes it does, from
        // there to 1,200,000 it does not. A refusal is kept, so the other threads get it at their
        // next call.
        if (progress && may_go_on && before / often != done / often) may_go_on = progress(done, total);
        return may_go_on;
    };
    const auto same =
        in_parallel(files.size(), [&](std::size_t i) { return check_unchanged(folder, files[i], go_on); });
    // Must come before the result is judged, or a refusal would pass for a mismatch and the next
    // layout would be read.
    TRY(may_go_on);
    return same.has_value();
}

// The package's files by their names in the chosen folder, if that is the package's own folder `inside`.
std::optional<std::vector<OwnedFile>> files_below(const std::vector<OwnedFile>& files, const std::string& inside) {
    std::vector<OwnedFile> below = files;
    for (OwnedFile& file : below) {
        // One file outside `inside` rules the layout out: with "app/", "app/bin/a.dll" becomes
        // "bin/a.dll", but "readme.txt" ends it.
        if (!file.path.starts_with(inside)) return std::nullopt;
        file.path.erase(0, inside.size());
    }
    return below;
}

}

Result<Path> existing_game_folder(const Path& chosen) {
    TRY(files::check_library_folder(chosen));
    Path folder = TRY(files::validate_local_folder(chosen));
    // A bare drive root has no relative part and is refused.
    if (!folder.has_relative_path()) return fail("Choose the existing game's folder inside the drive.");
    return folder;
}

Result<Carried> adopt_existing_folder(const Path& chosen, const Path& payload, const StagedInstall& staged,
                                      const archive::Progress& progress) {
    const Path folder = TRY(existing_game_folder(chosen)), program = staged.executable.lexically_relative(payload);
    // The player may have chosen the folder of the package, or any in it on the way to the program.
    std::vector<std::string> layouts = {""};
    // For "app/bin/game.exe" this gives "", "app/" and "app/bin/".
    for (const Path& name : program.parent_path()) layouts.push_back(layouts.back() + name.native() + "/");
    for (const std::string& inside : layouts) {
        const Path executable = folder / program.generic_string().substr(inside.size());
        const auto installed = files_below(staged.files, inside);
        // These cheap tests spare hashing a layout that cannot fit.
        if (!installed || files::kind_of(executable) != files::Kind::file) continue;
        if (!TRY(has_unchanged(folder, *installed, progress))) continue;
        return carry_user_files({{folder, executable, *installed}}, {payload, staged.executable, staged.files},
                                progress);
    }
    return fail("The selected folder does not match this reviewed Windows version. "
                "Choose the exact version or install a fresh copy.");
}

}
