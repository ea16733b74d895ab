/*
 * Turns a ZIP or 7z archive into a folder of files and a saved plan. The archive is hashed, its
 * whole directory is judged before a file is written, the wanted members are unpacked, and the
 * archive is hashed again to show that it stayed the same. Both formats fill the same Members,
 * whose `entries` and `files` run in parallel, and differ in how contents are reached. The plan is
 * written last, so its presence marks an import that is whole.
 */
#include "engines/openmw/preparation.h"
#include "archive/seven_zip.h"
#include "base/clock.h"
#include "base/text.h"
#include "base/uuid.h"
#include "engines/openmw/component_import.h"
#include "engines/openmw/packages.h"
#include "engines/openmw/pending_imports.h"
#include "engines/openmw/registry.h"
#include "engines/openmw/unpacking.h"
#include "files/guards.h"
#include "files/ordinary_file.h"
#include "mod_formats/mod_archive.h"
#include "store/state_files.h"
#include <algorithm>
#include <fmt/format.h>

namespace engines::openmw {
namespace {

constexpr Unpacking::Wording unpacking = {
    "Invalid ZIP entry.", "The archive could not be staged.", "The archive files could not be saved.",
    {"The archive data is damaged.", "An archive member exceeded its declared size.",
     "An archive member is incomplete.", no_storage}};

// The members of an archive, judged one after another before any is written.
class Members {
public:
    Result<> add(std::size_t entry, const std::string& name, std::uint64_t size, bool is_folder);
    std::vector<std::size_t> entries;                         // that are written
    std::vector<FileRecord> files;                            // what they hold
    std::vector<Component> components;                        // to which they belong; found once all are added
    std::uint64_t skipped = 0;                                // programs and the like

private:
    mod_formats::PackageNames names;
    std::uint64_t total = 0;
};

// Folders and excluded programs pass the name, count and size checks too, and so use up the
// limits; they return before anything is recorded for writing. Any refusal rejects the archive as
// a whole, not just the member.
Result<> Members::add(std::size_t entry, const std::string& name, std::uint64_t size, bool is_folder) {
    constexpr std::size_t most_names = 10'000;
    TRY(files::check_archive_name(name));
    // The count is tested before the name is added: the 10,000th name is accepted, the next one
    // refused.
    if (names.count() == most_names || !names.add(name))
        return fail("The archive contains too many or duplicate filenames.");
    // The overflow test has to come before the comparison with the limit, since a sum that wrapped
    // around could look small enough.
    if (__builtin_add_overflow(total, size, &total)) return fail("Archive size overflow.");
    if (size > largest_file || total > largest_package)
        return fail("The archive exceeds the 2 GiB file or 8 GiB expanded limit.");
    if (is_folder) return {};
    if (!mod_formats::is_importable_member(name)) return ++skipped, Result<>();
    TRY(place_file(names, name, unpacking.not_created, "The archive has too many directories."));
    // Both lists grow together, so position k in one describes the same member as position k in
    // the other. write_7z finds the record of an entry that way.
    entries.push_back(entry);
    files.push_back({name, size, {}});
    return {};
}

// Which files belong to which data root.
Result<std::vector<Component>> find_components(const std::vector<FileRecord>& files) {
    constexpr std::size_t most = 64;
    const auto roots = mod_formats::distinct_data_roots(paths_of(files));
    if (roots.empty() || roots.size() > most)
        return fail("No supported OpenMW data component was found, or there are more than 64 choices.");
    std::vector<Component> components;
    // Component k stands for roots[k], and the loop below uses one index for both. Roots "" and
    // "Extra" give component-0, labelled "Main data files", and component-1, labelled "Extra".
    for (auto& root : roots)
        components.push_back({.id = fmt::format("component-{}", components.size()),
                              .label = root.empty() ? "Main data files" : root});
    for (auto& file : files) {
        const auto root = mod_formats::find_data_root(roots, file.path);
        // A file below no root is in no component, but it stays in `files` and is unpacked with
        // the rest.
        if (!root) continue;
        const std::string path(mod_formats::path_below(roots[*root], file.path));
        components[*root].files.push_back(path);
        if (mod_formats::is_content_plugin_name(path)) components[*root].plugins.push_back(path);
    }
    return components;
}

// Between two members `more` is 0.
files::GoOn within_time(files::GoOn go_on) {
    // The clock starts when this wrapper is made, after the directory was judged, so only the
    // unpacking counts. It is looked at only when the callback is called: nothing interrupts a
    // step that reports no progress.
    return [go_on = std::move(go_on), start = steady_now()](std::uint64_t more) -> Result<> {
        if (steady_now() - start <= std::chrono::minutes(15)) return go_on(more);
        return fail(more ? "Archive preparation reached its time limit."
                         : "Archive preparation reached its time limit. Choose a smaller component archive.");
    };
}

Result<Members> unpack_zip(const archive::Input& input, const Path& folder, const files::GoOn& go_on) {
    TRY(mod_formats::check_zip_directory(input));
    const auto zip = archive::Zip::open(input);
    if (!zip) return fail("Invalid ZIP archive.");
    Members members;
    for (std::size_t i = 0; i < zip->entries().size(); ++i) {
        const archive::ZipEntry& entry = zip->entries()[i];
        if (!is_whole(*zip, entry)) return fail(unpacking.unreadable);
        if (!is_plain(entry)) return fail("Linked or encrypted archives need manual preparation.");
        // The index goes along because excluded members leave gaps: if entry 0 is a program and
        // entry 1 a texture, `entries` holds just 1.
        TRY(members.add(i, mod_formats::member_name(entry), entry.size, entry.raw_name.ends_with('/')));
    }
    // Components are looked for before the first write, so an archive without usable data is
    // refused before its contents are unpacked.
    members.components = TRY(find_components(members.files));
    const Unpacking unpack(folder, unpacking, within_time(in_bytes_of(input, members.files, go_on)));
    TRY(unpack.begin(members.files));
    TRY(unpack.write(*zip, members.entries, members.files));
    TRY(unpack.finish());
    return members;
}

// Goes over all entries before the decoders run, including those that are not imported.
// Members::add repeats the name and size checks later, but it never sees the attributes, the
// encryption or the anti-item mark tested here.
Result<> check_7z_entries(const archive::SevenZip& archive) {
    constexpr std::uint32_t link = 0x400, any = 0xf000, folder = 0x4000, file = 0x8000;
    mod_formats::PackageNames names;
    std::uint64_t total = 0;
    for (auto& entry : archive.entries()) {
        TRY(files::check_archive_name(entry.name));
        if (__builtin_add_overflow(total, entry.size, &total)) return fail("Archive size overflow.");
        // The upper 16 bits can carry a Unix mode, whose top four bits tell the kind. 0x81a4 gives
        // 0x8000, a file; 0xa1ff gives 0xa000, a symbolic link, which is refused. 0 means that no
        // mode was recorded and is accepted. The `link` bit is the Windows mark of a reparse point
        // and is tested apart from this.
        const std::uint32_t kind = entry.attributes >> 16 & any;
        const bool is_encrypted = entry.block && archive.blocks()[*entry.block].is_encrypted();
        if (entry.is_anti || is_encrypted || entry.attributes & link || (kind != 0 && kind != folder && kind != file) ||
            total > largest_package || entry.size > largest_file || !names.add(entry.name))
            return fail("The 7z archive contains unsafe, duplicate, encrypted or oversized entries.");
    }
    return {};
}

// The entries in the order in which their contents come out of the archive; those without any are the last.
std::vector<std::size_t> order_of_contents(const archive::SevenZip& archive) {
    std::vector<std::size_t> order(archive.entries().size());
    for (std::size_t i = 0; i < order.size(); ++i) order[i] = i;
    // An entry without a block gets the number of blocks as its key, one above the highest index.
    // Blocks 1, none and 0 for entries 0, 1 and 2 give the keys 1, 2 and 0, thus the order 2, 0,
    // 1. The sort must be stable: within a block, the order of the entries is the order of their
    // bytes.
    std::ranges::stable_sort(order, {}, [&](std::size_t i) {
        return archive.entries()[i].block.value_or(archive.blocks().size());
    });
    return order;
}

// One after another, so that no more than one decoder needs its memory.
Result<> write_7z(const archive::SevenZip& archive, Members& members, const Unpacking& unpack) {
    const auto undecodable = fail("The 7z data is damaged or exceeds its decoder budget.");
    // Moves forward only. This works because unpack_7z added the members in the same
    // order_of_contents that is walked here; in another order an entry would be passed over and
    // never written.
    auto wanted = members.entries.begin();
    std::optional<std::size_t> block;
    std::shared_ptr<archive::Source> contents;
    for (std::size_t i : order_of_contents(archive)) {
        const archive::SevenZipEntry& entry = archive.entries()[i];
        // Once the last wanted member is written, the blocks after it are not decoded at all.
        if (wanted == members.entries.end()) break;
        // A block is opened even if its first entry is unwanted, because its stream has to be read
        // from the start to reach a later one.
        if (entry.block && entry.block != block) {
            block = entry.block;
            contents.reset();                                 // the decoder before it
            auto decoder = archive.read(archive.blocks()[*block]);
            if (!decoder) return undecodable;
            contents = archive::read_ahead(std::move(decoder));
        }
        if (*wanted != i) {
            // An unwanted entry still takes up bytes in the stream. With a program of 100 bytes
            // before a texture of 50, these 100 must be passed first, or the texture would get the
            // program's bytes.
            if (entry.block && !archive::skip(*contents, entry.size)) return undecodable;
            continue;
        }
        // Stands in for an entry without a block: a stretch of length 0, so that an empty file
        // takes the same path through the writer as the others.
        std::unique_ptr<archive::Source> content = std::make_unique<archive::Stretch>(archive::Input(""), 0, 0);
        if (entry.block) content = archive::first(contents, entry.size);
        if (entry.crc) content = archive::check_crc(std::move(content), *entry.crc);
        // `wanted++` yields the position before the step, so the third wanted member gets
        // files[2], and the iterator then points at the fourth.
        TRY(unpack.write(*content, members.files[wanted++ - members.entries.begin()]));
    }
    return {};
}

Result<Members> unpack_7z(const archive::Input& input, const Path& folder, const files::GoOn& go_on) {
    constexpr std::size_t most_coders = 4;
    // 7-Zip gives large archives a dictionary of 32 MiB unless it is told otherwise; to undo LZMA2 takes 104 KiB more.
    constexpr std::uint32_t decoder_kib = 32'768 + 104;
    const auto archive = archive::SevenZip::open(input, {decoder_kib, 10'000, 2'097'152});
    if (!archive)
        return fail("This 7z archive is encrypted, damaged or exceeds the import limits. Try a smaller component "
                    "archive or a prepared ZIP.");
    // Decided from the archive's header, before a decoder is set up: a block may chain four coders
    // at most.
    if (std::ranges::any_of(archive->blocks(), [](auto& block) { return block.coders.size() > most_coders; }))
        return fail("This 7z archive exceeds the entry or decoder complexity limit.");
    TRY(check_7z_entries(*archive));
    Members members;
    // Added in the order of the contents and not of the directory, which write_7z relies on for
    // its single pass.
    for (std::size_t i : order_of_contents(*archive)) {
        const archive::SevenZipEntry& entry = archive->entries()[i];
        TRY(members.add(i, entry.name, entry.size, entry.is_folder));
    }
    members.components = TRY(find_components(members.files));
    const Unpacking unpack(folder, unpacking, within_time(in_bytes_of(input, members.files, go_on)));
    TRY(unpack.begin(members.files));
    TRY(write_7z(*archive, members, unpack));
    TRY(unpack.finish());
    return members;
}

std::vector<std::string> warnings_about(const Members& members) {
    std::vector<std::string> warnings = {
        "Choose the components recommended by the author. Later selected components override earlier files. Plugins "
        "can be enabled separately after import."};
    if (members.skipped > 0)
        warnings.push_back(fmt::format("{} executable or MWSE files were excluded. Mods requiring those files are not "
                                       "compatible with this OpenMW adapter.", members.skipped));
    if (std::ranges::any_of(members.files, [](auto& file) { return mod_formats::has_part(file.path, "fomod"); }))
        warnings.push_back("This archive includes a FOMOD installer. Automatic installer rules are not applied; select "
                           "the documented OpenMW components explicitly.");
    return warnings;
}

Result<Plan> prepare(const Path& storage, const Path& archive, const Path& import, const Fingerprint& fingerprint,
                     const ImportTarget& target, const files::GoOn& go_on) {
    const std::string format = ascii_lower(archive.extension().native());
    if (format != ".zip" && format != ".7z") return fail("Choose a ZIP or 7z mod archive.");
    const auto input = archive::Input::of(TRY(files::open_ordinary_file(archive)));
    if (!input) return fail("The archive is unavailable.");
    const auto unpack = format == ".zip" ? unpack_zip : unpack_7z;
    Members members = TRY(unpack(*input, import / "files", go_on));
    // The unpacking read the archive after the first hash was taken. An equal second hash ties the
    // unpacked files to the digest that the plan stores.
    if (TRY(hash_mod_file(archive, go_on)) != fingerprint) return fail("The archive changed during preparation.");

    Pending pending = {.source_sha256 = fingerprint.sha256, .profile_id = target.profile_id, .mod_id = target.mod_id,
                       .revision = target.revision};
    // The components are moved away before warnings_about runs. That does no harm as long as it
    // reads just `files` and `skipped`; `files` must therefore be moved later, as it is below.
    pending.plan = {.token = import.filename(), .title = title_of_archive(archive), .format = format.substr(1),
                    .components = std::move(members.components), .warnings = warnings_about(members),
                    .skipped_files = members.skipped, .profile_id = target.profile_id, .mod_id = target.mod_id};
    pending.plan.taken = components_taken(storage, pending, target.package);
    pending.files = std::move(members.files);
    const auto& [name, limit] = store::openmw_import_plan;
    // Comes after every step that can refuse the archive. A stop before this leaves a folder
    // without a plan, which list_pending_imports shows as removable only.
    TRY(store::write_state_file(import / name, pending, limit));
    return std::move(pending.plan);
}

}

Result<Plan> prepare_pending_import(const Path& storage, const Path& archive, const ImportTarget& target,
                                    const files::GoOn& go_on) {
    const Path imports = storage / "imports";
    TRY(ensure_mod_storage_folder(imports));
    files::Failure failure;
    std::size_t count = 0;
    std::filesystem::directory_iterator entry(imports, failure), end;
    // Stops at the limit, so a crowded folder is not walked to its end. Imports that were cut
    // short count as well and block new ones until they are removed.
    for (; !failure && entry != end && count < most_pending_imports; entry.increment(failure)) ++count;
    if (failure) return fail("Import storage unavailable.");
    if (count == most_pending_imports) return fail("Finish or cancel the pending archive imports first.");

    const auto size = TRY(files::open_ordinary_file(archive)).size();
    if (!size) return fail("The archive is unavailable.");
    // The limit for a single unpacked file also serves for the archive, and is tested before time
    // goes into hashing it.
    if (*size > largest_file) return fail("Choose an archive smaller than 2 GiB.");
    const Fingerprint fingerprint = TRY(hash_mod_file(archive, go_on));
    const std::string token = Uuid::random().text();
    const Path import = TRY(pending_import_folder(storage, token));
    TRY(ensure_mod_storage_folder(import / "files"));
    // Kept as a result instead of being passed up with TRY, so that the folder can be removed
    // first. The outcome of the removal is ignored: the caller should learn why the preparation
    // failed.
    auto plan = prepare(storage, archive, import, fingerprint, target, go_on);
    if (!plan) (void)remove_pending_import(storage, token);
    return plan;
}

}
