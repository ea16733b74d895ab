/*
 * Rewrites the paths in an entry after folders have moved or another version has taken the place
 * of the installed one. `move_versions` first collects the old and new folders of the recorded
 * versions, then rewrites where programs lie, and leaves the rest to `follow_files`. That one
 * rewrites how the game starts and adds the pairs to `relocated_roots`, by which old paths can
 * still be followed later. `relocate` begins the same work from a list of moved folders.
 */
#include "library/relocation.h"
#include "base/text.h"
#include "files/version_folders.h"
#include <algorithm>

namespace library {
namespace {

// Applies one set of roots to whatever holds paths. It keeps only a reference, so the roots must
// outlive it, and changes made to them meanwhile take effect.
struct Relocation {
    const files::RelocatedRoots& roots;

    void operator()(Path& path) const { path = files::rebase_relocated_path(roots, path); }

    void operator()(InstalledVersion& version) const {
        (*this)(version.root);
        (*this)(version.executable);
    }

    // Kept apart from `programs` because the played side gets its start rewritten in
    // `follow_files`, with more folders than are known here.
    void how_it_starts(Target& target) const {
        if (target.working_directory) (*this)(*target.working_directory);
        target.arguments = rebase_path_arguments(target.arguments, roots);
    }
    void programs(Target& target) const {
        (*this)(target.executable);
        if (!target.managed) return;
        (*this)(target.managed->current);
        for (InstalledVersion& version : target.managed->previous) (*this)(version);
    }
};

// Programs under Wine are given Linux paths as "Z:\\games\\old" too. What moved is written as it was found.
std::string rebase_value(const std::string& value, const files::RelocatedRoots& roots) {
    // With "/games/old" moved to "/new", "Z:\games\old\a.bin" is split into "Z:" and
    // "/games/old/a.bin", becomes "/new/a.bin" and is put together as "Z:\new\a.bin".
    const std::string drive = value.starts_with("Z:") || value.starts_with("z:") ? value.substr(0, 2) : "";
    std::string path = value.substr(drive.size());
    const bool has_backslashes = path.starts_with('\\');
    if (has_backslashes) std::ranges::replace(path, '\\', '/');
    const Path moved = files::rebase_relocated_path(roots, path);
    // The value as given is returned, not the one with its slashes turned, so an argument that
    // names nothing moved keeps its exact spelling.
    if (moved == path || !is_valid_utf8(moved.native())) return value;
    path = moved;
    if (has_backslashes) std::ranges::replace(path, '/', '\\');
    return drive + path;
}

}

files::RelocatedRoots folders_of_next(const InstalledVersion& old, const InstalledVersion& next) {
    const Path old_program = program_in(old), next_program = program_in(next);
    // Without both programs there is nothing to line the inner folders up by, so only the roots
    // are paired.
    if (old_program.empty() || next_program.empty()) return {{old.root, next.root}};
    const auto folders = files::version_folders(old_program, next_program);
    // Joining an empty folder would leave a slash at the end of the root, which makes it another
    // key.
    const auto in = [](const Path& root, const Path& folder) { return folder.empty() ? root : root / folder; };
    files::RelocatedRoots roots;
    Path folder = old_program.parent_path(), there = next_program.parent_path();
    while (true) {                                            // each on the way, as any may change its name some day
        roots[in(old.root, folder)] = in(next.root, there);
        // The root is paired last. The loop gets there because `program_in` gives relative paths,
        // whose parents end in an empty one.
        if (folder.empty()) return roots;
        folder = folder.parent_path();
        // Inside the version folder both sides climb together, as names may differ there. Outside
        // it the next version uses the same names as the old one.
        there = files::path_inside(folders.old, folder) ? there.parent_path() : folder;
    }
}

// Works backwards from the pairs. With "/g/v1/bin" now standing for "/g/v2/bin" and the current
// program "/g/v2/bin/run", the answer for root "/g/v1" is "bin/run". The file name is the current
// one, and the path is empty if no pair fits.
Path program_of_earlier(const Entry& entry, const Path& root) {
    const auto* installed = installation(entry);
    if (!installed) return {};
    const Path& program = installed->current.executable;
    for (auto& [old, present] : entry.relocated_roots)
        if (const auto inside = files::path_inside(root, old); inside && present == program.parent_path())
            return *inside / program.filename();
    return {};
}

void follow_files(Entry& entry, files::RelocatedRoots new_folders) {
    // Comes before folders are taken out below, as the played side has to follow all of them.
    Relocation{new_folders}.how_it_starts(entry.now);
    // Earlier pairs are moved along, so that no chains arise: A to B, followed by B to C, becomes
    // A to C.
    for (auto& [old, present] : entry.relocated_roots) present = files::rebase_relocated_path(new_folders, present);
    // What a setup wizard built in its old folder is still played there.
    if (const auto& other = entry.other)
        std::erase_if(new_folders, [&](auto& root) { return files::path_inside(root.first, other->executable); });
    entry.relocated_roots.merge(new_folders);                 // one that stood for the played copy goes on doing so
}

void move_versions(Entry& entry, const files::RelocatedRoots& new_folders) {
    const Relocation relocation{new_folders};
    files::RelocatedRoots all_folders = new_folders;          // the next version may call some of them otherwise
    // The list points into the entry, so this loop has to be done before the paths are rewritten
    // below: it needs the old roots.
    for (const InstalledVersion* version : recorded_versions(entry)) {
        if (entry.relocated_roots.contains(version->root)) continue;            // what names it means the played one
        InstalledVersion moved = *version;
        relocation(moved);
        // Pairs that the caller gave win, as merging does not replace them.
        if (moved.root != version->root) all_folders.merge(folders_of_next(*version, moved));
    }
    relocation.programs(entry.now);
    if (entry.other) {
        relocation.programs(*entry.other);
        // `follow_files` rewrites the start of `now` only, so the other side gets its own here.
        relocation.how_it_starts(*entry.other);
    }
    if (entry.testing) relocation(entry.testing->version);
    std::ranges::for_each(entry.left_by_repairs, relocation);
    follow_files(entry, std::move(all_folders));
}

void move_versions(UninstalledGame& game, const files::RelocatedRoots& new_folders) {
    std::ranges::for_each(game.left_behind, Relocation{new_folders});
    // The elements of a set cannot be changed in place, so a new one is built.
    std::set<Path> settled;
    for (const Path& root : game.settled) settled.insert(files::rebase_relocated_path(new_folders, root));
    game.settled = std::move(settled);
    move_versions(game.entry, new_folders);
}

Result<> relocate(Entry& entry, const std::map<Path, Path>& new_folders) {
    files::RelocatedRoots roots;
    for (auto& [old, moved] : new_folders) {
        files::Failure failure;
        // Recorded paths may spell a folder as given or with its links resolved, so both lead to
        // the new place. The old folder must still exist at this point; if it does not, the entry
        // is left as it was.
        roots[old] = roots[std::filesystem::canonical(old, failure)] = moved;
        if (failure) return fail("The original installation is unavailable.");
    }
    move_versions(entry, roots);
    return {};
}

std::vector<std::string> rebase_path_arguments(const std::vector<std::string>& arguments,
                                               const files::RelocatedRoots& roots) {
    std::vector<std::string> rebased = arguments;
    for (auto& argument : rebased) {
        // Only an option is split at "=": of "--rom=/games/old/a" the part "--rom=" is kept and
        // the rest is rebased. In a bare path "=" may be part of a name, so that is taken whole.
        const auto equals = argument.starts_with('-') ? argument.find('=') : argument.npos;
        const std::string name = equals == argument.npos ? "" : argument.substr(0, equals + 1);
        argument = name + rebase_value(argument.substr(name.size()), roots);
    }
    return rebased;
}

bool is_named(const std::vector<std::string>& arguments, const Path& folder) {
    return std::ranges::any_of(arguments, [&](std::string argument) {
        std::ranges::replace(argument, '\\', '/');
        // Both sides end in a slash, so "/games/old" is found at the end of an argument, but not
        // in "/games/older".
        return (argument + '/').contains((folder / "").native());
    });
}

}
