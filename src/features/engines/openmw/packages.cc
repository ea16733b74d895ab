/*
 * Keeps packages in folders named by their digest, compares them with their records and puts new
 * ones in place. A new package starts with `begin`, which clears old leftovers; the caller fills
 * the folder, `list_content` notes its plugins and archives, and `activate` moves it to its final
 * name. A stage that never gets that far is removed with its object. Verification first walks the
 * folder for entries that don't belong, then hashes the recorded files in parallel.
 */
#include "engines/openmw/packages.h"
#include "base/parallel.h"
#include "base/text.h"
#include "base/uuid.h"
#include "engines/openmw/component_import.h"
#include "engines/openmw/registry.h"
#include "engines/openmw/unpacking.h"
#include "files/ordinary_file.h"
#include "mod_formats/tes3_plugin.h"
#include "store/state_files.h"
#include <algorithm>
#include <set>

namespace engines::openmw {
namespace {

constexpr std::string_view staging_prefix = "staging-";

// What a package's folder must hold, as it is spelled.
struct Expected {
    std::set<std::string, std::less<>> files, folders;
};

Result<Expected> expected_content(const Package& package) {
    Expected expected;
    mod_formats::PackageNames names;
    for (auto& file : package.files) {
        TRY(files::check_archive_name(file.path));
        if (names.place(file.path) == mod_formats::PackageNames::Place::too_many_folders)
            return fail(too_many_folders);
        expected.files.insert(file.path);
        // Adds every parent folder from the inside out: "a/b/c.dds" gives "a/b", then "a". A
        // folder already in the set came with its own parents, so the loop can stop there.
        for (std::size_t end = file.path.rfind('/'); end != file.path.npos; end = file.path.rfind('/', end - 1))
            if (!expected.folders.insert(file.path.substr(0, end)).second) break;
    }
    return expected;
}

// `inside`: the folder's own path in the package, with a "/" at the end; empty for the package itself.
Result<> check_entries(const Path& folder, const std::string& inside, const Expected& expected, std::size_t& count) {
    const auto unexpected =
        fail("The imported package contains unexpected files. Reimport its original ZIP to repair it.");
    files::Failure failure;
    std::filesystem::directory_iterator entries(folder, failure);
    if (failure) return fail("The imported package directory could not be read.");
    for (; entries != std::filesystem::directory_iterator(); entries.increment(failure)) {
        // `count` is shared by the whole recursion, so an overfull package is given up early
        // however its entries are spread over folders.
        if (++count > expected.files.size() + expected.folders.size()) return unexpected;
        const auto kind = files::kind_of(entries->path());
        // Links are refused before any descent, so the walk can't leave the package.
        if (kind == files::Kind::link)
            return fail("An imported package entry is a link. Reimport its original ZIP to repair it.");
        const std::string path = inside + entries->path().filename().native();
        if (!is_valid_utf8(path)) return fail("An imported package filename is unsupported.");
        const bool is_folder = kind == files::Kind::folder;
        // The kind must fit as well: a folder with the name of an expected file is refused. A
        // missing file goes unnoticed here and is found when `verify_imported_package` hashes the
        // files.
        if (!(is_folder ? expected.folders : expected.files).contains(path)) return unexpected;
        if (is_folder) TRY(check_entries(entries->path(), path + '/', expected, count));
    }
    if (failure) return fail("An imported package entry could not be read.");
    return {};
}

Result<std::vector<std::string>> read_masters(const Path& plugin) {
    const auto input = archive::Input::of(TRY(files::open_ordinary_file(plugin)));
    if (!input) return fail("The selected file is unavailable.");
    return mod_formats::read_plugin_masters(*input);
}

Result<Fingerprint> fingerprint(const Path& path, const files::GoOn& go_on, HashFile& hash) {
    const auto size = TRY(files::open_ordinary_file(path)).size();
    // Checked before hashing, so that an oversized file is not read first.
    if (size && *size > largest_file) return fail("A mod file exceeds its budget.");
    auto sha256 = hash(path, go_on);
    if (!size || !sha256) {
        TRY(go_on(0));                                        // whoever was told to stop says so himself
        return fail("A mod file could not be read.");
    }
    return Fingerprint{*size, std::move(*sha256)};
}

}

Result<Fingerprint> hash_mod_file(const Path& path, const files::GoOn& go_on) {
    return fingerprint(path, [&](std::uint64_t) { return go_on(0); }, files::sha256_of_program);
}

Result<bool> is_as_recorded(const Path& path, const FileRecord& file, const files::GoOn& go_on, HashFile& hash) {
    // Counts down so that a finished check reports exactly the recorded size. For a record of 100
    // bytes, a file grown to 150 still reports 100, and one whose hash was already known reports
    // its 100 at the end.
    std::uint64_t untold = file.bytes;
    const auto tell = [&](std::uint64_t more) {
        more = std::min(more, untold);
        untold -= more;
        return go_on(more);
    };
    const Fingerprint now = TRY(fingerprint(path, tell, hash));
    TRY(go_on(untold));                                       // of what is known nothing is read
    // Records may spell the digest in either case, so it is lowered before comparing.
    return now == Fingerprint{file.bytes, ascii_lower(file.sha256)};
}

Path package_folder(const Path& storage, const Package& package) {
    return storage / "packages" / ascii_lower(package.archive_sha256);
}

void remove_unneeded(const Path& storage) {
    // Asked first so that a missing registry counts as unreadable, and not as one that needs no
    // packages.
    const bool is_known = files::kind_of(storage / store::mod_registry.name) == files::Kind::file;
    const auto registry = is_known ? load_mod_registry(storage) : fail("");
    if (!registry) return;                                    // lost or damaged: every package may be needed
    std::set<std::string> needed;
    for (auto& [id, package] : registry->packages) needed.insert(ascii_lower(package.archive_sha256));
    // Earlier versions of a mod count as needed too, so their packages stay.
    for (auto& [id, versions] : registry->history)
        for (auto& package : versions) needed.insert(ascii_lower(package.archive_sha256));
    files::Failure failure;
    for (std::filesystem::directory_iterator entry(storage / "packages", failure), end; !failure && entry != end;
         entry.increment(failure)) {
        const std::string name = entry->path().filename();
        // Only folders named like a digest are considered. Those starting with "staging-" or
        // "preserved-" are therefore left alone here.
        if (!is_sha256_text(name) || needed.contains(name)) continue;
        (void)files::remove(choice_file(storage, name));
        (void)files::remove_tree(entry->path());
    }
}

Result<> verify_imported_package(const Path& storage, const Package& package, const files::GoOn& go_on,
                                 HashFile& hash) {
    const Path folder = package_folder(storage, package);
    TRY(ensure_mod_storage_folder(folder));
    std::size_t count = 0;
    // The walk comes first because it is cheap beside hashing and finds extra entries, which
    // hashing the recorded files would never meet.
    TRY(check_entries(folder, "", TRY(expected_content(package)), count));
    return in_parallel(package.files.size(), [&](std::size_t i) -> Result<> {
        const FileRecord& file = package.files[i];
        if (TRY(is_as_recorded(folder / file.path, file, go_on, hash))) return {};
        return fail(package.title +
                    " has changed or is damaged. Reimport its original ZIP; your current files are preserved.");
    });
}

Result<PackageStaging> PackageStaging::begin(const Path& storage) {
    const Path packages = storage / "packages";
    TRY(ensure_mod_storage_folder(packages));
    // This needs no staging name, while the loop below takes only such names; together they clear
    // both finished and unfinished leftovers.
    remove_unneeded(storage);
    files::Failure failure;
    std::filesystem::directory_iterator entry(packages, failure), end;
    for (; !failure && entry != end; entry.increment(failure))
        if (is_temporary_name(entry->path().filename().native(), staging_prefix))
            (void)files::remove_tree(entry->path());
    // The object exists before its folder does, so a failure in the next step is cleaned up by the
    // destructor as well.
    PackageStaging staging(storage, packages / (std::string(staging_prefix) + Uuid::random().text()));
    TRY(ensure_mod_storage_folder(staging.folder()));
    return staging;
}

PackageStaging::~PackageStaging() {
    // The path is empty after a move or a successful `activate`, and then nothing is removed.
    if (!staged.empty()) (void)files::remove_tree(staged);
}

Result<> PackageStaging::list_content(Package& package, const char* built_in_refusal) const {
    // With data root "Data Files", "Data Files/a.esp" is noted as "a.esp", while "Data
    // Files/textures/x.dds" still has a "/" after the prefix and is passed over.
    const std::string root = package.data_root.empty() ? "" : package.data_root + '/';
    for (auto& file : package.files) {
        if (!file.path.starts_with(root)) continue;
        const std::string name = file.path.substr(root.size());
        if (name.contains('/')) continue;
        if (same_ignoring_ascii_case(name, "builtin.omwscripts")) return fail(built_in_refusal);
        const std::string kind = mod_formats::file_kind(name);
        if (kind == "bsa") package.archives.push_back(name);
        else if (kind == "omwscripts") package.plugins[name] = {};
        else if (mod_formats::is_content_plugin_name(name))
            package.plugins[name] = TRY(read_masters(staged / file.path));
    }
    return {};
}

Result<> PackageStaging::activate(const Package& package, const Wording& wording) {
    const Path packages = storage / "packages", place = package_folder(storage, package);
    if (files::kind_of(place) == files::Kind::missing) {
        // Without replacing, so a folder that appeared since the check above makes this fail
        // instead of being overwritten.
        if (files::rename_without_replace(staged, place)) return fail(wording.not_activated);
    } else if (files::is_link(place)) {
        return fail(wording.linked);
    } else if (verify_imported_package(storage, package)) {
        // The same content is already in place, so the new copy is dropped and the call still
        // succeeds.
        if (files::remove_tree(staged)) return fail(wording.not_removed);
    } else {
        // The two change places at once, so that there is a package at any moment.
        const Path preserved = packages / ("preserved-" + Uuid::random().text());
        // The stage takes the "preserved-" name first, so that the exchange leaves the damaged
        // package under it. If the exchange fails, the stage gets its old name back and the
        // destructor can remove it.
        if (files::rename_without_replace(staged, preserved)) return fail(wording.not_preserved);
        if (files::exchange(preserved, place)) {
            (void)files::rename(preserved, staged);
            return fail(wording.not_repaired);
        }
    }
    // From here on the destructor has nothing to remove.
    staged.clear();
    (void)files::flush_folder(packages);
    return {};
}

std::string title_of_archive(const Path& archive) {
    const std::string title = archive.stem();
    // The limit counts characters, not bytes, so the cut doesn't split a letter.
    return title.empty() || !is_valid_utf8(title) ? "Imported mod" : std::string(first_characters(title, 80));
}

// The id and version are cut from the digest, so the same digest always gives the same ones.
// Without a `mod_id` the id is "local-" and the first 24 characters of the digest; the version
// takes the first 16.
Package new_package(std::string title, std::string sha256, const std::optional<std::string>& mod_id) {
    Package package{.title = std::move(title), .game_id = "openmw", .archive_sha256 = std::move(sha256)};
    package.id = mod_id.value_or("local-" + package.archive_sha256.substr(0, 24));
    package.version = "sha256-" + package.archive_sha256.substr(0, 16);
    return package;
}

}
