#pragma once
#include "archive/input.h"
#include <set>
#include <vector>

// Archives with data for OpenMW. They hold it at the top or in folders, often one for each choice that the mod offers.
// A data root is a folder that the engine can read: data folders such as "meshes" and content files lie directly in it.
// Paths have "/" between folders, as they are in the archive.
namespace mod_formats {

// What stands behind the last "." in lower case; the whole text when it has none.
std::string file_kind(std::string_view path);
bool is_content_plugin_name(std::string_view name);
// Whether a folder in the path, or the file itself, has this name, in any case.
bool has_part(std::string_view path, std::string_view name);

// Whether a member is data. Programs and what extends another engine are not.
bool is_importable_member(std::string_view path);

// The data roots of all these members, "" for the top of the archive, in ascending order.
std::vector<std::string> distinct_data_roots(const std::vector<std::string_view>& paths);
// To which of the roots the member belongs: its own, or else the deepest around it.
std::optional<std::size_t> find_data_root(const std::vector<std::string>& roots, std::string_view path);
// The path of a member below the root to which it belongs.
std::string_view path_below(std::string_view root, std::string_view path);

// The only data root of an archive that offers no choices. Here a content file says where one is, whatever lies around.
Result<std::string> find_only_data_root(const std::vector<std::string_view>& paths);

// The names in a package. Those that differ only in case are one, as on the systems for which mods are made.
class PackageNames {
public:
    bool add(std::string_view name);                          // of a file or folder; false when it was there already
    std::size_t count() const { return names.size(); }

    // Makes room for a file and the folders around it, of which 20,000 may be in a package.
    enum class Place : std::uint8_t { free, too_many_folders, below_a_file, taken_by_a_folder };
    Place place(std::string_view path);

private:
    using Names = std::set<std::string, std::less<>>;
    Names names, folders, files;                              // in lower case
};

// Whether a ZIP archive is of a size that can be looked into, by its length and its end record.
Result<> check_zip_directory(const archive::Input& archive);

}
