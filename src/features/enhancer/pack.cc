/*
 * Brings a chosen archive, folder or single file into the program's own pack folder, and later
 * tells whether the pack stored there is still intact. An import copies the recognized files into
 * a scratch folder, hashing them on the way, then checks them, writes a manifest beside them, and
 * swaps the whole folder into place as its last step. Until that swap the earlier pack stays as it
 * was, so any failure before it costs only the scratch. Loading trusts nothing but the manifest's
 * list, and holds each listed file against its name, its content check and its digest.
 */
#include "enhancer/pack.h"
#include "archive/staging.h"
#include "archive/zip.h"
#include "base/clock.h"
#include "base/digest.h"
#include "base/text.h"
#include "enhancer/module.h"
#include "files/guards.h"
#include "storage/unfinished.h"
#include "store/state_files.h"
#include <algorithm>
#include <fmt/format.h>

namespace enhancer {
namespace {

using files::GoOn, files::Kind, files::Path;
using enum PackRole;

constexpr std::uint64_t largest_ini = 262'144, largest_pack = 536'870'912;
// Both bound how much is looked at, not what is accepted: entries beyond them are passed over
// without an error.
constexpr std::size_t most_archive_entries = 400, most_folder_entries = 500;
constexpr auto& manifest_file = store::pack_manifest;
constexpr const char* unwritable = "Could not stage experimental pack file.";

// The role decides the size limit and which content check applies; the label is only carried into
// the manifest.
struct PackPart { PackRole role; const char* label; };
struct Known { std::string_view name; PackPart part; };
constexpr PackPart proxy = {optiscaler_proxy, "OptiScaler / RenoDX DirectX Hook Proxy"},
                   companion = {companion_upscaler, "Companion Super-Resolution / Frame-Gen DLL"},
                   configuration = {config_ini, "Pre-SR & Neural Rendering Configuration (.ini)"};
// Names here must be in lower case, because the lowered file name is compared with them as they
// stand.
constexpr Known known[] = {
    {"sl.dlss_nr.dll", {dlss5_core, "Streamline DLSS 5 Neural Rendering Plugin (sl.dlss_nr.dll)"}},
    {"nvngx_dlssnr.dll", {dlss5_core, "NVIDIA DLSS 5 Neural Rendering Core (nvngx_dlssnr.dll)"}},
    {"dxgi.dll", proxy}, {"winmm.dll", proxy}, {"d3d12.dll", proxy}, {"version.dll", proxy}, {"dbghelp.dll", proxy},
    {"optiscaler.dll", {optiscaler_proxy, "OptiScaler Pre-SR & Multi-Pass Core"}},
    {"libxess.dll", companion}, {"nvngx_dlss.dll", companion}, {"nvngx_dlssd.dll", companion},
    {"nvngx_dlssg.dll", companion},
    {"nvngx.ini", configuration}, {"dlss5.ini", configuration}, {"reshade.ini", configuration},
    {"optiscaler.ini", configuration},
};

// Goes by the name alone, in any case: "DXGI.DLL" becomes "dxgi.dll" and is found in the table,
// while "my.addon64" matches by its ending. Nothing means that the file is no part of a pack.
std::optional<PackPart> classify_pack_file(std::string_view name) {
    const auto is_allowed = [](char c) { return is_letter(c) || is_digit(c) || c == '-' || c == '.' || c == '_'; };
    // No slash, backslash or colon passes, nor "..", so an accepted name can be joined to a folder
    // and stays directly inside it.
    if (name.empty() || name.size() > 64 || name.contains("..") || !std::ranges::all_of(name, is_allowed))
        return std::nullopt;
    const std::string lower = ascii_lower(name);
    if (const auto found = std::ranges::find(known, lower, &Known::name); found != std::end(known)) return found->part;
    if (lower.ends_with(".addon") || lower.ends_with(".addon64"))
        return PackPart{renodx_addon, "RenoDX / ReShade 64-bit Neural & HDR Add-on"};
    return std::nullopt;
}

std::uint64_t largest(PackRole role) { return role == config_ini ? largest_ini : largest_module; }

Result<> check_ini(std::string_view text) {
    if (text.empty() || text.size() > largest_ini) return fail("Configuration .ini file size is outside safe bounds.");
    if (text.contains('\0')) return fail("Configuration .ini file contains invalid binary NUL bytes.");
    return {};
}

Result<> check_file(const Path& path, const PackFile& file) {
    // A file that cannot be read, or is over the limit, counts as empty text here, which check_ini
    // refuses.
    if (file.role == config_ini) return check_ini(files::read_whole(path, largest_ini).value_or(""));
    if (is_x64_module(path)) return {};
    return fail(fmt::format("{} is not a valid 64-bit Windows (x64 PE) graphics module.", file.file_name));
}

// The new pack while it is gathered. Of files with the same name, in any case, the last one counts.
class Gathered {
public:
    // Only a reference to go_on is kept, so the caller's must outlive this object.
    Gathered(Path folder, const GoOn& go_on) : folder(std::move(folder)), go_on(go_on) {}

    Result<> add_archive(const Path& path) {
        std::error_code failure;
        const auto size = std::filesystem::file_size(path, failure);
        if (failure) return fail("Could not inspect experimental pack archive.");
        if (size < 1 || size > largest_pack) return fail("Experimental pack .zip must be smaller than 512 MiB.");
        auto file = files::open(path);
        if (!file) return fail("Could not open experimental pack .zip.");
        const auto input = archive::Input::of(std::move(*file));
        const auto zip = input ? archive::Zip::open(*input) : std::nullopt;
        if (!zip) return fail("Selected .zip archive could not be read.");
        // Of an archive with 450 entries the last 50 are not looked at, even if a pack file is
        // among them.
        for (auto& entry : std::span(zip->entries()).first(std::min(zip->entries().size(), most_archive_entries))) {
            const std::string stored = entry.name();
            if (stored.ends_with('/') || stored.ends_with('\\') || entry.is_encrypted()) continue;
            const auto inside = files::archive_entry_path(stored);
            // Only the last part of the stored path counts, so "bin/x64/dxgi.dll" lands as
            // "dxgi.dll" directly in the pack. An entry without a usable path gets an empty name,
            // which is never recognized.
            const std::string name = inside ? inside->filename().native() : "";
            // Unrecognized entries are skipped, but a recognized one that cannot be extracted ends
            // the whole import.
            if (const auto part = classify_pack_file(name)) TRY(add(name, *part, *zip, entry));
        }
        return {};
    }

    Result<> add_file(const Path& path) {
        const std::string name = path.filename();
        if (!is_valid_utf8(name)) return fail("Choose a .zip archive, a pack folder, or nvngx_dlssnr.dll.");
        const auto part = classify_pack_file(name);
        if (!part)
            return fail("Choose a .zip archive, a folder, or a recognized DLSS 5 / OptiScaler / RenoDX x64 DLL.");
        if (!fits(path, part->role)) return fail(fmt::format("{} exceeds safe file size limits.", name));
        return add(name, *part, path, "Could not read selected DLL file.");
    }

    // Goes down at most three levels below the chosen folder. A folder that cannot be listed ends
    // its loop quietly; if that leaves nothing, finish() refuses the pack.
    Result<> add_folder(const Path& from, int depth = 0) {
        std::error_code failure;
        for (std::filesystem::directory_iterator entry(from, failure), end; !failure && entry != end;
             entry.increment(failure)) {
            if (seen > most_folder_entries) break;
            // One count for the whole walk, shared by all levels, so many small subfolders use up
            // the limit just as one large folder does.
            ++seen;
            const Path& path = entry->path();
            const Kind kind = files::kind_of(path);
            if (kind == Kind::folder && depth < 3) TRY(add_folder(path, depth + 1));
            const std::string name = path.filename();
            const auto part = kind == Kind::file ? classify_pack_file(name) : std::nullopt;
            // Unlike add_file(), which refuses a file of the wrong size, this leaves it out and
            // goes on with the rest.
            if (part && fits(path, part->role))
                TRY(add(name, *part, path, fmt::format("Could not read {}.", name)));
        }
        return {};
    }

    // What is to be listed of them, once each is what its name says.
    Result<std::vector<PackFile>> finish() {
        // Also true when nothing was found at all, so an empty pack is refused like one of .ini
        // files alone.
        if (std::ranges::all_of(found, [](auto& file) { return file.second.role == config_ini; }))
            return fail("No recognized 64-bit DLSS 5 (nvngx_dlssnr.dll / sl.dlss_nr.dll), OptiScaler, or RenoDX "
                        "binaries were found.");
        std::vector<PackFile> list;
        for (auto& [lower, file] : found) {
            TRY(check_file(folder / file.file_name, file));
            // Moves the entries out of the map, so this can be called only once, after the last
            // file was added.
            list.push_back(std::move(file));
        }
        std::ranges::sort(list, {}, &PackFile::file_name);
        return list;
    }

private:
    static bool fits(const Path& path, PackRole role) {
        std::error_code failure;
        const auto size = std::filesystem::file_size(path, failure);
        return !failure && size >= 1 && size <= largest(role);
    }

    // Must come before the new file is written. It takes an earlier file of that name out of the
    // folder and the total: with 30 MiB gathered, 10 of them an old "dxgi.dll", 20 remain until
    // count() adds the new size.
    Result<Path> make_room(const std::string& name, const PackPart& part) {
        PackFile& file = found[ascii_lower(name)];
        // Removed under the spelling it was stored with: "DXGI.dll" and "dxgi.dll" share one map
        // entry but can be two files on disk.
        if (!file.file_name.empty() && files::remove(folder / file.file_name)) return fail(unwritable);
        total -= file.bytes;
        file = {.file_name = name, .role = part.role, .label = part.label};
        return folder / name;
    }

    Result<> count(const std::string& name, std::uint64_t bytes, std::string sha256) {
        PackFile& file = found[ascii_lower(name)];
        file.bytes = bytes;
        file.sha256 = std::move(sha256);
        // Checked after the file was written; the failure then ends the import and the scratch is
        // never swapped in.
        if ((total += bytes) > largest_pack) return fail("An experimental pack may have 512 MiB in all.");
        return {};
    }

    Result<> add(const std::string& name, const PackPart& part, const Path& from, const std::string& unreadable) {
        Sha256 digest;
        const auto bytes = files::copy(from, TRY(make_room(name, part)), go_on, &digest);
        if (!bytes) return std::unexpected(bytes.error().worded({unreadable, unwritable, unreadable, unwritable}));
        return count(name, *bytes, hex(digest.finish()));
    }

    Result<> add(const std::string& name, const PackPart& part, const archive::Zip& zip,
                 const archive::ZipEntry& entry) {
        auto file = files::create(TRY(make_room(name, part)), true);
        if (!file) return fail(unwritable);
        constexpr const char* damaged = "Could not extract file from experimental pack .zip.";
        const auto content = zip.read(entry);
        if (!content) return fail(damaged);
        // The size that the archive states is checked before anything is unpacked, and the same
        // size is then handed to the extraction.
        if (entry.size < 1 || entry.size > largest(part.role))
            return fail(fmt::format("{} exceeds safe file size limits.", name));
        return count(name, entry.size,
                     TRY(archive::write_entry(*content, std::move(*file), entry.size,
                                              {damaged, damaged, damaged, unwritable}, go_on)));
    }

    const Path folder;
    const GoOn& go_on;
    std::map<std::string, PackFile> found;                    // by name in lower case
    std::uint64_t total = 0;
    std::size_t seen = 0;
};

PackStatus status_of(std::string source, std::vector<PackFile> files) {
    const auto has = [&](PackRole role) { return std::ranges::count(files, role, &PackFile::role) > 0; };
    // The flags have to be worked out before the list is moved into the status; afterwards it
    // would be empty and each would be false.
    PackStatus status{.installed = true, .source_name = std::move(source), .imported_at = now_unix_ms(),
                      .has_dlss5_binary = has(dlss5_core), .has_optiscaler_proxy = has(optiscaler_proxy),
                      .has_renodx_addon = has(renodx_addon)};
    status.files = std::move(files);
    return status;
}

}

// All or nothing: one listed file that is missing, changed or of the wrong kind makes the whole
// pack count as not there. The digests are computed anew at every call, so the cost grows with the
// size of the pack.
PackStatus load_pack_status(const Path& folder) {
    const Path manifest = folder / manifest_file.name;
    if (files::is_link(folder) || files::kind_of(manifest) != Kind::file) return {};
    auto status = store::read_state_file<PackStatus>(manifest, manifest_file.limit);
    if (!status) return {};
    for (const PackFile& file : status->files) {
        const Path path = folder / file.file_name;
        // The name comes from the manifest on disk, so it is classified again before the file is
        // opened; one with a slash in it could lead out of the folder.
        if (!classify_pack_file(file.file_name) || files::kind_of(path) != Kind::file) return {};
        if (!check_file(path, file) || files::sha256_of_program(path) != file.sha256) return {};
    }
    // Follows from the list, whatever the manifest says: without files nothing is installed.
    status->installed = !status->files.empty();
    return std::move(*status);
}

Result<> import_pack(Store& store, const Path& folder, const Path& chosen, const GoOn& go_on) {
    const Kind kind = files::kind_of(chosen);
    if (kind == Kind::missing || kind == Kind::link || kind == Kind::unreadable)
        return fail("Selected experimental pack path is missing or is an unsafe symbolic link.");
    if (files::is_link(folder)) return fail("Experimental pack storage directory cannot be a symbolic link.");
    // Made beside the pack folder, so that the two can be swapped by renaming instead of copying.
    const auto scratch = storage::Scratch::make(store, folder.parent_path(), "experimental-pack-");
    if (!scratch) return fail("Could not create local experimental pack storage folder.");

    Gathered pack(scratch->path, go_on);
    // The kind is asked before the ending, so a folder named "mods.zip" is walked as a folder.
    if (kind == Kind::folder) TRY(pack.add_folder(chosen));
    else if (ascii_lower(chosen.extension().native()) == ".zip") TRY(pack.add_archive(chosen));
    else if (kind == Kind::file) TRY(pack.add_file(chosen));
    std::string source = chosen.filename();
    // A path that ends in a slash has no last part, and so no name to show.
    if (source.empty() || !is_valid_utf8(source)) source = "Local Experimental Pack";
    const PackStatus status = status_of(std::string(first_characters(source, 120)), TRY(pack.finish()));
    TRY(store::write_state_file(scratch->path / manifest_file.name, status, manifest_file.limit));

    // The whole folder takes the place of the old one, which goes with the scratch.
    const bool is_first = files::kind_of(folder) == Kind::missing;
    // Flushed first, so that a power cut after the swap does not leave a pack in place whose
    // content never reached the disk; when the flush fails, the swap is not tried. The first
    // import must not replace a folder that has appeared in the meantime, and fails instead.
    if (files::flush_disk(scratch->path) ||
        (is_first ? files::rename_without_replace(scratch->path, folder) : files::exchange(scratch->path, folder)))
        return fail("Could not finalize experimental pack file.");
    return {};
}

}
