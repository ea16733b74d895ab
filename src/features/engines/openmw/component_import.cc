/*
 * Turns a choice of data folders from an already unpacked archive into an installed package. The
 * saved plan is read and checked first, then the chosen folders are merged into one file list in
 * which later choices override earlier ones. The files are linked or copied into a staging folder,
 * checked against the plan while that happens, flushed, and only then moved into place. A failure
 * before that move discards the staging folder. The package's digest covers both archive and
 * choice, so a remembered choice can later be checked by computing the digest again.
 */
#include "engines/openmw/component_import.h"
#include "base/digest.h"
#include "base/parallel.h"
#include "base/text.h"
#include "engines/openmw/packages.h"
#include "engines/openmw/pending_imports.h"
#include "engines/openmw/registry.h"
#include "files/guards.h"
#include "mod_formats/openmw_archive.h"
#include "store/state_files.h"
#include <algorithm>
#include <charconv>
#include <set>

namespace engines::openmw {
namespace {

constexpr PackageStaging::Wording activation = {
    "The prepared mod could not be activated.", "The package destination changed.", "Redundant stage cleanup failed.",
    "Changed files could not be preserved.", "Repair did not finish; the original files were retained."};

// Nobody but the launcher writes the record, but it may have been damaged since.
Result<> check_record(const Pending& pending) {
    const auto changed = fail("The prepared archive record changed. Cancel and import it again.");
    if (pending.files.empty() || pending.files.size() > 10'000 || !is_sha256_in_any_case(pending.source_sha256))
        return fail("The prepared archive record is invalid. Cancel and import it again.");
    // Paths are collected in lower case, so "Textures/A.dds" and "textures/a.dds" count as a
    // duplicate and the record is refused.
    std::set<std::string> seen;
    std::uint64_t total = 0;
    for (auto& file : pending.files) {
        TRY(files::check_archive_name(file.path));
        // The sizes come from the record, so the sum is checked for overflow before the limits: a
        // wrapped total could look small enough.
        if (__builtin_add_overflow(total, file.bytes, &total)) return fail("Archive size overflow.");
        if (file.bytes > largest_file || total > largest_package || !is_sha256_in_any_case(file.sha256) ||
            !seen.insert(ascii_lower(file.path)).second)
            return changed;
    }
    return {};
}

Result<Pending> read_pending(const Path& import, const std::string& token, const ImportTarget& target) {
    const auto& [name, limit] = store::openmw_import_plan;
    auto pending = TRY(store::read_state_file<Pending>(import / name, limit));
    // The plan must belong to this token, profile and mod, and to the very revision it was made
    // for. A profile that has changed since then needs a new plan.
    if (pending.plan.token != token || pending.profile_id != target.profile_id || pending.mod_id != target.mod_id ||
        pending.revision != target.revision)
        return fail("The profile changed during import. Cancel this plan and choose the archive again.",
                    "outdated_plan");
    TRY(check_record(pending));
    return pending;
}

// The data root for which "component-N" stands.
std::optional<std::size_t> root_of_component(std::string_view id) {
    constexpr std::string_view prefix = "component-";
    if (!id.starts_with(prefix)) return std::nullopt;
    id.remove_prefix(prefix.size());
    // `from_chars` takes no plus sign, so one is dropped here: "component-+2" gives 2.
    if (id.starts_with('+')) id.remove_prefix(1);
    std::size_t root = 0;
    const auto read = std::from_chars(id.begin(), id.end(), root);
    // The number must fill the whole rest of the text. "component-2" gives 2, while "component-"
    // and "component-2x" give nothing.
    return read.ec == std::errc() && read.ptr == id.end() ? std::optional(root) : std::nullopt;
}

// A file of the package, and the one that was taken out of the archive.
struct Selected { FileRecord file; const FileRecord* staged; };

// The result is ordered by lower-case path. Its `staged` pointers lead into `pending.files`, so
// `pending` must outlive it and stay unchanged.
Result<std::vector<Selected>> select_files(const Pending& pending, const std::vector<std::string>& components) {
    const auto roots = mod_formats::distinct_data_roots(paths_of(pending.files));
    // The N of "component-N" is an index into this list, so it has a meaning only together with
    // the roots of this archive. Files below none of the roots are left out.
    std::vector<std::vector<const FileRecord*>> by_root(roots.size());
    for (auto& file : pending.files)
        if (const auto root = mod_formats::find_data_root(roots, file.path)) by_root[*root].push_back(&file);

    std::map<std::string, Selected> selected;                 // by path in lower case
    for (auto& component : components) {
        const auto root = root_of_component(component);
        if (!root || *root >= roots.size()) return fail("An import component is no longer available.");
        for (auto* staged : by_root[*root]) {
            const std::string path(mod_formats::path_below(roots[*root], staged->path));
            // The key ignores case, so a later component also replaces a file that is spelled
            // differently. If the first brings "Textures/a.dds" and the second "textures/A.dds",
            // one entry remains, with the second's spelling and content.
            selected.insert_or_assign(ascii_lower(path), Selected{{path, staged->bytes, staged->sha256}, staged});
        }
    }
    if (selected.empty()) return fail("The selected components contain no data files.");
    std::vector<Selected> files;
    for (auto& [key, file] : selected) {
        if (!mod_formats::is_importable_member(file.file.path))
            return fail("An unsupported file appeared in the import plan.");
        files.push_back(std::move(file));
    }
    return files;
}

// Names the archive and the choice: the same components in another order are another package.
std::string digest_of(const Pending& pending, const std::vector<std::string>& components) {
    // The length is given because a view made from the literal alone would end at the zero byte
    // and be empty.
    constexpr std::string_view zero("\0", 1);
    Sha256 digest;
    // The zero byte before each part keeps the parts apart: "ab", "c" and "a", "bc" give different
    // digests. Changing this text, the separator or the order gives the same choice another
    // digest, and choices remembered earlier would no longer be recognised.
    digest.add("tolvu-openmw-components-v1");
    digest.add(zero);
    digest.add(pending.source_sha256);
    for (auto& component : components) digest.add(zero), digest.add(component);
    return hex(digest.finish());
}

// Without it the player has to know himself what he took, so it may fail.
void remember_choice(const Path& storage, const Package& package, const std::vector<std::string>& components) {
    const Path file = choice_file(storage, package.archive_sha256);
    if (ensure_mod_storage_folder(file.parent_path()))
        (void)store::write_state_file(file, components, store::openmw_choice.limit);
}

// The prepared file gets a second name in the package, or a copy where the disk has no such names.
Result<> take_over(const Path& from, const Path& to, const FileRecord& file, const files::GoOn& go_on) {
    const auto changed = fail("Prepared files changed. Cancel and choose the archive again.");
    // `link` returns an error, so this branch is the one where linking worked. Nothing was read in
    // that case, so the file is compared with the record now. After a copy the digest is already
    // known from the bytes that passed through, and no second reading is needed.
    if (!files::link(from, to)) return TRY(is_as_recorded(to, file, go_on)) ? Result<>() : changed;
    Sha256 digest;
    const auto copied = files::copy(from, to, go_on, &digest);
    if (!copied)
        return std::unexpected(copied.error().worded({"The selected file is unavailable.",
                                                      "The selected files could not be staged.",
                                                      "Prepared mod data became unavailable.", no_storage}));
    return *copied == file.bytes && hex(digest.finish()) == ascii_lower(file.sha256) ? Result<>() : changed;
}

}

Path choice_file(const Path& storage, std::string_view package) { return storage / "choices" / package; }

Result<Package> finish_pending_import(const Path& storage, const std::string& token,
                                      const std::vector<std::string>& components, const ImportTarget& target,
                                      const Progress& progress) {
    const Path import = TRY(pending_import_folder(storage, token));
    const Pending pending = TRY(read_pending(import, token, target));
    // Between 1 and 64 components are accepted, all of them different. Their order is kept, as it
    // decides which files win and enters the digest.
    if (components.empty() || components.size() > 64 || !all_different(components))
        return fail("Choose one or more distinct data components.");
    const auto selected = TRY(select_files(pending, components));

    Package package = new_package(pending.plan.title, digest_of(pending, components), target.mod_id);
    for (auto& file : selected) package.files.push_back(file.file);
    // The total must be known before work starts, so the package's files are listed before this.
    const files::GoOn go_on = progress(size_of(package.files));
    PackageStaging staging = TRY(PackageStaging::begin(storage));
    // All folders exist before the parallel work begins, so no task has to make one.
    TRY(make_folders(staging.folder(), package.files));
    // The tasks can't write to the same name, since the selected paths differ even when case is
    // ignored. The source keeps its path in the archive and the target has the path below the
    // root: from root "Data Files", "Data Files/a.esp" becomes "a.esp".
    TRY(in_parallel(selected.size(), [&](std::size_t i) {
        const auto& [file, staged] = selected[i];
        return take_over(import / "files" / staged->path, staging.folder() / file.path, *staged, go_on);
    }));
    // This comes before activation, as a package moved into place first could be left with
    // incomplete files after a power failure.
    if (files::flush_disk(staging.folder())) return fail("The selected files could not be saved.");
    // The plugins are read from the staging folder, so this has to follow the copying and precede
    // `activate`, after which the folder is gone.
    TRY(staging.list_content(package, "Built-in engine scripts cannot be replaced by a mod import."));
    TRY(staging.activate(package, activation));
    remember_choice(storage, package, components);
    return package;
}

std::vector<std::string> components_taken(const Path& storage, const Pending& pending, const std::string& package) {
    auto components =
        store::read_state_file<std::vector<std::string>>(choice_file(storage, package), store::openmw_choice.limit);
    // The remembered list counts only if it gives the package's digest together with this archive.
    // A missing, altered or foreign list ends as an empty answer and not as an error.
    if (!components || digest_of(pending, *components) != package) return {};
    return std::move(*components);
}

}
