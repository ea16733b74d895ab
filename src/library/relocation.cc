/*
 * Carries a library entry over to new folders. A map from old roots to new ones is built first;
 * then the entry's paths, and the arguments that have paths in them, are rewritten by it. The old
 * folders must still exist at that time, since their canonical paths are asked for, and the entry
 * is not touched before all of them are known.
 */
#include "library/relocation.h"
#include "base/text.h"
#include <algorithm>

namespace library {
namespace {

struct Relocation {
    const files::RelocatedRoots& roots;

    void operator()(Path& path) const { path = files::rebase_relocated_path(roots, path); }

    void operator()(InstalledVersion& version) const {
        (*this)(version.root);
        (*this)(version.executable);
    }

    // One side of a setup pair; the entry itself is the other.
    void what_starts(auto& side) const {
        (*this)(side.executable);
        if (side.working_directory) (*this)(*side.working_directory);
        side.arguments = rebase_path_arguments(side.arguments, roots);
        if (!side.managed) return;
        (*this)(side.managed->current);
        for (InstalledVersion& version : side.managed->previous) (*this)(version);
    }
};

// Programs under Wine are given Linux paths as "Z:\\games\\old" too. What moved is written as it was found.
std::string rebase_value(const std::string& value, const files::RelocatedRoots& roots) {
    // With /old moved to /new, "Z:\\old\\a" is split into "Z:" and "\\old\\a", looked up as
    // "/old/a", and put together again as "Z:\\new\\a".
    const std::string drive = value.starts_with("Z:") || value.starts_with("z:") ? value.substr(0, 2) : "";
    std::string path = value.substr(drive.size());
    const bool has_backslashes = path.starts_with('\\');
    if (has_backslashes) std::ranges::replace(path, '\\', '/');
    const Path moved = files::rebase_relocated_path(roots, path);
    // What did not move goes back as it came, so slashes of both kinds in one value are not evened
    // out.
    if (moved == path || !is_valid_utf8(moved.native())) return value;
    path = moved;
    if (has_backslashes) std::ranges::replace(path, '/', '\\');
    return drive + path;
}

}

Result<> relocate(Entry& entry, const std::map<Path, Path>& new_folders) {
    files::RelocatedRoots roots;
    for (auto& [old, moved] : new_folders) {
        files::Failure failure;
        // Each folder is entered as given and with its links resolved, because stored paths may
        // have either form.
        roots[old] = roots[std::filesystem::canonical(old, failure)] = moved;
        if (failure) return fail("The original installation is unavailable.");
    }
    const Relocation relocation{roots};
    relocation.what_starts(entry);
    if (entry.other_setup_target) relocation.what_starts(*entry.other_setup_target);
    if (entry.testing) relocation(entry.testing->version);
    // Roots from earlier moves follow as well: after A went to B, a move of B to C makes A lead
    // straight to C.
    for (auto& [old, present] : entry.relocated_roots) present = files::rebase_relocated_path(roots, present);
    entry.relocated_roots.merge(roots);                       // one that stood for the played copy goes on doing so
    return {};
}

std::vector<std::string> rebase_path_arguments(const std::vector<std::string>& arguments,
                                               const files::RelocatedRoots& roots) {
    std::vector<std::string> rebased = arguments;
    for (auto& argument : rebased) {
        const auto equals = argument.starts_with('-') ? argument.find('=') : argument.npos;
        const std::string name = equals == argument.npos ? "" : argument.substr(0, equals + 1);
        argument = name + rebase_value(argument.substr(name.size()), roots);
    }
    return rebased;
}

bool is_named(const std::vector<std::string>& arguments, const Path& folder) {
    return std::ranges::any_of(arguments, [&](std::string argument) {
        std::ranges::replace(argument, '\\', '/');
        // The slash at both ends makes only whole folder names match: "/games/old" and
        // "-data=/games/old/x" name /games/old, "/games/older" does not.
        return (argument + '/').contains((folder / "").native());
    });
}

}
