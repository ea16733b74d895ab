/*
 * Turns the downloaded packages of a job into a staged install: a new folder, the program's path
 * in it, and a list of the files with digests. stage_install picks the shape by recipe and game: a
 * setup program, a single executable, one archive, or two packages put together. The first package
 * is the job's own asset and the second its dependency, and their order in the vector matters
 * throughout. With two packages, the one that holds the program is unpacked first, because its
 * files settle where the others go. Paths in the list are relative to staging, so each file that
 * is moved or added must also be entered there.
 */
#include "downloads/packages.h"
#include "base/text.h"
#include "catalogue/recipes.h"
#include "downloads/installer_payload.h"
#include "files/guards.h"
#include "files/known_paths.h"
#include <algorithm>
#include <fmt/format.h>

namespace downloads {
namespace {

using archive::Progress;
using catalogue::Dependency, catalogue::Recipe;

// ---- progress of an install that unpacks two packages

Progress first_half(const Progress& whole) {
    if (!whole) return {};
    // Keeps a reference to whole, which must outlive the returned function. Doubling the total
    // makes a finished first package half of the way: 50 of 100 is told as 50 of 200.
    return [&whole](std::uint64_t done, std::uint64_t total) { return whole(done, 2 * total); };
}

Progress second_half(const Progress& whole) {
    if (!whole) return {};
    // Starts where first_half ended: 50 of 100 is told as 150 of 200, and 100 of 100 as 200 of
    // 200. It too refers to whole.
    return [&whole](std::uint64_t done, std::uint64_t total) { return whole(done + total, 2 * total); };
}

// Not just a report: its answer may be a refusal, which ends the install.
Result<> complete(const Progress& progress) { return progress ? progress(1, 1) : Result<>(); }

// For the single files that are copied when all is unpacked.
files::GoOn until_refused(const Progress& progress) {
    // The count of bytes is ignored and the progress stays at full during the copy; the call
    // serves to learn whether to go on. The reference to progress must outlive the copy.
    return [&progress](std::uint64_t) { return complete(progress); };
}

// ---- single files

// What the player reads when a file cannot be put into its place.
struct CopyWording { const char *unreadable, *exists, *unwritable, *unflushed; };

// Each caller brings its own sentences for the failures. A failed flush counts as a failed copy,
// so the number of bytes is returned only when both are done.
Result<std::uint64_t> copy_file(const Path& from, const Path& to, const CopyWording& wording,
                                const Progress& progress) {
    auto copied = files::copy(from, to, until_refused(progress));
    if (!copied)
        return std::unexpected(copied.error().worded(
            {wording.unreadable, wording.exists, wording.unwritable, wording.unwritable}));
    if (files::flush_disk(to.parent_path())) return fail(wording.unflushed);
    return *copied;
}

// Whether a file would take the place of another one, on Windows.
bool is_taken(const std::vector<OwnedFile>& files, const std::string& path) {
    // Compares as files::is_same_path does, not byte by byte, since names that differ on Linux may
    // be one on Windows.
    return std::ranges::any_of(files, [&](auto& file) { return files::is_same_path(file.path, path); });
}

// With staging "/s", "/s/bin/a" gives "bin/a", the form in which the list keeps its paths.
std::string below(const Path& staging, const Path& path) { return path.lexically_relative(staging).generic_string(); }

// ---- the executable of a package

// The name or path by which the executable is looked for, without "./".
Result<std::string_view> checked_selector(std::string_view selector) {
    // A selector with a slash is taken as a path and has to be one that is allowed in an archive;
    // "./bin/game.exe" becomes "bin/game.exe". Without a slash it must be a plain file name. The
    // result is a view into the argument and lives no longer than that.
    if (selector.contains('/')) {
        if (selector.size() > 1 && selector.starts_with("./")) selector.remove_prefix(2);
        TRY(files::archive_entry_path(selector));
    } else if (selector.empty() || selector == "." || selector == ".." || selector.contains('\\')) {
        return fail("Invalid reviewed executable selector.");
    }
    return selector;
}

// Finds the one file that the selector means. With a slash the whole path has to match, otherwise
// the file name in whatever folder it lies. None and more than one are both refused, so that the
// program to start is never a matter of chance.
Result<StagedInstall> with_executable(std::vector<OwnedFile> files, const Path& staging, std::string_view executable) {
    const std::string_view selector = TRY(checked_selector(executable));
    const bool is_path = selector.contains('/');
    const OwnedFile* found = nullptr;
    for (const OwnedFile& file : files) {
        // For a file at the top rfind gives npos, and npos + 1 wraps to 0, so the name is the
        // whole path.
        const std::string_view path = file.path, name = is_path ? path : path.substr(path.rfind('/') + 1);
        if (!same_ignoring_ascii_case(name, selector)) continue;
        if (found) return fail(fmt::format("Expected exactly one {} in the package.", executable));
        found = &file;
    }
    if (!found) return fail(fmt::format("Expected exactly one {} in the package.", executable));
    // Built while found still points into the list, which is handed over in the next line.
    Path path = staging / found->path;
    return StagedInstall{std::move(path), std::move(files)};
}

// Three games have limits of their own; the others take the defaults of SevenZipLimits.
archive::SevenZipLimits seven_zip_limits(std::string_view game) {
    if (game == "rpcs3") return {262'144, false};
    if (game == "playnite") return {524'288, false};
    if (game == "retroarch") return {262'144, true};
    return {};
}

// Packages of some projects have a folder that is named after the version.
Result<std::string> executable_of_version(const Recipe& recipe, std::string selector, std::string_view tag) {
    // Puts the release's version in the place of the reviewed one. With "1.2.3" reviewed and the
    // tag "v1.3.0", "Game-1.2.3/game.exe" becomes "Game-1.3.0/game.exe". A recipe without a
    // reviewed version keeps its selector.
    if (!recipe.executable_directory_version) return selector;
    const std::string_view reviewed = *recipe.executable_directory_version, beta = "beta-";
    if (tag.starts_with('v')) tag.remove_prefix(1);
    const bool is_beta = tag.starts_with(beta) && reviewed.starts_with(beta);
    const auto numbers = split(is_beta ? tag.substr(beta.size()) : tag, '.');
    // The tag becomes part of a path, so beside the "beta-" just digits and dots may get into it.
    // An empty part, as in "1..2", is refused too.
    const bool is_version =
        std::ranges::all_of(numbers, [](auto part) { return !part.empty() && std::ranges::all_of(part, is_digit); });
    // Three numbers are needed, or two for a beta: "beta-1.2" passes when the reviewed version is
    // a beta as well, but "1.2" does not.
    if (!is_version || (numbers.size() != 3 && !(is_beta && numbers.size() == 2)))
        return fail("Unrecognized game package version.");
    if (auto at = selector.find(reviewed); at != selector.npos) selector.replace(at, reviewed.size(), tag);
    return selector;
}

Result<std::string> executable_of(const Recipe& recipe, const Job& job) {
    const auto& [release, asset] = std::tie(job.release, job.asset);
    const catalogue::Pin* pin = catalogue::find_pin(recipe, release.release_id, release.tag, asset);
    std::string selector = TRY(catalogue::reviewed_executable_path(recipe));
    // A pin's own executable counts only for the very file that was pinned, which the digest
    // decides; otherwise the recipe's path holds. Either may still get its version replaced in the
    // next step.
    if (pin && pin->executable && asset.sha256 == pin->sha256) selector = *pin->executable;
    return executable_of_version(recipe, std::move(selector), release.tag);
}

// ---- the shapes of installs

// The file is the program itself. Cave Story's engine gets the game's data around it.
Result<StagedInstall> stage_program(const Recipe& recipe, const Job& job, const std::vector<Path>& packages,
                                    const Path& staging, const Progress& progress) {
    std::vector<OwnedFile> staged;
    // With a dependency the data is unpacked first, which also gives the staging folder; without
    // one the folder has to be made here, as the copy below needs it.
    if (const auto& dependency = job.asset.dependency) {
        staged = TRY(archive::extract_zip_package(packages.at(1), staging, progress, {512, 8'388'608}));
        if (std::ranges::find(staged, dependency->module, &OwnedFile::path) == staged.end())
            return fail("The original Cave Story data is missing.");
    } else if (files::make_folders(staging)) {
        return fail("Could not create the new staging folder.");
    }
    const Path target = TRY(files::join_archive_entry(staging, recipe.executable));
    constexpr CopyWording wording{"Portable executable unavailable.", "Could not stage the portable executable.",
                                  "Could not stage the portable executable.",
                                  "Could not flush the portable executable."};
    const std::uint64_t bytes = TRY(copy_file(packages.at(0), target, wording, progress));
    // The digest is taken from the copy in staging, so the list describes what is really there.
    std::string sha256 = TRY(files::sha256_file(target));
    staged.push_back({recipe.executable, std::move(sha256), bytes});
    TRY(complete(progress));
    return StagedInstall{target, std::move(staged)};
}

// Reached only with a dependency, which stage_install has checked; it is used here without a test.
// The graphics go into the executable's folder, which is known only after the first package is
// unpacked.
Result<StagedInstall> stage_with_graphics(const Recipe& recipe, const Job& job, const std::vector<Path>& packages,
                                          const Path& staging, const Progress& progress) {
    const std::string selector = TRY(catalogue::reviewed_executable_path(recipe));
    StagedInstall install =
        TRY(extract_managed_package(packages.at(0), staging, selector, recipe.format, job.game_id, progress));
    const Dependency& graphics = *job.asset.dependency;
    const Path folder = install.executable.parent_path();
    TRY(files::ensure_free_space(folder, graphics.bytes, "the OpenTTD graphics"));
    const Path target = TRY(files::join_archive_entry(folder, graphics.module));
    const std::string path = below(staging, target);
    // Asked of the list and not of the disk, so that a name differing only in its spelling on
    // Windows is caught too.
    if (is_taken(install.files, path)) return fail("Could not create the OpenTTD graphics file.");
    auto copied = files::copy(packages.at(1), target, until_refused(progress));
    if (!copied) {
        // Here the system's own words are shown, except when the file exists already.
        const std::string said = files::describe(copied.error().failure);
        return std::unexpected(
            copied.error().worded({said, "Could not create the OpenTTD graphics file.", said, said}));
    }
    if (auto failure = files::flush_disk(folder)) return fail(files::describe(failure));
    // The copy itself is checked, after the flush. Thus the expected digest can be entered in the
    // list below without being computed again.
    if (!catalogue::agree(graphics.bytes, *copied) || TRY(files::sha256_file(target)) != graphics.sha256)
        return fail("The staged OpenTTD graphics failed verification.");
    install.files.push_back({path, graphics.sha256, *copied});
    return install;
}

// Adds the second package's files, which lie in a folder of their own. Answers the first of them.
std::size_t add_below(std::vector<OwnedFile>& all, std::string_view folder, std::vector<OwnedFile> more) {
    // Only the list changes: the files must already lie in that folder. "a.dll" below "core" is
    // entered as "core/a.dll". With 10 files before, the answer is 10, the index of the first one
    // added.
    const std::size_t first = all.size();
    for (OwnedFile& file : more)
        all.push_back({fmt::format("{}/{}", folder, file.path), std::move(file.sha256), file.bytes});
    return first;
}

// The levels belong beside the engine that plays them.
Result<> add_levels(StagedInstall& engine, const Path& package, const std::string& module, const Path& staging,
                    const Progress& progress) {
    constexpr std::string_view folder = "freedoom-data";
    // The levels get a folder of their own, so that unpacking them cannot touch the engine's
    // files.
    auto levels = TRY(archive::extract_zip_package(package, staging / folder, second_half(progress)));
    const auto is_level = [&](const OwnedFile& file) {
        // Just the file name is compared, since the level may lie in a folder of its package; two
        // files with that name would be ambiguous and are refused below.
        return same_ignoring_ascii_case(Path(file.path).filename().native(), module);
    };
    const auto level = std::ranges::find_if(levels, is_level);
    if (level == levels.end()) return fail("The Freedoom level archive is missing.");
    if (std::ranges::count_if(levels, is_level) > 1) return fail("Ambiguous Freedoom level archive.");
    const Path source = TRY(files::join_archive_entry(staging / folder, level->path)),
               target = engine.executable.parent_path() / module;
    const std::string path = below(staging, target);
    if (is_taken(engine.files, path)) return fail("The level archive conflicts with an engine file.");
    if (files::rename_without_replace(source, target)) return fail("Could not stage the Freedoom levels.");
    // Kept as a number, because levels is emptied into the engine's list in the next line and the
    // iterator must not be used after that.
    const std::size_t index = level - levels.begin();
    // The level was moved beside the engine, so its entry gets the new path. For a level at index
    // 3 and 10 engine files that is entry 13. Its digest still holds, as a move changes no bytes.
    engine.files[add_below(engine.files, folder, std::move(levels)) + index].path = path;
    return {};
}

// The engine loads the game from a library of a fixed name beside it.
Result<> add_game_module(StagedInstall& engine, const Path& package, const std::string& module, const Path& staging,
                         const Progress& progress) {
    constexpr std::string_view folder = "quellspire-game-module";
    auto modules = TRY(archive::extract_zip_package(package, staging / folder, second_half(progress)));
    // Unlike the levels, the module is looked for by its whole path in the package, without regard
    // to ASCII case.
    const auto file =
        std::ranges::find_if(modules, [&](auto& one) { return same_ignoring_ascii_case(one.path, module); });
    if (file == modules.end()) return fail("The reviewed game module is missing.");
    constexpr CopyWording wording{"Game module unavailable.", "Game module target already exists.",
                                  "Could not stage the game module.", "Could not flush the game module."};
    if (is_taken(engine.files, "Game.dll")) return fail(wording.exists);
    // Copied and not moved: the original stays in its folder, and both are entered in the list.
    TRY(copy_file(TRY(files::join_archive_entry(staging / folder, file->path)), staging / "Game.dll", wording,
                  progress));
    // Has to come before add_below, which takes modules over, and file points into it.
    engine.files.push_back({"Game.dll", file->sha256, file->bytes});
    add_below(engine.files, folder, std::move(modules));
    return complete(progress);
}

// Here the job's own package is the content, levels or a game module, and the dependency is the
// engine, so the second package is unpacked first. Each takes half of the progress. The
// dependency's module names the file to look for in the content.
Result<StagedInstall> stage_engine(const Recipe& recipe, const Job& job, const std::vector<Path>& packages,
                                   const Path& staging, const Progress& progress) {
    const std::string selector = TRY(catalogue::reviewed_executable_path(recipe));
    StagedInstall engine =
        TRY(extract_managed_package(packages.at(1), staging, selector, "zip", job.game_id, first_half(progress)));
    const bool is_levels = is_one_of(job.game_id, {"freedoom-1", "freedoom-2"});
    TRY((is_levels ? add_levels : add_game_module)(engine, packages.at(0), job.asset.dependency->module, staging,
                                                   progress));
    return engine;
}

// Tests in the order of cost: link, size, then the digest of the whole file. A missing expected
// digest matches no computed one, so a package without a digest is refused.
Result<> check_shadps4_package(const Path& package, std::uint64_t bytes, const std::optional<std::string>& sha256) {
    const auto refused = fail("A shadPS4 component failed its reviewed digest.");
    if (files::is_link(package)) return refused;
    files::Failure failure;
    const std::uint64_t size = std::filesystem::file_size(package, failure);
    if (failure) return fail("Component unavailable.");
    if (!catalogue::agree(size, bytes) || TRY(files::sha256_file(package)) != sha256) return refused;
    return {};
}

Result<StagedInstall> unpack_shadps4(const Recipe& recipe, const Job& job, const std::vector<Path>& packages,
                                     const Path& staging, const Progress& progress) {
    const Path core_path = staging / catalogue::shadps4_core;
    // The launcher goes into staging itself and the emulator into a folder inside it, so the
    // launcher comes first.
    StagedInstall launcher = TRY(extract_managed_package(packages[1], staging, recipe.executable, recipe.format,
                                                         job.game_id, first_half(progress)));
    StagedInstall core = TRY(extract_managed_package(packages[0], core_path.parent_path(),
                                                     core_path.filename().native(), "zip", job.game_id,
                                                     second_half(progress)));
    // A selector without a slash would be found in any folder of a package. The launcher starts
    // from fixed places, so both have to lie exactly where they are expected.
    if (launcher.executable != staging / recipe.executable || core.executable != core_path)
        return fail("Unexpected shadPS4 component executable location.");
    TRY(files::validate_windows_executable(launcher.executable));
    TRY(files::validate_windows_executable(core.executable));
    // The emulator's paths are relative to its own folder. The name given here must agree with the
    // folder in shadps4_core, or the list would name files that are not there.
    add_below(launcher.files, "core", std::move(core.files));
    return launcher;
}

// The emulator lies below its official launcher, which the player starts.
Result<StagedInstall> stage_shadps4(const Recipe& recipe, const Job& job, const std::vector<Path>& packages,
                                    const Path& staging, const Progress& progress) {
    const auto& [asset, launcher] = std::tie(job.asset, job.asset.dependency);
    if (!launcher) return fail("shadPS4 needs its reviewed Qt launcher component.");
    // The count is tested first, as the packages are then used by index. That staging is missing
    // matters for the end too: what lies in it after a failure comes from this attempt alone.
    if (packages.size() != 2 || recipe.format != "zip" || recipe.executable != "shadPS4QtLauncher.exe" ||
        launcher->repository != "shadps4-emu/shadps4-qtlauncher" || launcher->module != "shadPS4.exe" ||
        !catalogue::is_reviewed_companion(recipe, job.game_id, job.release.tag, *launcher) ||
        files::kind_of(staging) != files::Kind::missing)
        return fail("Invalid reviewed shadPS4 component arrangement.");
    // Both packages are checked before either is unpacked, so a bad one leaves nothing in staging.
    TRY(check_shadps4_package(packages[0], asset.size, asset.sha256));
    TRY(check_shadps4_package(packages[1], launcher->bytes, launcher->sha256));
    auto staged = unpack_shadps4(recipe, job, packages, staging, progress);
    // Removes a half-unpacked folder. The first error is still what is returned, unless the
    // removal fails as well.
    if (!staged && files::kind_of(staging) == files::Kind::folder && files::remove_tree(staging))
        return fail("Could not clean the incomplete shadPS4 staging folder.");
    return staged;
}

}

Result<StagedInstall> extract_managed_package(const Path& package, const Path& staging, std::string_view executable,
                                              std::string_view format, std::string_view game,
                                              const Progress& progress) {
    if (format != "zip" && format != "7z") return fail("Unsupported managed archive format.");
    // Checked before the unpacking, so that a bad selector leaves no files behind. with_executable
    // checks again, to get the shortened form.
    TRY(checked_selector(executable));
    auto files = TRY(format == "zip" ? archive::extract_zip_package(package, staging, progress)
                                     : archive::extract_7z_package(package, staging, progress, seven_zip_limits(game)));
    return with_executable(std::move(files), staging, executable);
}

Result<StagedInstall> stage_install(const Job& job, const std::vector<Path>& packages, const Path& staging,
                                    const Progress& progress) {
    // The order of the tests below matters: a setup program is recognised before anything else,
    // and shadPS4 before the general rules for dependencies, which would send it to stage_engine.
    const Recipe* recipe = catalogue::installer_recipe(job.game_id);
    if (!recipe) return fail("No installation adapter.");
    if (const auto& kind = recipe->installer_payload)
        return extract_installer_payload(*kind, packages.at(0), staging, recipe->executable, job.release.tag, progress);
    if (job.game_id == "shadps4") return stage_shadps4(*recipe, job, packages, staging, progress);
    const bool has_dependency = job.asset.dependency.has_value();
    // An executable with a dependency comes here only for doukutsu-rs, where the second package is
    // the game's data. For another game with a dependency the second package goes to stage_engine
    // or, for OpenTTD, to stage_with_graphics.
    if (recipe->format == "exe" && (!has_dependency || job.game_id == "doukutsu-rs"))
        return stage_program(*recipe, job, packages, staging, progress);
    if (!has_dependency)
        return extract_managed_package(packages.at(0), staging, TRY(executable_of(*recipe, job)), recipe->format,
                                       job.game_id, progress);
    // Only jobs with a dependency are left at this point, which both functions rely on.
    return (job.game_id == "openttd" ? stage_with_graphics : stage_engine)(*recipe, job, packages, staging, progress);
}

}
