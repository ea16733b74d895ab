/*
 * Turns the start of a Windows program into the start of a runner that is handed this program, and
 * translates paths between this system and Wine's drive letters. The command from runner.json, or
 * plain `wine`, decides how a program is started and whether its paths are spelled with drives.
 * Unless a caller names a prefix, WINEPREFIX is asked anew at each call, so adopt_prefix has to
 * run before paths are translated or folders looked up; otherwise these may use another prefix
 * than the runner does.
 */
#include "platform/runner.h"
#include "base/text.h"
#include "files/guards.h"
#include "json/read.h"
#include "platform/folders.h"
#include "platform/user.h"
#include <algorithm>
#include <cctype>
#include <fmt/format.h>

namespace platform {

constinit const json::Record Runner::table = {"Runner", json::strict, {
    json::required("command", &Runner::command),
    json::required("paths", &Runner::paths)}};

namespace {

char upper_case(char letter) { return char(std::toupper(static_cast<unsigned char>(letter))); }

// Wine's drives, the last letter first. They are links in its prefix; before its first start there is none, and Z: will
// be this system's root.
std::map<char, files::Path, std::greater<>> drives(const files::Path& prefix) {
    std::map<char, files::Path, std::greater<>> found;
    files::Failure failure;
    for (std::filesystem::directory_iterator link(prefix / "dosdevices", failure), end; link != end;
         link.increment(failure)) {
        const std::string name = link->path().filename();
        files::Failure hidden;                                // a disc that is not in
        const files::Path folder = std::filesystem::canonical(link->path(), hidden);
        // A drive is a link with a name of two characters, such as c:, and is kept under its
        // capital letter, which native_path looks up. A longer name like d:: stands for a device
        // and is passed over.
        if (!hidden && name.size() == 2 && name[1] == ':') found.emplace(upper_case(name[0]), folder);
    }
    if (found.empty()) found.emplace('Z', "/");
    return found;
}

// Programs for .NET count as such too, but run on either kind of system.
bool is_32_bit(const files::Path& program) {
    // A file that cannot be opened gives zeros throughout, and so counts as not 32-bit.
    const auto file = files::open_following(program);
    const auto number_at = [&](std::uint64_t place) {
        std::array<std::uint8_t, 4> bytes{};
        if (file) (void)file->read_at(place, std::as_writable_bytes(std::span(bytes)));
        // Little-endian. The last byte is widened before the shift: as an int, a value of 128 or
        // more would reach the sign bit.
        return bytes[0] | bytes[1] << 8 | bytes[2] << 16 | std::uint32_t(bytes[3]) << 24;
    };
    // The number at 60 tells where the PE header begins. The kind of processor is 4 bytes into
    // that and has 16 bits, hence the cut below. In a 32-bit program the entry for .NET lies at 24
    // + 96 + 14 * 8 = 232, and is zero when there is none.
    constexpr std::uint64_t header = 60, machine = 4, net_part = 232;
    constexpr std::uint16_t i386 = 0x14c;
    const std::uint64_t at = number_at(header);
    return std::uint16_t(number_at(at + machine)) == i386 && !number_at(at + net_part);
}

// Debian's Wine needs a package more for such programs. Without it, it ends at once and reports success.
bool lacks_32_bit(const files::Path& wine) {
    files::Failure failure;
    // Links are followed first: if /usr/bin/wine leads to /usr/bin/wine-stable, the folder is
    // /usr/lib/wine. When no Wine was found this fails and the answer is no, which leaves it to
    // the start itself to report that.
    const files::Path own = std::filesystem::canonical(wine, failure).parent_path().parent_path() / "lib/wine";
    return !failure && files::kind_of(own / "wine64") == files::Kind::file &&
           files::kind_of(own / "wine") == files::Kind::missing;
}

// A runner is a program of this system, whatever the one that it starts may know of the launcher. It tells Windows
// programs a PATH of their own.
void add_needs_of_runner(Command& command) {
    for (const char* name : {"HOME", "DISPLAY", "XAUTHORITY", "WINEPREFIX", "XDG_RUNTIME_DIR", "LANG", "PATH"}) {
        const char* value = std::getenv(name);
        // A variable that the launcher does not have is marked as taken away, which also overrides
        // a value that the program's command gave it.
        command.environment[name] = value ? std::optional<std::string>(value) : std::nullopt;
    }
}

}

Runner Runner::find(const files::Path& configuration_folder) {
    const files::Path file = configuration_folder / "runner.json";
    if (files::kind_of(file) == files::Kind::missing) return {};
    const auto text = files::read_whole(file, 65'536);
    // A file that is there but cannot be used gives an empty command, not the default: start then
    // answers no_runner, where falling back to `wine` would hide the player's mistake.
    return (text ? json::read<Runner>(*text) : fail("")).value_or(Runner{{}});
}

void Runner::adopt_prefix() const {
    constexpr std::string_view variable = "WINEPREFIX=";
    for (const std::string& word : command)
        if (word.starts_with(variable)) ::setenv("WINEPREFIX", word.c_str() + variable.size(), 1);
}

files::Path Runner::wine() const {
    const auto word = std::ranges::find_if(command, [](const std::string& word) {
        // A setting has its = before any slash; without this test the folder's name at its end
        // would pass for the program. In a plain word like wine both searches give npos, which is
        // not less than itself, so it is no setting.
        const bool is_setting = word.find('=') < word.find('/');                // WINEPREFIX=/games/wine
        return !is_setting && files::Path(word).filename().native().starts_with("wine");
    });
    return word != command.end() ? files::Path(*word) : paths == Paths::wine ? "wine" : "";
}

Result<Process> Runner::start(const Command& program) const {
    const auto no_runner = fail("Could not start the game.", "no_runner");
    if (command.empty()) return no_runner;
    const files::Path wine = this->wine();
    if (!wine.empty() && is_32_bit(program.program) && lacks_32_bit(find_installed(wine)))
        return fail("Could not start the game.", "no_wine32");
    // Folder, streams and environment stay those of the program; only the words change. With the
    // command env WINEPREFIX=/games wine, a program a.exe and its argument -x become env
    // WINEPREFIX=/games wine a.exe -x.
    Command whole = program;
    whole.program = command[0];
    whole.arguments.assign(command.begin() + 1, command.end());
    whole.arguments.push_back(program.program);
    whole.arguments.insert(whole.arguments.end(), program.arguments.begin(), program.arguments.end());
    if (whole.has_own_environment) add_needs_of_runner(whole);
    auto process = Process::start(whole);
    if (!process) return no_runner;
    return process;
}

std::string Runner::spell(const files::Path& path) const {
    if (!path.is_absolute() || wine().empty()) return path;
    // The last letter is tried first, so where Z: is the root it takes every absolute path:
    // /games/a.exe becomes Z:\games\a.exe, even when another drive leads closer to it.
    for (auto& [letter, folder] : drives(wine_prefix())) {
        const auto inside = files::path_inside(folder, path);
        if (!inside) continue;
        std::string text = inside->native();
        std::ranges::replace(text, '/', '\\');
        return fmt::format("{}:\\{}", letter, text);
    }
    return path;
}

files::Path native_path(std::string text, const files::Path& prefix) {
    std::ranges::replace(text, '\\', '/');
    // A relative path, or one like C:a.exe without a slash after the colon, comes back with
    // nothing but its slashes turned.
    if (text.size() < 3 || text[1] != ':' || text[2] != '/') return text;
    const auto all = drives(prefix);
    const auto drive = all.find(upper_case(text[0]));
    return drive == all.end() ? files::Path(text) : drive->second / files::Path(text.substr(3)).relative_path();
}

bool belongs_to_system(const files::Path& program) {
    if (files::path_inside("/usr", program) || ascii_lower(program.native()).contains("/drive_c/windows/")) return true;
    // Wine's own lie in other folders too, in each of the versions that a player may have, and tell it in their heads.
    constexpr std::string_view name = "Wine ";
    constexpr std::uint64_t place = 64;
    std::array<char, name.size()> told;
    auto file = files::open_following(program);
    // All five characters must be there: a file that ends before byte 69, or cannot be read, does
    // not count as Wine's.
    return file && file->read_at(place, std::as_writable_bytes(std::span(told))) == told.size() &&
           std::string_view(told.data(), told.size()) == name;
}

files::Path wine_prefix(const char* named) {
    // A variable that is set but empty counts as not set.
    return named && *named ? files::Path(named) : folder(Folder::home) / ".wine";
}

files::Path windows_folder() {
    if (const char* named = std::getenv("SystemRoot")) return named;
    return wine_prefix() / "drive_c" / "windows";
}

files::Path windows_folder(WindowsFolder which) {
    struct Place { const char *variable, *below_profile; };
    // In the order of WindowsFolder, whose value is the index here.
    constexpr Place places[] = {{"USERPROFILE", ""}, {"APPDATA", "AppData/Roaming"}, {"LOCALAPPDATA", "AppData/Local"}};
    const auto [variable, below_profile] = places[std::size_t(which)];
    if (const char* named = std::getenv(variable); named && *named) return native_path(named);
    if (which != WindowsFolder::profile) return windows_folder(WindowsFolder::profile) / below_profile;
    const char* told = std::getenv("USER");                   // asked first by Wine too
    const std::string name = told ? told : user().name;
    // The users lie beside the Windows folder: ~/.wine/drive_c/windows leads to
    // ~/.wine/drive_c/users. A USER that is set but empty gives the name wine without asking the
    // system.
    return windows_folder().parent_path() / "users" / (name.empty() ? "wine" : name);
}

}
