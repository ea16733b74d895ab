/*
 * Wraps the system's file calls so that their failures come back as values. Many of the calls that
 * change the disk first ask `before`, whose hook can make them fail at a chosen step; a File owns
 * its descriptor and carries a path for that question. The larger operations rest on these:
 * `replace` and `place` fill a temporary file, flush it and rename it into place, and `copy` moves
 * pages between two open files while a callback may stop it.
 */
#include "files/files.h"
#include "base/digest.h"
#include <array>
#include <atomic>
#include <deque>
#include <fcntl.h>
#include <fmt/format.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

namespace files {
namespace {

using Hook = std::function<Failure(Step, const Path&)>;
// A deque, because growing at the end leaves the earlier elements where they are, and `hook`
// points at one of them.
std::deque<Hook> hooks;                                       // all so far: other threads may still ask an old one
std::atomic<const Hook*> hook = nullptr;

Failure before(Step step, const Path& path) {
    const Hook* now = hook;
    return now ? (*now)(step, path) : Failure();
}
Failure last_failure() { return {errno, std::system_category()}; }
Failure result_of(int answer) { return answer < 0 ? last_failure() : Failure(); }

// Calls again when a signal came in between.
template <class F> auto persist(F&& call) {
    auto answer = call();
    while (answer < 0 && errno == EINTR) answer = call();
    return answer;
}

// A pipe without its other end would block, so the name is opened without waiting and looked at then.
std::expected<File, Failure> open_regular(const Path& path, int flags, unsigned mode = 0) {
    File file(persist([&] { return ::open(path.c_str(), flags | O_CLOEXEC | O_NONBLOCK | O_NOCTTY, mode); }), path);
    struct stat status;
    if (!file || ::fstat(file.fd(), &status) < 0) return std::unexpected(last_failure());
    if (!S_ISREG(status.st_mode)) return std::unexpected(std::make_error_code(std::errc::not_supported));
    return file;
}

// "folder/" names what a link called "folder" points to; "folder" names the link.
Path without_slash(const Path& path) {
    // "mods/" has no filename and becomes "mods"; "/" has no relative part and stays as it is.
    return path.has_relative_path() && !path.has_filename() ? path.parent_path() : path;
}

}

std::string describe(Failure failure) { return fmt::format("{} (os error {})", failure.message(), failure.value()); }

void interfere(Hook with) { hook = with ? &hooks.emplace_back(std::move(with)) : nullptr; }

File& File::operator=(File&& other) noexcept {
    std::swap(descriptor, other.descriptor);
    std::swap(is_direct, other.is_direct);
    std::swap(path, other.path);
    return *this;
}

File::~File() {
    if (descriptor >= 0) ::close(descriptor);
}

void File::avoid_cache() { is_direct = ::fcntl(descriptor, F_SETFL, ::fcntl(descriptor, F_GETFL) | O_DIRECT) == 0; }

Failure File::write(std::span<const std::byte> bytes) {
    if (auto failure = before(Step::write, path)) return failure;
    auto use_cache = [&] { is_direct = ::fcntl(descriptor, F_SETFL, ::fcntl(descriptor, F_GETFL) & ~O_DIRECT) != 0; };
    // Direct writes need whole pages from an aligned address. The last piece of a copy is often
    // shorter, and from there on the file goes through the cache.
    if (is_direct && (bytes.size() % sizeof(Page) || reinterpret_cast<std::uintptr_t>(bytes.data()) % alignof(Page))) use_cache();
    while (!bytes.empty()) {
        ssize_t written = persist([&] { return ::write(descriptor, bytes.data(), bytes.size()); });
        if (written < 0 && errno == EINVAL && is_direct) { use_cache(); continue; }       // this disk wants larger ones
        if (written < 0) return last_failure();
        bytes = bytes.subspan(written);
    }
    return {};
}

Failure File::write_at(std::uint64_t offset, std::span<const std::byte> bytes) {
    if (auto failure = before(Step::write, path)) return failure;
    while (!bytes.empty()) {
        ssize_t written = persist([&] { return ::pwrite(descriptor, bytes.data(), bytes.size(), off_t(offset)); });
        if (written < 0) return last_failure();
        bytes = bytes.subspan(written);
        offset += written;
    }
    return {};
}

std::expected<std::size_t, Failure> File::read(std::span<std::byte> into) {
    std::size_t got = 0;
    // Goes on after short reads, so fewer bytes than asked for mean the end of the file.
    // `read_rest` and `copy` count on that.
    while (got < into.size()) {
        ssize_t more = persist([&] { return ::read(descriptor, into.data() + got, into.size() - got); });
        if (more < 0) return std::unexpected(last_failure());
        if (more == 0) break;
        got += more;
    }
    return got;
}

std::expected<std::size_t, Failure> File::read_at(std::uint64_t offset, std::span<std::byte> into) const {
    std::size_t got = 0;
    while (got < into.size()) {
        ssize_t more =
            persist([&] { return ::pread(descriptor, into.data() + got, into.size() - got, off_t(offset + got)); });
        if (more < 0) return std::unexpected(last_failure());
        if (more == 0) break;
        got += more;
    }
    return got;
}

std::expected<std::string, Failure> File::read_rest(std::uint64_t most) {
    auto too_large = std::unexpected(std::make_error_code(std::errc::file_too_large));
    auto size = this->size();
    if (!size) return std::unexpected(size.error());
    if (*size > most) return too_large;
    // One byte more than the size is asked for, so that a file of 10 bytes shows its end in a
    // single read of 11. Without a size the room starts at no more than 4096 and the text then
    // doubles, up to `most` + 1 bytes, which is enough to tell that it is too large.
    std::string text;
    // It may grow, and what the system tells about programs has no size at all.
    for (std::size_t room = *size ? *size + 1 : std::min<std::uint64_t>(most + 1, 4096);;
         room = std::min(text.size(), most + 1 - text.size())) {
        std::size_t before = text.size();
        text.resize(before + room);
        auto got = read(std::as_writable_bytes(std::span(text).subspan(before)));
        if (!got) return std::unexpected(got.error());
        text.resize(before + *got);
        if (text.size() > most) return too_large;
        if (*got < room) return text;
    }
}

Failure File::skip(std::uint64_t bytes) { return result_of(::lseek(descriptor, off_t(bytes), SEEK_CUR)); }
Failure File::end_here() { return result_of(::ftruncate(descriptor, ::lseek(descriptor, 0, SEEK_CUR))); }

Failure File::flush() {
    if (auto failure = before(Step::flush, path)) return failure;
    return result_of(persist([&] { return ::fsync(descriptor); }));
}

// A length of 0 means up to the end. Pages not yet written stay in memory, so this does most after
// a flush.
void File::forget_cached() const { ::posix_fadvise(descriptor, 0, 0, POSIX_FADV_DONTNEED); }

void File::set_modified(std::int64_t unix_seconds) const {
    const timespec times[] = {{.tv_sec = 0, .tv_nsec = UTIME_OMIT}, {.tv_sec = unix_seconds, .tv_nsec = 0}};
    ::futimens(descriptor, times);
}

// Starts the writing and does not wait for its end; whoever needs the bytes on the disk still has
// to call `flush`.
void File::start_flush() const { ::sync_file_range(descriptor, 0, 0, SYNC_FILE_RANGE_WRITE); }

std::expected<std::uint64_t, Failure> File::size() const {
    struct stat status;
    if (::fstat(descriptor, &status) < 0) return std::unexpected(last_failure());
    return status.st_size;
}

// A link as the last name is refused; links among the folders before it are followed.
std::expected<File, Failure> open(const Path& path) { return open_regular(path, O_RDONLY | O_NOFOLLOW); }
std::expected<File, Failure> open_following(const Path& path) { return open_regular(path, O_RDONLY); }

std::expected<File, Failure> create(const Path& path, bool fresh, unsigned mode) {
    if (auto failure = before(Step::create, path)) return std::unexpected(failure);
    // With `fresh` it fails where the name exists, even as a link; otherwise old content is cut to
    // nothing. `mode` counts only for a file that is made here, less the process's umask.
    return open_regular(path, O_WRONLY | O_CREAT | O_NOFOLLOW | (fresh ? O_EXCL : O_TRUNC), mode);
}

std::expected<File, Failure> append(const Path& path) {
    if (auto failure = before(Step::create, path)) return std::unexpected(failure);
    return open_regular(path, O_WRONLY | O_CREAT | O_NOFOLLOW | O_APPEND, 0644);
}

std::expected<File, Failure> lock(const Path& path) {
    // Opened for appending, which leaves the content alone. The lock belongs to the open file and
    // ends when that is closed, so the caller must keep the returned File. With LOCK_NB, a lock
    // held elsewhere is reported at once.
    auto file = append(path);
    if (file && persist([&] { return ::flock(file->fd(), LOCK_EX | LOCK_NB); }) < 0)
        return std::unexpected(std::make_error_code(std::errc::operation_would_block));
    return file;
}

std::expected<File, Failure> write_over(const Path& path) {
    if (auto failure = before(Step::create, path)) return std::unexpected(failure);
    // Neither cut nor exclusive: old bytes that are not written over stay.
    return open_regular(path, O_WRONLY | O_CREAT | O_NOFOLLOW, 0644);
}

std::expected<File, Failure> unnamed(const Path& folder) {
    if (auto failure = before(Step::create, folder)) return std::unexpected(failure);
    std::string name = folder / ".XXXXXX";
    File file(::mkostemp(name.data(), O_CLOEXEC), folder);
    // With its name gone, the file lasts until the descriptor closes, and a crash from here on
    // leaves nothing behind.
    if (!file || ::unlink(name.c_str()) < 0) return std::unexpected(last_failure());
    return file;
}

Failure make_folders(const Path& path) {
    if (auto failure = before(Step::make_folder, path)) return failure;
    Failure failure;
    std::filesystem::create_directories(without_slash(path), failure);
    return failure;
}

Failure rename(const Path& from, const Path& to) {
    if (auto failure = before(Step::rename, from)) return failure;
    return result_of(::rename(from.c_str(), to.c_str()));
}

Failure rename_without_replace(const Path& from, const Path& to) {
    if (auto failure = before(Step::rename, from)) return failure;
    auto failure = result_of(::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE));
    if (failure != std::errc::invalid_argument) return failure;
    // Some disks, NTFS by FUSE among them, know no such rename: there the name is looked at first.
    if (kind_of(to) != Kind::missing) return std::make_error_code(std::errc::file_exists);
    return result_of(::rename(from.c_str(), to.c_str()));
}

Failure exchange(const Path& one, const Path& other) {
    if (auto failure = before(Step::rename, one)) return failure;
    auto failure = result_of(::renameat2(AT_FDCWD, one.c_str(), AT_FDCWD, other.c_str(), RENAME_EXCHANGE));
    if (failure != std::errc::invalid_argument) return failure;
    // The same disks as above: for a moment `other` is missing there.
    Path aside = one;
    aside += ".aside";
    // With "a" and "b" the three renames are b to a.aside, a to b, and a.aside to a. An "a.aside"
    // that is there already ends it before anything has moved.
    if ((failure = rename_without_replace(other, aside))) return failure;
    // Puts `other` back and reports why the second rename failed, not how the way back went.
    if ((failure = result_of(::rename(one.c_str(), other.c_str())))) return ::rename(aside.c_str(), other.c_str()), failure;
    return result_of(::rename(aside.c_str(), one.c_str()));
}

Failure link(const Path& from, const Path& to) {
    if (auto failure = before(Step::create, to)) return failure;
    return result_of(::link(from.c_str(), to.c_str()));
}

Failure remove(const Path& path) {
    if (auto failure = before(Step::remove, path)) return failure;
    Failure failure;
    // A missing path is no failure here: the standard library reports it as nothing removed.
    std::filesystem::remove(path, failure);
    return failure;
}

Failure remove_tree(const Path& path) {
    if (auto failure = before(Step::remove, path)) return failure;
    Failure failure;
    // A link is removed itself, not what it points to; with the slash left on, the name would mean
    // the target.
    std::filesystem::remove_all(without_slash(path), failure);
    return failure;
}

Failure flush_folder(const Path& path) {
    if (auto failure = before(Step::flush_folder, path)) return failure;
    File folder(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!folder) return last_failure();
    auto failure = result_of(persist([&] { return ::fsync(folder.fd()); }));
    return failure == std::errc::invalid_argument ? Failure() : failure;       // this disk has no such thing
}

Failure flush_disk(const Path& path) {
    if (auto failure = before(Step::flush, path)) return failure;
    File folder(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    return folder ? result_of(persist([&] { return ::syncfs(folder.fd()); })) : last_failure();
}

Kind kind_of(const Path& path) {
    struct stat status;
    // These two errors mean that nothing is there. After others, such as a folder that may not be
    // searched, `rename_without_replace` must not take the name for free.
    if (::lstat(without_slash(path).c_str(), &status) < 0)
        return errno == ENOENT || errno == ENOTDIR ? Kind::missing : Kind::unreadable;
    if (S_ISREG(status.st_mode)) return Kind::file;
    if (S_ISDIR(status.st_mode)) return Kind::folder;
    return S_ISLNK(status.st_mode) ? Kind::link : Kind::other;
}

bool is_link(const Path& path) { return kind_of(path) == Kind::link; }

bool leads_through_link(const Path& path) {
    Path part = path;
    while (part.has_relative_path() && !is_link(part)) part = part.parent_path();
    // For "/games/mods" it looks at that, then at "/games", and ends at "/", which has no relative
    // part. If a relative part is left over, a link stopped the loop.
    return part.has_relative_path();
}

std::optional<std::string> read_whole(const Path& path, std::uint64_t most) {
    auto file = open(path);
    if (!file) return std::nullopt;
    auto content = file->read_rest(most);
    if (!content) return std::nullopt;
    return std::move(*content);
}

namespace {

using Write = std::function<bool(File&)>;

Write all_of(std::string_view content) {
    // Holds only a view, so the content must outlive the returned function; `replace` and `place`
    // are done with it before they return.
    return [content](File& file) { return !file.write(bytes_of(content)); };
}

// Fills a file and brings it to the disk. A full disk gets the bytes of a failed write back: the next thing that is
// saved needs them.
std::optional<Step> fill(const Path& path, const Write& write, bool fresh, unsigned mode) {
    auto file = create(path, fresh, mode);
    // Nothing is removed here: with `fresh`, the name may belong to somebody else.
    if (!file) return Step::create;
    std::optional<Step> failed;
    if (!write(*file)) failed = Step::write;
    else if (file->flush()) failed = Step::flush;
    if (failed) (void)files::remove(path);
    return failed;
}

}

std::optional<Step> replace(const Path& path, std::string_view content, const Path& temporary, unsigned mode) {
    return replace(path, all_of(content), temporary, mode);
}

std::optional<Step> replace(const Path& path, const Write& write, const Path& temporary, unsigned mode) {
    // Flushed before the rename, or a power cut could leave the name with content that never
    // reached the disk. `temporary` must lie on the same file system, since a rename does not
    // cross to another. A leftover from an earlier try is written over.
    if (const auto failed = fill(temporary, write, false, mode)) return failed;
    if (files::rename(temporary, path)) return Step::rename;
    // From here on the new content stands. Should this fail, a power cut may bring the old one back, but nothing else.
    (void)flush_folder(path.parent_path());
    return std::nullopt;
}

std::optional<Step> place(const Path& path, std::string_view content, const Path& temporary, unsigned mode) {
    if (const auto failed = fill(temporary, all_of(content), true, mode)) return failed;
    if (rename_without_replace(temporary, path)) return (void)files::remove(temporary), Step::rename;
    (void)flush_folder(path.parent_path());
    return std::nullopt;
}

GoOn until(std::stop_token stop) {
    return [stop = std::move(stop)](std::uint64_t) -> Result<> {
        if (stop.stop_requested()) return fail("The action was interrupted. Please try again.");
        return {};
    };
}

Error CopyFailure::worded(const Wording& wording) const {
    if (at == At::stopped) return refusal;
    // The value of `at` is the index, so this order must match the one in `At`; `stopped` has left
    // before.
    return std::array{wording.source, wording.target, wording.reading, wording.writing}[std::size_t(at)];
}

namespace {

std::unexpected<CopyFailure> failed(CopyFailure::At at, Failure failure) {
    return std::unexpected(CopyFailure{at, failure});
}

std::expected<std::uint64_t, CopyFailure> copy(File& from, File& to, const struct stat& status, const GoOn& go_on,
                                               Sha256* digest) {
    using enum CopyFailure::At;
    constexpr std::uint64_t large = 32 * 1'048'576;
    if (std::uint64_t(status.st_size) >= large) to.avoid_cache();

    // One page more than the whole pages in the file, at most 256: three and a half pages get a
    // buffer of four, so the first read falls short and ends the loop. A file of exactly 256 pages
    // fills the buffer and takes one more round with 0 bytes.
    std::vector<Page> pages(std::min<std::uint64_t>(status.st_size / sizeof(Page) + 1, 256));
    const auto room = std::as_writable_bytes(std::span(pages));
    std::uint64_t copied = 0;
    for (std::size_t count = room.size(); count == room.size(); copied += count) {
        const auto got = from.read(room);
        if (!got) return failed(reading, got.error());
        count = *got;
        const auto piece = room.first(count);
        if (auto may = go_on(count); !may) return std::unexpected(CopyFailure{stopped, {}, std::move(may.error())});
        if (digest) digest->add(piece);
        if (auto failure = to.write(piece)) return failed(writing, failure);
    }
    to.start_flush();
    // Set after the last write, which would have changed the time again.
    const timespec times[] = {{.tv_sec = 0, .tv_nsec = UTIME_OMIT}, status.st_mtim};
    if (auto failure = result_of(::futimens(to.fd(), times))) return failed(writing, failure);
    return copied;
}

}

std::expected<std::uint64_t, CopyFailure> copy(const Path& from, const Path& to, const GoOn& go_on, Sha256* digest) {
    using enum CopyFailure::At;
    auto old_file = open(from);
    struct stat status;
    if (!old_file) return failed(source, old_file.error());
    // Asked of the open file, so size, mode and time belong to what is read, even if the name goes
    // to another file meanwhile.
    if (::fstat(old_file->fd(), &status) < 0) return failed(source, last_failure());
    auto new_file = create(to, true, status.st_mode & 0777);
    if (!new_file) return failed(target, new_file.error());
    const std::uint64_t size = status.st_size;
    // `to` exists by now, so its disk can be asked. An unknown amount of free space counts as
    // enough.
    auto copied = disk_space(to).free.value_or(size) < size
        ? failed(writing, std::make_error_code(std::errc::no_space_on_device))
        : copy(*old_file, *new_file, status, go_on, digest);
    // `to` was made fresh above, so removing a half copy takes away nothing that was there before.
    if (!copied) (void)files::remove(to);
    return copied;
}

Space disk_space(const Path& path) {
    struct statvfs disk;
    if (::statvfs(path.c_str(), &disk) < 0 || disk.f_blocks == 0) return {};    // some disks have no bounds
    return {std::uint64_t(disk.f_bavail) * disk.f_frsize, std::uint64_t(disk.f_blocks) * disk.f_frsize};
}

Result<> ensure_free_space(const Path& path, std::uint64_t required, std::string_view what) {
    constexpr std::uint64_t mebibyte = 1'048'576, for_records = 4 * mebibyte;
    const auto free = disk_space(path).free;
    // 4 MiB are kept back for records. The first comparison keeps the subtraction from going below
    // zero.
    if (!free || required == 0 || (*free >= for_records && *free - for_records >= required)) return {};
    // With 10 MiB required and 6 free, 8 are lacking. With 5 required and 7 free the unsigned
    // subtraction wraps, and adding 4 brings it back to 2.
    const std::uint64_t lacking = required - *free + for_records;
    return fail(fmt::format("Free up at least {} MiB on the drive for {} and try again.",
                            lacking / mebibyte + (lacking % mebibyte != 0), what), "disk_full");
}

}
