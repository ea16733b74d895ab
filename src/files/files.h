#pragma once
#include "base/page.h"
#include "base/result.h"
#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <system_error>

class Sha256;

namespace files {

using Path = std::filesystem::path;
using Failure = std::error_code;                              // what the system said; false is success
std::string describe(Failure failure);                        // "No space left on device (os error 28)"

// Every change that the program makes on disk goes through these few calls. A test can make the n-th one fail.
enum class Step : std::uint8_t { create, write, flush, rename, make_folder, remove, flush_folder };
// The hook is asked before each step and may answer an error in its place. For tests only.
void interfere(std::function<Failure(Step, const Path&)> hook);

// A file that is open; closed with the value.
class File {
public:
    File() = default;
    explicit File(int descriptor, Path path = {}) : descriptor(descriptor), path(std::move(path)) {}
    File(File&& other) noexcept { *this = std::move(other); }
    File& operator=(File&& other) noexcept;
    ~File();
    explicit operator bool() const { return descriptor >= 0; }
    int fd() const { return descriptor; }
    Failure write(std::span<const std::byte> bytes);          // all of them
    Failure write_at(std::uint64_t offset, std::span<const std::byte> bytes);
    // Fills `into`; less only at the end of the file.
    std::expected<std::size_t, Failure> read(std::span<std::byte> into);
    std::expected<std::size_t, Failure> read_at(std::uint64_t offset, std::span<std::byte> into) const;
    std::expected<std::string, Failure> read_rest(std::uint64_t most);          // `file_too_large` beyond that
    void avoid_cache();                                       // for a large file, which would fill the memory; wants whole pages
    Failure skip(std::uint64_t bytes);                        // leaves them as they are, and goes on behind them
    Failure end_here();                                       // drops what an old file had behind the last byte written
    Failure flush();                                          // to the disk
    void start_flush() const;                                 // the disk may begin; nobody waits
    void forget_cached() const;                               // what was flushed: it is read from the disk then
    void set_modified(std::int64_t unix_seconds) const;
    std::expected<std::uint64_t, Failure> size() const;

private:
    int descriptor = -1;
    bool is_direct = false;
    Path path;
};

// Opens a regular file for reading: never through a link at its own name, never a pipe or device.
std::expected<File, Failure> open(const Path& path);
// As `open`, but reads through links.
std::expected<File, Failure> open_following(const Path& path);
// Makes a file for writing. With `fresh` it must not exist; otherwise an old one is emptied.
std::expected<File, Failure> create(const Path& path, bool fresh, unsigned mode = 0644);
// Opens a file to write behind what it has; makes it when there is none.
std::expected<File, Failure> append(const Path& path);

// Locks a file, and makes it when there is none, until the answer is closed. Nobody waits: while somebody else holds it,
// in this program or another, that is `operation_would_block`.
std::expected<File, Failure> lock(const Path& path);

// Opens a file to write over what it has, in the same room on the disk; makes it when there is none.
std::expected<File, Failure> write_over(const Path& path);

// A file without a name, to write and read on the disk of that folder. It is gone when it is closed.
std::expected<File, Failure> unnamed(const Path& folder);

Failure make_folders(const Path& path);
Failure rename(const Path& from, const Path& to);             // replaces
Failure rename_without_replace(const Path& from, const Path& to);
Failure exchange(const Path& one, const Path& other);         // each gets the other's name, at the same moment
Failure link(const Path& from, const Path& to);               // a second name for the same file; the disk must be the same
Failure remove(const Path& path);                             // a file, link or empty folder; success when gone
Failure remove_tree(const Path& path);                        // never follows links
Failure flush_folder(const Path& path);
Failure flush_disk(const Path& path);                         // everything on it: quicker than many single files

enum class Kind : std::uint8_t { missing, file, folder, link, other, unreadable };
Kind kind_of(const Path& path);                               // of the name itself, links not followed
bool is_link(const Path& path);                               // false when it cannot be told
bool leads_through_link(const Path& path);                    // the same for it and all folders above it

// The whole content, or nothing when it cannot be read or is larger than `most`. Links at the name itself are refused.
std::optional<std::string> read_whole(const Path& path, std::uint64_t most);

// Writes to a temporary sibling, flushes it, renames it over `path` and flushes the folder. Answers the step that
// failed: the old content stands then. In the temporary file stays only what is whole and could not get its name.
std::optional<Step> replace(const Path& path, std::string_view content, const Path& temporary, unsigned mode = 0644);
// The same for what `write` puts into the file; its refusal counts as a failed write.
std::optional<Step> replace(const Path& path, const std::function<bool(File&)>& write, const Path& temporary,
                            unsigned mode = 0644);
// The same for a new file: neither it nor the temporary one may exist. Of what failed, nothing stays.
std::optional<Step> place(const Path& path, std::string_view content, const Path& temporary, unsigned mode = 0644);

// What long work on files asks after every piece of at most a megabyte, with the bytes by which it came further. A
// refusal stops the work and is its answer. Work that many threads do asks on each of them.
using GoOn = std::function<Result<>(std::uint64_t more)>;
inline Result<> always(std::uint64_t) { return {}; }
GoOn until(std::stop_token stop);                             // "The action was interrupted. Please try again."

// Copies a regular file to a free name, with its time and permissions, and answers its size. What is copied is added to
// `digest` too. Many copies are flushed quickest by `flush_disk`. It looks for room first; a failure leaves nothing.
struct CopyFailure {
    enum class At : std::uint8_t { source, target, reading, writing, stopped } at;
    Failure failure = {};
    Error refusal = "";                                       // of the one who was asked

    struct Wording { std::string source, target, reading, writing; };
    Error worded(const Wording& wording) const;               // for the player
};
std::expected<std::uint64_t, CopyFailure> copy(const Path& from, const Path& to, const GoOn& go_on = always,
                                               Sha256* digest = nullptr);

struct Space { std::optional<std::uint64_t> free, total; };
Space disk_space(const Path& path);
// Leaves room for what the launcher writes down: "Free up at least N MiB on the drive for WHAT and try again."
Result<> ensure_free_space(const Path& path, std::uint64_t required, std::string_view what);

}
