/*
 * Unpacks a ZIP package into a new folder in two passes. The first goes over the directory alone
 * and settles the paths, the total size and the folder layout, so that a bad package is refused
 * before any content is written. The second lets several workers unpack the entries, with the
 * index of an entry tying together its path, its size and its slot in the result. The folders are
 * made between the two, since the files need them.
 */
#include "archive/staging.h"
#include "archive/zip.h"
#include "base/parallel.h"
#include "files/guards.h"

namespace archive {
namespace {

constexpr Wording wording{"Could not extract a package file.", "A ZIP entry did not match its declared size."};

struct Reviewed {
    std::vector<std::string> paths;                           // of the entries, in their order
    std::uint64_t bytes = 0;
    Layout layout;
    Result<> clash;                                           // the first between a file and a folder
};

// Tells whether an entry claims to grow beyond belief. 2,000 packed bytes may become 2,000,000, so
// a declared size of 3,000,000 is refused, while anything up to 1 MiB passes whatever its ratio. A
// product too large for 64 bits is above any size and so refuses nothing.
bool explodes(const ZipEntry& entry) {
    constexpr std::uint64_t harmless = 1'048'576, highest_ratio = 1000;
    std::uint64_t believable = 0;
    return entry.size > harmless && !__builtin_mul_overflow(entry.packed_size, highest_ratio, &believable) &&
           entry.size > believable;
}

Result<> add_size(const ZipEntry& entry, std::uint64_t& total, std::uint64_t most) {
    constexpr std::uint64_t largest_entry = 1'073'741'824;
    // The sum is tested for overflow first: a total that wrapped round could fall below `most` and
    // pass.
    if (__builtin_add_overflow(total, entry.size, &total)) return fail("Package is too large.");
    if (entry.size > largest_entry || total > most || explodes(entry))
        return fail("The expanded package exceeds its size or compression limits.");
    return {};
}

Result<> place(std::string& path, Layout::Kind kind, Reviewed& reviewed) {
    using enum Layout::Clash;
    const auto clash = reviewed.layout.add(path, kind);
    if (clash == too_many_folders) return fail("The package contains too many files.");
    if (clash == same_name) return fail("The package contains colliding Windows paths.");
    // The first clash between a file and a folder is only noted, and the review goes on. The
    // caller reports it after the check for free space, so a fault in a later entry is told before
    // it.
    if (clash == none || !reviewed.clash) return {};
    reviewed.clash = fail(clash == below_a_file ? "Could not create a package folder."
                                                : "A staging file already exists or cannot be written.");
    return {};
}

// Reads the directory and the head of each entry, but none of their data.
Result<Reviewed> review(const Zip& zip, ZipLimits limits) {
    const auto& entries = zip.entries();
    if (entries.empty() || entries.size() > limits.entries) return fail("The package contains too many files.");
    Reviewed reviewed;
    for (auto& entry : entries) {
        // The packed source is opened and dropped at once, just to learn that the entry lies where
        // the directory says.
        if (!entry.is_readable() || !zip.read_packed(entry)) return fail("Could not read the ZIP directory.");
        if (entry.is_link()) return fail("Symbolic links are not allowed in managed packages.");
        std::string path = TRY(files::archive_entry_path(entry.name())).generic_string();
        TRY(place(path, entry.is_folder() ? Layout::Kind::folder : Layout::Kind::file, reviewed));
        TRY(add_size(entry, reviewed.bytes, limits.bytes));
        // Folders get a path here too, so that `paths[i]` belongs to `entries[i]`.
        reviewed.paths.push_back(std::move(path));
    }
    return reviewed;
}

}

Result<std::vector<OwnedFile>> extract_zip_package(const Path& package, const Path& folder, const Progress& progress,
                                                   ZipLimits limits) {
    std::error_code unknown;
    if (std::filesystem::exists(folder, unknown)) return fail("The staging directory must be new.");
    if (files::make_folders(folder)) return fail("Could not create the staging directory.");
    auto file = files::open_following(package);
    const auto input = file ? Input::of(std::move(*file)) : std::nullopt;
    if (!input) return fail("Downloaded archive is unavailable.");
    const auto zip = Zip::open(*input);
    if (!zip) return fail("The package is not a supported ZIP archive.");
    const auto reviewed = TRY(review(*zip, limits));
    TRY(files::ensure_free_space(folder, reviewed.bytes, "the expanded game files"));
    TRY(reviewed.clash);

    const auto& entries = zip->entries();
    Staging staging(folder, wording, progress, entries.size());
    TRY(staging.make_folders(reviewed.layout));
    // One slot for each entry from the start: workers assign only their own, and the vector never
    // moves while they run.
    std::vector<OwnedFile> written(entries.size());
    TRY(in_parallel(entries.size(), [&](std::size_t i) -> Result<> {
        TRY(staging.begin());
        if (entries[i].is_folder()) return {};
        auto content = zip->read(entries[i]);
        if (!content) return fail("Could not open a ZIP entry.");
        written[i] = TRY(staging.write(*content, reviewed.paths[i], entries[i].size));
        return {};
    }));
    TRY(staging.finish());
    // Folders left their slots empty. What remains keeps the order of the directory.
    std::erase_if(written, [](auto& file) { return file.path.empty(); });
    return written;
}

}
