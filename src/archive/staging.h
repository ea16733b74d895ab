#pragma once
#include "archive/input.h"
#include "archive/package.h"
#include <mutex>
#include <unordered_map>

namespace archive {

// Where the entries of a package will lie. Names are compared as Windows does, without regard to case; a folder that is
// spelled in several ways gets its first spelling everywhere.
class Layout {
public:
    enum class Kind : std::uint8_t { file, folder, unlisted_folder };
    enum class Clash : std::uint8_t { none, same_name, below_a_file, above_others };
    // Takes in an entry; `path` is relative, with "/" between folders, and becomes what it will be on the disk.
    Clash add(std::string& path, Kind kind);
    Result<> make_folders(const Path& staging) const;

private:
    struct Place { std::string path; Kind kind; };
    std::unordered_map<std::string, Place> places;            // by path in lower case
    std::vector<std::string> folders;                         // parents first
};

// Tells the progress of many threads, and makes a refusal known to all of them.
class Counter {
public:
    Counter(const Progress& progress, std::uint64_t total) : progress(progress), total(total) {}
    Result<> begin();                                         // the next entry
    Result<> go_on();                                         // with a long one
    Result<> finish();

private:
    Result<> tell();
    const Progress& progress;
    const std::uint64_t total;
    std::mutex mutex;
    std::uint64_t begun = 0;
    std::chrono::steady_clock::time_point told;
    Result<> answer;
};

inline constexpr std::uint64_t large = 32 * 1'048'576;        // entries from here on are read ahead and pass the cache by

// What the formats call the same failure.
struct Wording { const char *unreadable, *wrong_size; };

// Writes one entry to its place, which must be free, and hashes it on the way.
Result<OwnedFile> write_entry(Source& data, const Path& staging, const std::string& path, std::uint64_t size, Counter& counter, const Wording& wording);

}
