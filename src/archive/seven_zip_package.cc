/*
 * Unpacks a 7z package into a new folder and answers the path, size and SHA-256 of each file.
 * Nothing is written until the whole catalogue has passed review, which also settles how each path
 * is spelled. The runs of the blocks become jobs for several threads; a job writes its whole
 * entries itself and puts its share of a split entry into a file opened beforehand. Split files
 * are hashed after all jobs are done, and empty entries come last. If unpacking fails, the new
 * folder is removed again where possible.
 */
#include "archive/seven_zip.h"
#include "archive/staging.h"
#include "base/digest.h"
#include "base/parallel.h"
#include "files/guards.h"
#include <algorithm>
#include <condition_variable>
#include <map>

namespace archive {
namespace {

constexpr Wording wording{"Could not decode a 7z package file.", "A 7z entry did not match its declared size."};
constexpr std::uint64_t mebibyte = 1'048'576;

struct Reviewed {
    std::vector<std::string> paths;                           // of the entries, in their order
    std::uint64_t bytes = 0;
    Layout layout;
};

// Whether the entry is a plain file or folder, and says so without contradiction.
bool is_plain(const SevenZipEntry& entry, const SevenZip& archive) {
    constexpr std::uint32_t link = 0x400, any = 0xf000, folder = 0x4000, file = 0x8000;
    if (entry.is_anti || entry.attributes & link) return false;
    if (entry.block && archive.blocks()[*entry.block].is_encrypted()) return false;
    if (!entry.is_folder && entry.name.ends_with('/')) return false;
    // The upper half of the attributes may hold a Unix mode; zero means that none was given.
    // 0x81a40000 gives 0x8000, a file, while 0xa1ff0000 gives 0xa000, a symbolic link, and is
    // refused.
    const std::uint32_t unix_kind = entry.attributes >> 16 & any;
    return unix_kind == 0 || unix_kind == (entry.is_folder ? folder : file);
}

constexpr const char* too_complex = "The 7z package exceeds its entry or decoder complexity limit.";

Result<Reviewed> review(const SevenZip& archive, std::uint64_t package_size) {
    constexpr std::uint64_t largest_entry = 1024 * mebibyte, largest = 4 * largest_entry;
    // A package may grow a thousandfold, within 1 MiB and 4 GiB. For 500 bytes the product is
    // 500,000, so 1 MiB counts; for 10 MiB it is 10,000 MiB, so 4 GiB counts. It cannot overflow,
    // as the caller refuses packages above 512 MiB.
    const std::uint64_t most = std::min(largest, std::max(1000 * package_size, mebibyte));
    Reviewed reviewed;
    // Reported only after the loop, so another fault in a later entry decides the message.
    bool have_clashed = false;
    for (auto& entry : archive.entries()) {
        std::string path = TRY(files::archive_entry_path(entry.name)).generic_string();
        if (!is_plain(entry, archive))
            return fail("Linked, encrypted or ambiguous 7z entries are not allowed in managed packages.");
        if (__builtin_add_overflow(reviewed.bytes, entry.size, &reviewed.bytes)) return fail("Package size overflow.");
        if (reviewed.bytes > most || entry.size > largest_entry)
            return fail("The expanded 7z package exceeds its size or compression limit.");
        // `add` may change `path` to the spelling that its folders got first, so the path is
        // stored only after this call.
        const auto clash = reviewed.layout.add(path, entry.is_folder ? Layout::Kind::folder : Layout::Kind::file);
        if (clash == Layout::Clash::too_many_folders) return fail(too_complex);
        if (clash == Layout::Clash::same_name) return fail("The package contains colliding Windows paths.");
        have_clashed |= clash != Layout::Clash::none;
        reviewed.paths.push_back(std::move(path));
    }
    if (have_clashed) return fail("The package contains a file/folder path collision.");
    return reviewed;
}

// What a run holds of an entry.
struct Part { std::size_t entry; std::uint64_t offset, size; };
struct Job { const SevenZipBlock* block; SevenZipRun run; std::vector<Part> parts; };

// Lays the entries of a block end to end and cuts them where its runs end. Entries of 10 and 6
// bytes over two runs of 8 give one job with 8 bytes of the first entry, and another with its last
// 2 and the whole second entry.
std::vector<Job> find_jobs(const SevenZip& archive) {
    std::vector<std::vector<Part>> contents(archive.blocks().size());
    // Empty entries get no part; `Extraction::run` handles them apart. An entry with a size must
    // have a block here.
    for (std::size_t i = 0; i < archive.entries().size(); ++i)
        if (auto& entry = archive.entries()[i]; entry.size > 0) contents[*entry.block].push_back({i, 0, entry.size});
    std::vector<Job> jobs;
    for (std::size_t block = 0; block < contents.size(); ++block) {
        auto next = contents[block].begin();
        if (next == contents[block].end()) continue;
        for (auto& run : archive.runs(archive.blocks()[block])) {
            auto& job = jobs.emplace_back(&archive.blocks()[block], run);
            // `next` carries on from run to run, so the runs must come in order and together hold
            // no more than the entries do.
            for (std::uint64_t left = run.size; left > 0;) {
                const std::uint64_t size = std::min(left, next->size);
                job.parts.push_back({next->entry, next->offset, size});
                next->offset += size;
                next->size -= size;
                left -= size;
                if (next->size == 0) ++next;
            }
        }
    }
    return jobs;
}

// Memory that many want some of. Who needs more than there is waits until nobody else has any.
class Allowance {
public:
    explicit Allowance(std::uint64_t bytes) : all(bytes), left(bytes) {}

    // Given back with the value.
    std::shared_ptr<void> take(std::uint64_t bytes) {
        std::unique_lock lock(mutex);
        bytes = std::min(bytes, all);
        returned.wait(lock, [&] { return left >= bytes; });
        left -= bytes;
        // A shared pointer calls its deleter even when it holds null, so this one is only a token.
        // It gives back the amount after the cut above, and the allowance must outlive it.
        return {nullptr, [this, bytes](void*) {
            std::lock_guard lock(mutex);
            left += bytes;
            // The waiting threads need different amounts; waking just one might pick one that
            // still has to wait.
            returned.notify_all();
        }};
    }

private:
    std::mutex mutex;
    std::condition_variable returned;
    const std::uint64_t all;
    std::uint64_t left;
};

// The threads use this object without a lock: `shared` is filled before they start, and an element
// of `written` that a job sets belongs to an entry that lies in that job alone.
class Extraction {
public:
    Extraction(const SevenZip& archive, const Reviewed& reviewed, Staging& staging)
        : archive(archive), entries(archive.entries()), paths(reviewed.paths), staging(staging),
          jobs(find_jobs(archive)), written(entries.size()) {}

    Result<std::vector<OwnedFile>> run() {
        // Exactly one part of a split entry has offset 0, so its file is created once. This must
        // happen before the threads start, since they look files up in the map.
        for (auto& job : jobs)
            for (auto& part : job.parts)
                if (!is_whole(part) && part.offset == 0)
                    shared.emplace(part.entry, TRY(staging.create(paths[part.entry])));
        TRY(in_parallel(jobs.size(), [&](std::size_t i) { return unpack(jobs[i]); }));
        for (auto& [entry, file] : shared) written[entry] = TRY(check(entry));
        // What has no bytes is in no job. Folders exist by now and only count for the progress; an
        // empty file goes through the same `write` as others.
        for (std::size_t i = 0; i < entries.size(); ++i) {
            if (entries[i].size > 0) continue;
            TRY(staging.begin());
            if (!entries[i].is_folder) written[i] = TRY(write(i, std::make_unique<Stretch>(Input(""), 0, 0)));
        }
        // Folders left their element untouched, so it has no path. From here on, positions in
        // `written` no longer match the entries.
        std::erase_if(written, [](auto& file) { return file.path.empty(); });
        std::ranges::stable_partition(written, [](auto& file) { return file.bytes > 0; });
        return std::move(written);
    }

private:
    bool is_whole(const Part& part) const { return part.size == entries[part.entry].size; }

    Result<> unpack(const Job& job) {
        // Declared first and so destroyed last: the memory counts as taken until `contents` is
        // gone.
        const auto share = memory.take(job.block->memory());
        auto unpacked = archive.read(*job.block, job.run, staging.folder);
        if (!unpacked) return fail("The 7z data is damaged or exceeds its decoder limit.");
        const std::shared_ptr<Source> contents = read_ahead(std::move(unpacked));
        for (auto& part : job.parts) {
            // A split entry is counted only with its first part, so that it counts once.
            if (part.offset == 0) TRY(staging.begin());
            auto content = first(contents, part.size);
            // A whole entry is checked and hashed as it is written; a split one waits for `check`,
            // as no single job sees all its bytes.
            if (is_whole(part)) written[part.entry] = TRY(write(part.entry, std::move(content)));
            else TRY(write_part(part, *content));
        }
        return {};
    }

    std::unique_ptr<Source> checked(std::size_t entry, std::unique_ptr<Source> content) const {
        const auto crc = entries[entry].crc;
        return crc ? check_crc(std::move(content), *crc) : std::move(content);
    }

    Result<OwnedFile> write(std::size_t entry, std::unique_ptr<Source> content) {
        return staging.write(*checked(entry, std::move(content)), paths[entry], entries[entry].size);
    }

    Result<> write_part(const Part& part, Source& content) {
        std::vector<std::byte> piece(piece_size);
        for (std::uint64_t done = 0; done < part.size;) {
            const auto got = content.read(piece);
            // A failed read gives no value, which is not equal to 0 and falls to the next test.
            // Zero bytes here mean that the data ended before the part was full.
            if (got == 0u) return fail(staging.wording.wrong_size);
            if (!got || shared.at(part.entry).write_at(part.offset + done, std::span(piece).first(*got)))
                return fail(staging.wording.unreadable);
            done += *got;
            TRY(staging.go_on());
        }
        return {};
    }

    // A file that several jobs wrote is hashed once it is complete.
    Result<OwnedFile> check(std::size_t entry) const {
        auto file = files::open(staging.folder / paths[entry]);
        const auto input = file ? Input::of(std::move(*file)) : std::nullopt;
        if (!input) return fail(staging.wording.unreadable);
        const std::uint64_t size = entries[entry].size;
        const auto content = checked(entry, std::make_unique<Stretch>(*input, 0, size));
        Sha256 digest;
        std::vector<std::byte> piece(piece_size);
        // A piece that is not filled is the last. A file of 524,288 bytes takes two full pieces
        // and a third read that gets 0 bytes.
        for (std::size_t got = piece_size; got == piece_size; digest.add(std::span(piece).first(got))) {
            const auto read = content->read(piece);
            if (!read) return fail(staging.wording.unreadable);
            got = *read;
        }
        return OwnedFile{paths[entry], hex(digest.finish()), size};
    }

    static constexpr std::size_t piece_size = 256 * 1024;
    const SevenZip& archive;
    const std::vector<SevenZipEntry>& entries;
    const std::vector<std::string>& paths;
    Staging& staging;
    const std::vector<Job> jobs;
    std::map<std::size_t, files::File> shared;                // files that several jobs write
    std::vector<OwnedFile> written;
    // Two blocks that need 40 MiB each can be decoded at once, while a third one waits. A block
    // that needs 200 MiB is counted as 90 and runs alone.
    Allowance memory{90 * mebibyte};
};

Result<std::vector<OwnedFile>> unpack(const SevenZip& archive, const Reviewed& reviewed, const Path& folder,
                                      const Progress& progress) {
    Staging staging(folder, wording, progress, archive.entries().size());
    TRY(staging.make_folders(reviewed.layout));
    auto files = TRY(Extraction(archive, reviewed, staging).run());
    TRY(staging.finish());
    return files;
}

bool is_too_complex(const SevenZip& archive) {
    constexpr std::size_t most_entries = 50'000, most_coders = 4;
    return archive.entries().empty() || archive.entries().size() > most_entries ||
           std::ranges::any_of(archive.blocks(), [](auto& block) { return block.coders.size() > most_coders; });
}

SevenZip::Limits reader_limits(SevenZipLimits limits) {
    if (limits.large_catalogue) return {limits.decoder_kib, 50'000, 8 * mebibyte};
    return {limits.decoder_kib, 10'000, 2 * mebibyte};
}

}

Result<std::vector<OwnedFile>> extract_7z_package(const Path& package, const Path& folder, const Progress& progress,
                                                  SevenZipLimits limits) {
    if (limits.decoder_kib != 65'536 && limits.decoder_kib != 262'144 && limits.decoder_kib != 524'288)
        return fail("Unsupported reviewed decoder budget.");
    // A later failure removes the whole tree, so a folder that was there before would lose its
    // contents.
    if (files::kind_of(folder) != files::Kind::missing) return fail("The staging directory must be new.");
    if (files::is_link(package)) return fail("A linked archive cannot be installed.");
    auto file = files::open(package);
    if (!file) return fail("Downloaded archive is unavailable.");
    const auto input = Input::of(std::move(*file));
    if (!input) return fail("Archive size is unavailable.");
    if (input->size() == 0 || input->size() > 512 * mebibyte)
        return fail("The 7z package exceeds its compressed size limit.");
    const auto archive = SevenZip::open(*input, reader_limits(limits));
    if (!archive) return fail("The 7z package is damaged, encrypted or exceeds the metadata/decoder limit.");
    if (is_too_complex(*archive)) return fail(too_complex);
    const auto reviewed = TRY(review(*archive, input->size()));

    if (!folder.has_relative_path()) return fail("Missing staging folder parent.");
    std::error_code unknown;
    // `absolute` gives a plain name such as "out" the current folder as its parent. If it fails it
    // answers an empty path, which `is_directory` below does not accept.
    const Path parent = std::filesystem::absolute(folder, unknown).parent_path();
    TRY(files::ensure_free_space(parent, reviewed.bytes, "the expanded game files"));
    if (!std::filesystem::is_directory(parent, unknown) || files::make_folders(folder))
        return fail("Could not create the new staging directory.");
    auto result = unpack(*archive, reviewed, folder, progress);
    // If the removal fails, its message replaces the first one. A folder that has become a link is
    // left alone, and the first error stands.
    if (!result && !files::is_link(folder) && files::remove_tree(folder))
        return fail("Extraction stopped; its private staging folder could not be removed.");
    return result;
}

}
