/*
 * Keeps a fetched update on disk as two files, the package and a record with its manifest, size
 * and SHA-256. stage_update writes them, load_staged_update reads them back and repeats the tests
 * on version, address and signature, and clear_staged_update removes them. An empty result of
 * loading means that there is nothing to install, while a failure means that what lies there
 * cannot be used.
 */
#include "self_update/staged.h"
#include "base/digest.h"
#include "json/read.h"
#include "self_update/records.h"
#include "store/state_files.h"

namespace self_update {
namespace {

constexpr std::string_view package_name = "package.exe";

Path temporary_of(const Path& path) { return path.native() + ".pending"; }

// Of the file itself, or of what a link leads to.
bool is_there(const Path& path) {
    std::error_code ignored;
    return std::filesystem::exists(path, ignored);
}

const char* sentence_of(files::Step failed) {
    switch (failed) {
        case files::Step::create: return "Could not stage the update.";
        case files::Step::rename: return "Could not finish saving the update.";
        default: return "Could not save the update. Free some disk space and retry.";
    }
}

Result<> check_storage_folder(const Path& folder) {
    switch (files::kind_of(folder)) {
        case files::Kind::missing: case files::Kind::folder: return {};
        case files::Kind::link: return fail("Update storage must not be a link.");
        case files::Kind::unreadable: return fail("Update storage is unavailable.");
        default: return fail("Invalid update storage folder.");
    }
}

Result<std::string> read_package(const Path& path, const Staged& staged) {
    // A missing file passes this check and is reported by `file_size` below.
    TRY(check_storage_entry(path));
    std::error_code failure;
    const auto size = std::filesystem::file_size(path, failure);
    if (failure) return fail("The saved update is missing. Check again.");
    // The size is compared before the read, so a package of the wrong length is turned down
    // without being loaded or hashed.
    if (size != staged.size) return fail("The saved update is incomplete. Check again.");
    auto package = files::read_whole(path, staged.size);
    if (!package) return fail("Could not read the saved update.");
    if (sha256_hex(*package) != staged.sha256) return fail("The saved update changed. Check again to replace it.");
    return std::move(*package);
}

}

Result<> check_storage_entry(const Path& path) {
    switch (files::kind_of(path)) {
        case files::Kind::missing: case files::Kind::file: return {};
        case files::Kind::link: return fail("Update storage must not contain links.");
        case files::Kind::unreadable: return fail("Update storage is unavailable.");
        default: return fail("Invalid update storage file.");
    }
}

Result<> write_storage_file(const Path& folder, std::string_view name, std::string_view content) {
    if (files::make_folders(folder)) return fail("Could not create update storage.");
    TRY(check_storage_folder(folder));
    const Path path = folder / name, temporary = temporary_of(path);
    TRY(check_storage_entry(path));
    TRY(check_storage_entry(temporary));
    // A write that was cut short may have left its temporary file, which has to go before the new
    // content is written.
    if (files::remove(temporary)) return fail("Could not recover update staging.");
    if (const auto failed = files::replace(path, content, temporary)) return fail(sentence_of(*failed));
    return {};
}

// If the work stops between the two writes, an older record may stand beside the new package.
// read_package then finds another size or hash and refuses the pair.
Result<> stage_update(const Path& folder, const StagedUpdate& update) {
    TRY(write_storage_file(folder, package_name, update.package));
    const Staged staged{update.release.manifest, sha256_hex(update.package), update.package.size()};
    return write_storage_file(folder, store::staged_update.name, json::compact(staged));
}

Result<std::optional<StagedUpdate>> load_staged_update(const Path& folder, const net::Endpoints& endpoints,
                                                       const Path& program) {
    TRY(check_storage_folder(folder));
    const Path record = folder / store::staged_update.name;
    if (!is_there(record)) return std::nullopt;
    TRY(check_storage_entry(record));
    auto staged = TRY(store::read_state_file<Staged>(record, store::staged_update.limit));
    // The record's size is the limit for reading the package later, so it is checked first:
    // 67,108,864 bytes pass, one more does not.
    if (staged.size == 0 || staged.size > largest_package)
        return fail("The saved update has an invalid size. Check again to replace it.");
    TRY(ensure_updater_available(endpoints, program));
    // Just the manifest is moved out; read_package still needs `size` and `sha256` of `staged`.
    auto release = read_release(std::move(staged.manifest));
    if (!release) return fail("The saved release information is invalid.");
    // Once 1.3.0 itself is running, a staged 1.3.0 is no longer newer: it is cleared away and
    // counts as nothing, not as a failure.
    if (!is_update_of(program, *release)) {
        TRY(clear_staged_update(folder));
        return std::nullopt;
    }
    TRY(check_release_package(endpoints, *release));
    std::string package = TRY(read_package(folder / package_name, staged));
    if (!is_signed(endpoints, *release, package))
        return fail("The saved update did not pass signature verification. Check again.");
    return StagedUpdate{std::move(*release), std::move(package)};
}

Result<> clear_staged_update(const Path& folder) {
    TRY(check_storage_folder(folder));
    const Path record = folder / store::staged_update.name, package = folder / package_name;
    // The record goes first, so a removal that stops halfway leaves a package without a record,
    // which loading takes for nothing. The player's settings in the same folder are not in this
    // list and stay.
    for (const Path& path : {record, package, temporary_of(package), temporary_of(record)}) {
        TRY(check_storage_entry(path));
        if (files::remove(path)) return fail("Could not remove incomplete update data.");
    }
    return {};
}

}
