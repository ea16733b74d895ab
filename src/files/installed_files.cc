#include "files/installed_files.h"
#include "base/text.h"
#include "files/guards.h"
#include <algorithm>
#include <sys/stat.h>

namespace files {
namespace {

constexpr std::size_t most_entries = 250'000;

std::filesystem::file_time_type last_change(const struct stat& status) {
    using namespace std::chrono;
    return file_clock::from_sys(
        sys_time<nanoseconds>(seconds(status.st_mtim.tv_sec) + nanoseconds(status.st_mtim.tv_nsec)));
}

Result<> take_entry(const Path& path, std::string name, InstalledListing& into) {
    struct stat status;
    if (::lstat(path.c_str(), &status) < 0) return fail("An installed file could not be read.");
    if (S_ISLNK(status.st_mode))
        return fail("A linked file or folder inside this installation needs separate handling.");
    if (!is_valid_utf8(name)) return fail("A file has an unsupported name.");
    if (TRY(archive_entry_path(name)) != name) return fail("Archive contains an unsafe Windows path.");
    if (S_ISDIR(status.st_mode)) {
        into.folders.push_back(std::move(name));
    } else if (S_ISREG(status.st_mode)) {
        into.files.push_back({std::move(name), std::uint64_t(status.st_size), last_change(status)});
    } else {
        return fail("An installed file is not a regular file.");
    }
    if (into.folders.size() + into.files.size() > most_entries)
        return fail("This installation contains too many files for one storage operation.");
    return {};
}

Result<> list_folder(const Path& root, const std::string& folder, InstalledListing& into) {
    const Path path = folder.empty() ? root : root / folder;
    TRY(check_library_folder(path));
    Failure failure;
    std::filesystem::directory_iterator entry(path, failure);
    if (failure) return fail("An installed folder could not be read.");
    for (; entry != std::filesystem::directory_iterator(); entry.increment(failure)) {
        const std::string name = entry->path().filename();
        if (!name.starts_with(own_file_prefix))
            TRY(take_entry(entry->path(), folder.empty() ? name : folder + "/" + name, into));
    }
    if (failure) return fail("An installed file could not be read.");
    return {};
}

// Compares folder by folder: "a/b" comes before "a-b".
bool comes_first(std::string_view a, std::string_view b) {
    constexpr auto rank = [](char c) { return c == '/' ? 0 : std::uint8_t(c); };
    return std::ranges::lexicographical_compare(a, b, {}, rank, rank);
}

}

Result<InstalledListing> scan_installed_files(const Path& root, const GoOn& go_on) {
    InstalledListing found{.folders = {""}};
    for (std::size_t next = 0; next < found.folders.size(); ++next) {
        TRY(go_on(0));
        TRY(list_folder(root, std::string(found.folders[next]), found));
    }
    std::ranges::sort(found.folders, comes_first);
    std::ranges::sort(found.files, comes_first, &InstalledFile::path);
    return found;
}

}
