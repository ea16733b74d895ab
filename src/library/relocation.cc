#include "library/relocation.h"

namespace library {
namespace {

struct Relocation {
    const files::RelocatedRoots& roots;

    void operator()(Path& path) const { path = files::rebase_relocated_path(roots, path); }

    // "-data=FOLDER" names a folder as "FOLDER" does.
    void operator()(std::string& argument) const {
        const std::size_t equals = argument.starts_with('-') ? argument.find('=', 1) : argument.npos;
        const std::size_t start = equals == argument.npos ? 0 : equals + 1;
        const Path old = argument.substr(start), moved = files::rebase_relocated_path(roots, old);
        if (moved != old) argument.replace(start, argument.npos, moved.native());
    }

    void operator()(InstalledVersion& version) const {
        (*this)(version.root);
        (*this)(version.executable);
    }

    // One side of a setup pair; the entry itself is the other.
    void what_starts(auto& side) const {
        (*this)(side.executable);
        if (side.working_directory) (*this)(*side.working_directory);
        for (std::string& argument : side.arguments) (*this)(argument);
        if (!side.managed) return;
        (*this)(side.managed->current);
        for (InstalledVersion& version : side.managed->previous) (*this)(version);
    }
};

}

Result<> relocate(Entry& entry, const std::map<Path, Path>& new_folders) {
    files::RelocatedRoots roots;
    for (auto& [old, moved] : new_folders) {
        files::Failure failure;
        roots[old] = roots[std::filesystem::canonical(old, failure)] = moved;
        if (failure) return fail("The original installation is unavailable.");
    }
    const Relocation relocation{roots};
    relocation.what_starts(entry);
    if (entry.other_setup_target) relocation.what_starts(*entry.other_setup_target);
    if (entry.testing) relocation(entry.testing->version);
    for (auto& [old, present] : entry.relocated_roots) present = files::rebase_relocated_path(roots, present);
    for (auto& [old, moved] : roots) entry.relocated_roots[old] = moved;
    return {};
}

}
