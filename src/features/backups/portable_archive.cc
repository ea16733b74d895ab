/*
 * Reads a portable backup and proves its contents before they are used. Opening compares the
 * manifest with its stored digest, refuses a foreign format, builds the download job anew from the
 * recorded package and counts the archive's entries against both lists. The copying methods then
 * check each member's size and digest, and write the files only when they get a target. Members
 * are found by position, packages in the order of the job's parts and saves in the order of the
 * manifest, so neither order may change between writing and reading.
 */
#include "backups/portable_archive.h"
#include "base/digest.h"
#include "base/text.h"
#include "downloads/cache.h"
#include "downloads/checks.h"
#include "files/guards.h"
#include "json/read.h"
#include <fmt/format.h>
#include <set>

namespace backups {

using files::OwnedFile;
using json::required, library::InstalledVersion;

constinit const json::Record PortableManifest::table = {"Manifest", json::strict, {
    required("format", &PortableManifest::format),
    required("game", &PortableManifest::game),
    required("package", &PortableManifest::package),
    required("saves", &PortableManifest::saves)}};

namespace {

constexpr MemberWords member_words(const char* uncreated) {
    return {.missing = "A portable backup file is missing.",
            .unexpected = "A portable backup file has an unexpected format or size.",
            .uncreated = uncreated,
            .changed = "A portable backup file failed SHA-256 verification."};
}

}

// The first part becomes `publisher/0`, the second `publisher/1`, because the size is read before
// the new member joins the list. Whoever fills these members has to walk `job_download_parts` in
// the same order.
std::vector<OwnedFile> publisher_members(const downloads::Job& job) {
    std::vector<OwnedFile> members;
    for (auto& part : downloads::job_download_parts(job))
        members.push_back({fmt::format("publisher/{}", members.size()), part.sha256, part.size});
    return members;
}

// `PortableArchive::open` refuses a manifest whose package still has a root, an executable, files
// or prepared data, so these have to be emptied before the record is written.
InstalledVersion without_computer(InstalledVersion version) {
    version.root.clear();
    version.executable.clear();
    version.files.clear();
    version.bytes = 0;
    version.data_prepared = false;
    version.restored_at = 0;
    return version;
}

// Only the last extension counts, in any case: `SLOT.SAV` passes as `.sav`, while `slot.sav.bak`
// ends in `.bak` and does not.
bool has_save_extension(const Path& path) {
    return is_one_of(ascii_lower(path.extension().native()), {".save", ".sav", ".dsv", ".srm"});
}

// A save's path has to be in its normal form already: if cleaning it up changes it, the whole
// backup is refused. Names are compared in lower case, so `A.sav` and `a.sav` count as duplicates;
// on a file system that ignores case they would be one file.
Result<> validate_portable_saves(const std::vector<OwnedFile>& saves) {
    std::set<std::string> names;
    for (auto& save : saves) {
        const std::string name = TRY(slash_path(TRY(files::archive_entry_path(save.path))));
        if (!has_save_extension(name) || name != save.path || !names.insert(ascii_lower(name)).second)
            return fail("The portable backup contains an invalid save path.");
    }
    return {};
}

Result<PortableArchive> PortableArchive::open(const Path& path) {
    TRY(files::check_library_folder(path));
    auto file = files::open(path);
    if (!file) return fail("Could not open the portable backup.");
    const auto input = archive::Input::of(std::move(*file));
    auto zip = input ? archive::Zip::open(*input) : std::nullopt;
    if (!zip) return fail("This file is not a supported portable backup.");
    const std::string record = TRY(read_backup_member(*zip, portable_record, largest_backup_record));
    // The digest member holds the 32 raw bytes, not hexadecimal text. It is compared before the
    // manifest is parsed, so a damaged record never reaches the JSON reader.
    if (TRY(read_backup_member(*zip, portable_digest, 32)) != text_of(sha256(record)))
        return fail("The portable manifest failed SHA-256 verification.");
    auto manifest = json::read<PortableManifest>(record);
    if (!manifest) return fail("The portable manifest is invalid.");
    const auto& package = manifest->package;
    // A default manifest carries the one format that is accepted, so changing that default also
    // refuses the backups made before.
    if (manifest->format != PortableManifest().format || !package.root.empty() || !package.executable.empty() ||
        !package.files.empty() || package.data_prepared)
        return fail("This portable backup format is unsupported.");
    auto job = TRY(downloads::portable_reference_job(manifest->game, package));
    // The 2 stands for the manifest and its digest: two packages and three saves need exactly
    // seven entries. An entry that nothing records is noticed here, because the copying methods
    // look up only the names they expect.
    if (zip->entries().size() != publisher_members(job).size() + manifest->saves.size() + 2)
        return fail("The portable backup contains missing or unrecorded files.");
    TRY(validate_portable_saves(manifest->saves));
    return PortableArchive{*std::move(zip), *std::move(manifest), std::move(job)};
}

Result<std::uint64_t> PortableArchive::bytes() const {
    auto all = publisher_members(job);
    all.insert(all.end(), manifest.saves.begin(), manifest.saves.end());
    return backup_size(all);
}

Result<std::vector<Path>> PortableArchive::copy_publisher_files(const files::GoOn& go_on, const Path* target) const {
    constexpr MemberWords words = member_words("Could not stage a reviewed publisher file.");
    std::vector<Path> made;
    for (auto& member : publisher_members(job)) {
        // The pointer to the last path serves this one call only, since the next `push_back` may
        // move the paths. Without a target nothing is added, and the answer is an empty list even
        // though every member was checked.
        if (target) made.push_back(*target / fmt::format("publisher-{}", made.size()));
        TRY(check_member(zip, member.path, member, words, go_on, target ? &made.back() : nullptr));
    }
    if (target && files::flush_disk(*target)) return fail("Could not flush a reviewed publisher file.");
    return made;
}

Result<> PortableArchive::copy_saves(const files::GoOn& go_on, const Path* target) const {
    constexpr MemberWords words = member_words("A portable save conflicts with a publisher file.");
    for (std::size_t i = 0; i < manifest.saves.size(); ++i) {
        // The archive knows a save by its index and the target by its path: the third save is read
        // from `saves/2` and written to wherever its recorded path leads below the target.
        const OwnedFile& save = manifest.saves[i];
        std::optional<Path> path;
        if (target) {
            path = TRY(files::join_archive_entry(*target, save.path));
            if (files::make_folders(path->parent_path())) return fail("Could not create the restored save folder.");
        }
        TRY(check_member(zip, fmt::format("saves/{}", i), save, words, go_on, path ? &*path : nullptr));
    }
    if (target && files::flush_disk(*target)) return fail("Could not flush a restored save.");
    return {};
}

}
