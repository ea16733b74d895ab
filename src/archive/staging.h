#pragma once
#include "archive/input.h"
#include "archive/package.h"
#include "files/known_paths.h"
#include <chrono>
#include <mutex>

namespace archive {

// Where the entries of a package will lie. Names are compared as Windows does, without regard to case; a folder that is
// spelled in several ways gets its first spelling everywhere. Folders that only stand in other names are limited: each
// name may hold hundreds of them.
class Layout {
public:
    enum class Kind : std::uint8_t { file, folder, unlisted_folder };
    enum class Clash : std::uint8_t { none, same_name, below_a_file, above_others, too_many_folders };
    // Takes in an entry; `path` is relative, with "/" between folders, and becomes what it will be on the disk.
    Clash add(std::string& path, Kind kind);
    const std::vector<std::string>& folders() const { return folder_list; }     // parents first

private:
    files::KnownPaths paths;
    std::unordered_map<std::string, Kind> kinds;              // of each of them
    std::vector<std::string> folder_list;
    std::size_t unlisted = 0;
};

// Writes what an entry holds to a new file, and answers its SHA-256. It must be exactly as much as was announced.
// `go_on` is asked after each piece.
struct WriteWording { const char *damaged, *too_long, *too_short, *unwritable; };
Result<std::string> write_entry(Source& content, files::File file, std::uint64_t size, const WriteWording& wording,
                                const files::GoOn& go_on);

// What the formats say when an entry's data is no good.
struct Wording { const char *unreadable, *wrong_size; };

// The new folder that a package is unpacked into, by many threads at once.
class Staging {
public:
    Staging(const Path& folder, const Wording& wording, const Progress& progress, std::uint64_t entries)
        : folder(folder), wording(wording), progress(progress), entries(entries) {}

    Result<> make_folders(const Layout& layout);
    Result<> begin();                                         // the next entry: tells the progress
    Result<> go_on();                                         // with a long one
    Result<files::File> create(const std::string& path) const;                  // its place must be free
    Result<OwnedFile> write(Source& content, const std::string& path, std::uint64_t size);      // hashed on the way
    Result<> finish();                                        // everything is on the disk then

    const Path& folder;
    const Wording& wording;

private:
    Result<> tell();
    const Progress& progress;
    const std::uint64_t entries;
    std::mutex mutex;
    std::uint64_t begun = 0;
    std::chrono::steady_clock::time_point told;
    Result<> answer;                                          // the first refusal ends it for all threads
};

}
