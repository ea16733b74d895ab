#pragma once
#include "files/files.h"
#include <map>
#include <vector>

// The checks that stand between a name or a path that somebody gave and a file on disk.
namespace files {

using HashFile = std::function<Result<std::string>(const Path& path, const GoOn& go_on)>;
Result<std::string> sha256_file(const Path& path, const GoOn& go_on = always);
// As `sha256_file`, but reads no file twice that did not change in between.
Result<std::string> sha256_of_program(const Path& path, const GoOn& go_on = always);
bool is_on_network(const Path& path);                         // on another computer's disk
Result<Path> validate_local_folder(const Path& path);         // canonical

// Reads the whole program, unless it did so since its last change: up to 1 GB, which nobody should wait for.
struct Executable { Path path; std::string sha256; };
Result<Executable> validate_windows_executable(const Path& path);

Result<std::vector<std::string>> parse_launch_arguments(std::string_view text);

// An old folder to the one that replaced it. They may lie in one another: the deepest counts.
using RelocatedRoots = std::map<std::string, std::string>;
Path rebase_relocated_path(const RelocatedRoots& roots, const Path& path);

// What follows the folder in a path that lies in it, as the two are written: empty for the folder itself.
std::optional<Path> path_inside(const Path& folder, const Path& path);

// The launcher's own files in a game's folders have names that begin so.
inline constexpr std::string_view own_file_prefix = ".quellspire-";

// The name of an archive's member as a safe relative path.
Result<Path> archive_entry_path(std::string_view name);
// The same below `base`, when no folder on the way is a link.
Result<Path> join_archive_entry(const Path& base, std::string_view name);
// The name of a member of a mod's archive as it is, if it is a safe relative path. Nothing in it is put right.
Result<Path> check_archive_name(std::string_view name);
// Whether Windows gives this name to a device, whatever its extension.
bool is_device_name(std::string_view name);

// Whether the folder may hold a library: an absolute local path without ".." and links.
Result<> check_library_folder(const Path& path);
bool same_folder(const Path& a, const Path& b);
std::string strip_verbatim_prefix(std::string path);

}
