/*
 * Works out from paths alone which folders of an archive OpenMW can use as data roots, and keeps
 * the names within a package from clashing. A known data folder or a content file marks the folder
 * around it as a root. distinct_data_roots collects these, find_data_root then assigns a member to
 * one of them, and path_below cuts that root off. PackageNames remembers what was entered before,
 * so its answers depend on the earlier calls.
 */
#include "mod_formats/openmw_archive.h"
#include "archive/zip.h"
#include "base/text.h"
#include <algorithm>

namespace mod_formats {
namespace {

bool names_data_folder(std::string_view part) {
    return is_one_of(ascii_lower(part), {"l10n", "icons", "sound", "music", "fonts", "video", "meshes", "bookart",
                                         "scripts", "shaders", "textures"});
}

// What is around the first data folder of the path.
std::optional<std::string_view> root_of_data_folder(std::string_view path) {
    // For "Choice A/Textures/x.dds" the first part does not match, begin moves to 9, "Textures"
    // matches and the answer is "Choice A". A match at begin 0 has no slash before it to drop and
    // answers "". The outermost data folder wins, so "A/textures/icons/x.dds" gives "A".
    for (std::size_t begin = 0; begin <= path.size();) {
        const std::size_t end = std::min(path.find('/', begin), path.size());
        if (names_data_folder(path.substr(begin, end - begin))) return path.substr(0, begin ? begin - 1 : 0);
        begin = end + 1;
    }
    return std::nullopt;
}

// "Choice A/Mod.esp" gives "Choice A" and "Mod.esp" gives "", the top of the archive.
std::optional<std::string_view> root_of_content_file(std::string_view path) {
    if (!is_one_of(file_kind(path), {"esm", "esp", "bsa", "omwgame", "omwaddon", "omwscripts"})) return std::nullopt;
    const std::size_t folder = path.rfind('/');
    return path.substr(0, folder == path.npos ? 0 : folder);
}

// A data folder goes before a content file: "A/textures/x.esp" belongs to "A", not to
// "A/textures".
std::optional<std::string_view> own_data_root(std::string_view path) {
    const auto root = root_of_data_folder(path);
    return root ? root : root_of_content_file(path);
}

// The slash after the root is compared too, or else "Mod 2/x.esp" would count as below "Mod".
bool is_below(std::string_view root, std::string_view path) {
    return root.empty() || (path.starts_with(root) && path.substr(root.size()).starts_with('/'));
}

}

std::string file_kind(std::string_view path) {
    return ascii_lower(path.substr(path.rfind('.') + 1));     // none is npos, the number before 0
}

// Leaves out "bsa", which root_of_content_file does accept as a sign of a data root.
bool is_content_plugin_name(std::string_view name) {
    return !name.contains('/') && is_one_of(file_kind(name), {"esm", "esp", "omwgame", "omwaddon", "omwscripts"});
}

bool has_part(std::string_view path, std::string_view name) {
    return std::ranges::any_of(split(path, '/'), [&](auto part) { return same_ignoring_ascii_case(part, name); });
}

bool is_importable_member(std::string_view path) {
    return !is_one_of(file_kind(path), {"js", "exe", "dll", "com", "bat", "cmd", "ps1", "vbs", "msi", "lnk", "url",
                                        "reg", "sys", "scr"}) &&
           !has_part(path, "mwse");
}

std::vector<std::string> distinct_data_roots(const std::vector<std::string_view>& paths) {
    std::set<std::string_view> roots;
    for (auto path : paths)
        if (const auto root = own_data_root(path)) roots.insert(*root);
    return {roots.begin(), roots.end()};
}

// A member with a root of its own only matches that very root; if it is not in the list, the
// answer is empty and no outer root stands in. Other members, such as "A/readme.txt", go to the
// deepest root around them.
std::optional<std::size_t> find_data_root(const std::vector<std::string>& roots, std::string_view path) {
    const auto own = own_data_root(path);
    std::optional<std::size_t> found;
    for (std::size_t i = 0; i < roots.size(); ++i)            // in ascending order, so that deeper ones come later
        if (own ? roots[i] == *own : is_below(roots[i], path)) found = i;
    return found;
}

// The path must lie below the root, because the slash between them is skipped unseen: root "A" and
// "A/textures/x.dds" give "textures/x.dds".
std::string_view path_below(std::string_view root, std::string_view path) {
    return root.empty() ? path : path.substr(root.size() + 1);
}

// Stricter than distinct_data_roots, as both signs count for each path: "A/textures/x.esp" alone
// gives the roots "A" and "A/textures", and is refused.
Result<std::string> find_only_data_root(const std::vector<std::string_view>& paths) {
    std::set<std::string_view> roots;
    for (auto path : paths)
        for (auto root : {root_of_data_folder(path), root_of_content_file(path)})
            if (root) roots.insert(*root);
    if (roots.size() == 1) return std::string(*roots.begin());
    return fail("This archive has multiple install choices or no OpenMW data folder. Prepare one Data Files folder and "
                "ZIP it before importing.");
}

// Slashes at the end are cut off, so that the folder "Meshes/" and a file "meshes" are the same
// name.
bool PackageNames::add(std::string_view name) {
    return names.insert(ascii_lower(name.substr(0, name.find_last_not_of('/') + 1))).second;
}

// Goes from the innermost folder outwards and enters each one that is new. The path itself is
// entered as a file only when no folder has its name. The same file placed twice is free both
// times; add is what reports repeats.
PackageNames::Place PackageNames::place(std::string_view spelled) {
    constexpr std::size_t most_folders = 20'000;
    const std::string path = ascii_lower(spelled);
    for (std::size_t end = path.rfind('/'); end != path.npos; end = path.rfind('/', end - 1)) {
        const std::string_view folder = std::string_view(path).substr(0, end);
        if (folders.contains(folder)) break;                  // and so are those around it
        if (files.contains(folder)) return Place::below_a_file;
        folders.emplace(folder);
        if (folders.size() > most_folders) return Place::too_many_folders;
    }
    if (folders.contains(path)) return Place::taken_by_a_folder;
    files.insert(path);
    return Place::free;
}

Result<> check_zip_directory(const archive::Input& archive) {
    constexpr std::uint64_t largest = 2'147'483'648, largest_directory = 4'194'304;
    // An end record takes at least 22 bytes, so anything shorter cannot be a ZIP archive.
    if (archive.size() < 22 || archive.size() > largest) return fail("Choose a ZIP archive smaller than 2 GiB.");
    const auto end = archive::ZipEnd::find(archive);
    if (!end) return fail("The ZIP directory is invalid. ZIP64 and split archives need manual preparation.");
    if (!end->is_within(10'000, largest_directory))
        return fail("This ZIP requires manual preparation; its directory exceeds the importer limits.");
    return {};
}

}
