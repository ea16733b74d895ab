#include "platform/folders.h"
#include "base/text.h"
#include "platform/user.h"
#include <cstdlib>

namespace platform {
namespace {

using files::Path;

// By Folder. Those with a variable of the environment may be named by it, the others in the desktop's own list.
struct Place { const char* name; const char* otherwise; };
constexpr Place places[] = {
    {"HOME", ""},
    {"XDG_DATA_HOME", ".local/share"},
    {"XDG_CONFIG_HOME", ".config"},
    {"XDG_CACHE_HOME", ".cache"},
    {"XDG_DESKTOP_DIR", "Desktop"},
    {"XDG_DOCUMENTS_DIR", "Documents"},
    {"XDG_DOWNLOAD_DIR", "Downloads"},
    {"XDG_MUSIC_DIR", "Music"},
    {"XDG_PICTURES_DIR", "Pictures"},
    {"XDG_PUBLICSHARE_DIR", "Public"},
    {"XDG_TEMPLATES_DIR", "Templates"},
    {"XDG_VIDEOS_DIR", "Videos"},
};

// As in double quotes of a shell: a backslash stands before a sign that would mean something.
std::string without_escapes(std::string_view text) {
    std::string plain;
    for (std::size_t i = 0; i < text.size(); ++i) plain += text[i] == '\\' && i + 1 < text.size() ? text[++i] : text[i];
    return plain;
}

// Lines like  XDG_MUSIC_DIR="$HOME/Music"
std::optional<Path> listed(std::string_view name) {
    auto file = files::open_following(folder(Folder::configuration) / "user-dirs.dirs");
    auto text = file ? file->read_rest(64 * 1024) : std::unexpected(file.error());
    if (!text) return std::nullopt;
    for (auto line : split(*text, '\n')) {
        line = trim(line);
        if (!line.starts_with(name) || !line.substr(name.size()).starts_with("=\"") || !line.ends_with('"')) continue;
        line.remove_prefix(name.size() + 2);
        line.remove_suffix(1);
        if (line.starts_with("$HOME")) return folder(Folder::home) / Path(without_escapes(line.substr(5))).relative_path();
        if (line.starts_with('/')) return without_escapes(line);
    }
    return std::nullopt;
}

}

Path folder(Folder which) {
    auto& [name, otherwise] = places[std::size_t(which)];
    if (which <= Folder::cache) {
        if (const char* named = std::getenv(name); named && *named == '/') return named;
    } else if (auto found = listed(name)) return *found;
    return which == Folder::home ? user().home : folder(Folder::home) / otherwise;
}

}
