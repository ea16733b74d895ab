/*
 * Lists an installation folder by folder, without following links. The list of folders found so
 * far is also the queue of those still to visit, so sorting waits until the walk is over. Each
 * entry is judged by name and then by kind; what fails ends the scan or, when any name is allowed,
 * goes to `others`.
 */
#include "files/installed_files.h"
#include "base/about.h"
#include "base/text.h"
#include "files/guards.h"
#include <algorithm>
#include <sys/stat.h>
#include <tuple>

namespace files {
namespace {

constexpr std::size_t most_entries = 250'000;

std::filesystem::file_time_type last_change(const struct stat& status) {
    using namespace std::chrono;
    return file_clock::from_sys(
        sys_time<nanoseconds>(seconds(status.st_mtim.tv_sec) + nanoseconds(status.st_mtim.tv_nsec)));
}

// Compares folder by folder: "a/b" comes before "a-b".
bool comes_first(std::string_view a, std::string_view b) {
    // Plain bytes would put "-" (45) before "/" (47). Unsigned values keep bytes from 128 up
    // behind ASCII.
    constexpr auto rank = [](char c) { return c == '/' ? 0 : std::uint8_t(c); };
    return std::ranges::lexicographical_compare(a, b, {}, rank, rank);
}

Result<> take_entry(const Path& path, std::string name, InstalledListing& into) {
    struct stat status;
    if (::lstat(path.c_str(), &status) < 0) return fail("An installed file could not be read.");
    if (S_ISLNK(status.st_mode))
        return fail("A linked file or folder inside this installation needs separate handling.");
    if (S_ISDIR(status.st_mode)) {
        into.folders.push_back(std::move(name));
    } else if (S_ISREG(status.st_mode)) {
        into.files.push_back({std::move(name), std::uint64_t(status.st_size), last_change(status)});
    } else {
        return fail("An installed file is not a regular file.");
    }
    return {};
}

Result<> check_name(const std::string& name, const InstalledListing& found) {
    if (!is_valid_utf8(name)) return fail("A file has an unsupported name.");
    // The name must come through unchanged. A backslash, which Linux allows in a name, would turn
    // into a slash and is refused here.
    if (TRY(archive_entry_path(name)) != name) return fail("Archive contains an unsafe Windows path.");
    if (found.folders.size() + found.files.size() >= most_entries)
        return fail("This installation contains too many files for one storage operation.");
    return {};
}

// Refuses what could not be carried, or only lists it.
Result<> set_apart(std::string name, Error why, Names names, InstalledListing& into) {
    if (names == Names::windows) return std::unexpected(std::move(why));
    into.others.push_back(std::move(name));
    return {};
}

Result<> list_folder(const Path& root, const std::string& folder, Names names, InstalledListing& into) {
    const Path path = folder.empty() ? root : root / folder;
    TRY(check_library_folder(path));
    Failure failure;
    std::filesystem::directory_iterator entry(path, failure);
    if (failure) return fail("An installed folder could not be read.");
    // After an error the iterator equals the end, so the loop just stops; the check behind it
    // tells this from a finished folder.
    for (; entry != std::filesystem::directory_iterator(); entry.increment(failure)) {
        std::string name = entry->path().filename();
        if (names == Names::windows && name.starts_with(own_file_prefix)) continue;
        if (!folder.empty()) name.insert(0, folder + "/");
        if (names == Names::windows) TRY(about(name, check_name(name, into)));
        // take_entry gets a copy of the name, because set_apart still needs it after a refusal.
        if (auto taken = about(name, take_entry(entry->path(), name, into)); !taken)
            TRY(set_apart(std::move(name), std::move(taken.error()), names, into));
    }
    if (failure) return fail("An installed file could not be read.");
    return {};
}

}

bool InstalledFile::operator<(const InstalledFile& other) const {
    if (path != other.path) return comes_first(path, other.path);
    return std::tie(bytes, modified) < std::tie(other.bytes, other.modified);
}

Result<InstalledListing> scan_installed_files(const Path& root, const GoOn& go_on, Names names) {
    InstalledListing found{.folders = {""}};
    for (std::size_t next = 0; next < found.folders.size(); ++next) {
        TRY(go_on(0));
        // A copy, since list_folder appends to the same vector and may move its strings.
        const std::string folder = found.folders[next];
        // With any name allowed, a folder that cannot be listed stays in `folders` and is named in
        // `others` as well.
        if (auto listed = about(folder, list_folder(root, folder, names, found)); !listed)
            TRY(set_apart(folder, std::move(listed.error()), names, found));
    }
    std::ranges::sort(found.folders, comes_first);
    std::sort(found.files.begin(), found.files.end());
    return found;
}

}
