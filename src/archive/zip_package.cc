#include "archive/staging.h"
#include "archive/zip.h"
#include "base/parallel.h"
#include "files/guards.h"

namespace archive {
namespace {

constexpr Wording wording{"Could not extract a package file.", "A ZIP entry did not match its declared size."};
constexpr std::uint64_t largest_entry = 1'073'741'824, ratio_counts_above = 1'048'576, highest_ratio = 1000;

struct Reviewed {
    std::vector<std::string> paths;                           // of the entries, in their order
    std::uint64_t bytes = 0;
    Layout layout;
    Result<> clash;                                           // the first between a file and a folder
};

Result<> check_size(const ZipEntry& entry, std::uint64_t& total, std::uint64_t most) {
    if (__builtin_add_overflow(total, entry.size, &total)) return fail("Package is too large.");
    std::uint64_t believable;
    const bool explodes = entry.size > ratio_counts_above && !__builtin_mul_overflow(entry.packed_size, highest_ratio, &believable) &&
                          entry.size > believable;
    if (entry.size > largest_entry || total > most || explodes) return fail("The expanded package exceeds its size or compression limits.");
    return {};
}

// Reads the directory and the head of each entry, but none of their data.
Result<Reviewed> review(const Zip& zip, ZipLimits limits) {
    if (zip.entries().empty() || zip.entries().size() > limits.entries) return fail("The package contains too many files.");
    Reviewed reviewed;
    for (auto& entry : zip.entries()) {
        if (!entry.is_readable() || !zip.read_packed(entry)) return fail("Could not read the ZIP directory.");
        if (entry.is_link()) return fail("Symbolic links are not allowed in managed packages.");
        std::string path = TRY(files::archive_entry_path(entry.name())).generic_string();
        const auto clash = reviewed.layout.add(path, entry.is_folder() ? Layout::Kind::folder : Layout::Kind::file);
        if (clash == Layout::Clash::same_name) return fail("The package contains colliding Windows paths.");
        if (clash == Layout::Clash::below_a_file && reviewed.clash) reviewed.clash = fail("Could not create a package folder.");
        if (clash == Layout::Clash::above_others && reviewed.clash)
            reviewed.clash = fail("A staging file already exists or cannot be written.");
        TRY(check_size(entry, reviewed.bytes, limits.bytes));
        reviewed.paths.push_back(std::move(path));
    }
    return reviewed;
}

}

Result<std::vector<OwnedFile>> extract_zip_package(const Path& package, const Path& staging, const Progress& progress, ZipLimits limits) {
    std::error_code unknown;
    if (std::filesystem::exists(staging, unknown)) return fail("The staging directory must be new.");
    if (files::make_folders(staging)) return fail("Could not create the staging directory.");
    auto file = files::open_following(package);
    auto input = file ? Input::of(std::move(*file)) : std::nullopt;
    if (!input) return fail("Downloaded archive is unavailable.");
    auto zip = Zip::open(*input);
    if (!zip) return fail("The package is not a supported ZIP archive.");
    const auto reviewed = TRY(review(*zip, limits));
    TRY(files::ensure_free_space(staging, reviewed.bytes, "the expanded game files"));
    TRY(reviewed.clash);
    TRY(reviewed.layout.make_folders(staging));

    const auto& entries = zip->entries();
    std::vector<OwnedFile> written(entries.size());
    Counter counter(progress, entries.size());
    TRY(in_parallel(entries.size(), [&](std::size_t i) -> Result<> {
        TRY(counter.begin());
        if (entries[i].is_folder()) return {};
        auto data = zip->read(entries[i]);
        if (!data) return fail("Could not open a ZIP entry.");
        if (entries[i].size >= large) data = read_ahead(std::move(data));
        written[i] = TRY(write_entry(*data, staging, reviewed.paths[i], entries[i].size, counter, wording));
        return {};
    }));
    if (files::flush_disk(staging)) return fail("Could not flush a package file.");
    TRY(counter.finish());
    std::erase_if(written, [](auto& file) { return file.path.empty(); });
    return written;
}

}
