/*
 * Turns a ZIP archive into an installed package: it hashes the archive, stages its files, hashes
 * it again and then activates the staged folder. The whole ZIP directory is judged first, so a
 * member refused there means that no member has been written. The list from that check steers the
 * unpacking and afterwards becomes the package's own file list. Each step hands its failure
 * straight to the caller, so nothing is activated unless all steps before it succeeded.
 */
#include "engines/openmw/zip_import.h"
#include "engines/openmw/packages.h"
#include "engines/openmw/unpacking.h"
#include "files/guards.h"
#include "files/ordinary_file.h"
#include "mod_formats/mod_archive.h"

namespace engines::openmw {
namespace {

constexpr Unpacking::Wording unpacking = {
    "The ZIP contains an invalid entry.", "A mod file could not be staged.", "A mod file could not be flushed.",
    {"The ZIP data is corrupt.", "A ZIP member exceeded its declared size.", "A ZIP member is incomplete.",
     no_storage}};

constexpr PackageStaging::Wording activation = {
    "The staged package could not be activated.", "The package destination is a link.",
    "The redundant staging copy could not be removed.", "The changed files could not be preserved before repair.",
    "Repair did not finish. Your previous files have been preserved."};

struct Members {
    // Positions in the ZIP directory, parallel to `files`: `entries[k]` is the member whose name
    // and size stand in `files[k]`. Folders are in neither, so with a folder at 0 and a file at 1
    // the first pair is 1 and that file.
    std::vector<std::size_t> entries;
    std::vector<FileRecord> files;                            // what they hold
    std::string data_root;
};

// Judges the whole directory before anything is written.
Result<Members> review(const archive::Zip& zip) {
    Members members;
    mod_formats::PackageNames names;
    std::uint64_t total = 0;
    for (std::size_t i = 0; i < zip.entries().size(); ++i) {
        const archive::ZipEntry& entry = zip.entries()[i];
        if (!is_whole(zip, entry)) return fail(unpacking.unreadable);
        const std::string name = mod_formats::member_name(entry);
        TRY(files::check_archive_name(name));
        // Folder names go into `names` too, so a repeated folder entry is refused like a repeated
        // file.
        if (!is_plain(entry) || !names.add(name)) return fail("The ZIP contains duplicate, linked or encrypted files.");
        if (name.ends_with('/')) continue;
        if (!mod_formats::is_importable_member(name) || mod_formats::has_part(name, "fomod"))
            return fail("This package contains an installer, native code or MWSE files. Choose its prepared "
                        "OpenMW-only data files.");
        // Sizes are what the archive declares, in 64 bits: 100 bytes so far plus 2^64 - 50 would
        // wrap to 50, so a wrapped sum is refused before it is compared with the limit.
        if (__builtin_add_overflow(total, entry.size, &total)) return fail("Mod package size overflow.");
        if (entry.size > largest_file || total > largest_package)
            return fail("The expanded mod exceeds the 8 GiB import limit.");
        TRY(place_file(names, name, unpacking.not_created, too_many_folders));
        members.entries.push_back(i);
        members.files.push_back({name, entry.size, {}});
    }
    members.data_root = TRY(mod_formats::find_only_data_root(paths_of(members.files)));
    return members;
}

Result<Members> unpack(const Path& archive, const Path& folder, const files::GoOn& go_on) {
    const auto input = archive::Input::of(TRY(files::open_ordinary_file(archive)));
    if (!input) return fail("Invalid ZIP.");
    // Checks the raw input before the ZIP reader opens it.
    TRY(mod_formats::check_zip_directory(*input));
    const auto zip = archive::Zip::open(*input);
    if (!zip) return fail("The ZIP archive could not be opened.");
    Members members = TRY(review(*zip));
    const Unpacking unpack(folder, unpacking, in_bytes_of(*input, members.files, go_on));
    TRY(unpack.begin(members.files));
    TRY(unpack.write(*zip, members.entries, members.files));
    TRY(unpack.finish());
    return members;
}

}

Result<Package> import_mod_zip(const Path& storage, const Path& archive, const files::GoOn& go_on) {
    const Fingerprint fingerprint = TRY(hash_mod_file(archive, go_on));
    PackageStaging staging = TRY(PackageStaging::begin(storage));
    Members members = TRY(unpack(archive, staging.folder(), go_on));
    // `unpack` opens the archive again by its path, after the first hash. Equal hashes before and
    // after tie the staged files to the fingerprint that the package records.
    if (TRY(hash_mod_file(archive, go_on)) != fingerprint) return fail("The selected archive changed during import.");
    Package package = new_package(title_of_archive(archive), fingerprint.sha256, {});
    package.files = std::move(members.files);
    package.data_root = std::move(members.data_root);
    TRY(staging.list_content(
        package, "Built-in engine script replacements need manual setup; choose ordinary OpenMW mod data."));
    TRY(staging.activate(package, activation));
    return package;
}

}
