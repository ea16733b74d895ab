/*
 * Takes a file's identity, size and times from `stat` or `fstat`, in a form that can be compared
 * with an earlier look; a failed call gives nothing.
 */
#include "files/look.h"
#include <sys/stat.h>

namespace files {
namespace {

Look look_of(const struct stat& file) {
    const auto ns = [](const timespec& time) { return time.tv_sec * 1'000'000'000 + time.tv_nsec; };
    return {file.st_dev, file.st_ino, std::uint64_t(file.st_size), ns(file.st_mtim), ns(file.st_ctim)};
}

}

std::optional<Look> look_of(const Path& path) {
    struct stat file;
    if (::stat(path.c_str(), &file) < 0) return std::nullopt;
    return look_of(file);
}

std::optional<Look> look_of(const File& opened) {
    struct stat file;
    if (::fstat(opened.fd(), &file) < 0) return std::nullopt;
    return look_of(file);
}

std::optional<std::uint64_t> written_at(const Path& path) {
    const auto look = look_of(path);
    // A time before 1970 is negative and would become a huge number in the unsigned result, so it
    // counts as unknown.
    if (!look || look->written < 0) return std::nullopt;
    return std::uint64_t(look->written / 1'000'000);
}

}
