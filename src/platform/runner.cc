#include "platform/runner.h"
#include "json/read.h"
#include "platform/folders.h"
#include "platform/user.h"
#include <algorithm>
#include <cstdlib>

namespace platform {

constinit const json::Record Runner::table = {"Runner", json::strict, {
    json::required("command", &Runner::command),
    json::required("paths", &Runner::paths)}};

Runner Runner::find(const files::Path& configuration_folder) {
    const files::Path file = configuration_folder / "runner.json";
    if (files::kind_of(file) == files::Kind::missing) return {};
    const auto text = files::read_whole(file, 65'536);
    return (text ? json::read<Runner>(*text) : fail("")).value_or(Runner{{}});
}

Result<Process> Runner::start(const Command& program) const {
    const auto no_runner = fail("Could not start the game.", "no_runner");
    if (command.empty()) return no_runner;
    Command whole = program;
    whole.program = command[0];
    whole.arguments.assign(command.begin() + 1, command.end());
    whole.arguments.push_back(program.program);
    whole.arguments.insert(whole.arguments.end(), program.arguments.begin(), program.arguments.end());
    auto process = Process::start(whole);
    if (!process) return no_runner;
    return process;
}

std::string Runner::spell(const files::Path& path) const {
    const bool is_wine = paths == Paths::wine || std::ranges::any_of(command, [](const files::Path& word) {
        return word.filename().native().starts_with("wine");
    });
    std::string text = path;
    if (!is_wine || !text.starts_with('/')) return text;
    std::ranges::replace(text, '/', '\\');
    return "Z:" + text;
}

files::Path native_path(std::string text) {
    std::ranges::replace(text, '\\', '/');
    return text.starts_with("Z:/") || text.starts_with("z:/") ? text.substr(2) : text;
}

files::Path windows_folder() {
    if (const char* named = std::getenv("SystemRoot")) return named;
    const char* prefix = std::getenv("WINEPREFIX");
    return (prefix && *prefix ? files::Path(prefix) : folder(Folder::home) / ".wine") / "drive_c" / "windows";
}

files::Path windows_folder(WindowsFolder which) {
    struct Place { const char *variable, *below_profile; };
    constexpr Place places[] = {{"USERPROFILE", ""}, {"APPDATA", "AppData/Roaming"}, {"LOCALAPPDATA", "AppData/Local"}};
    const auto [variable, below_profile] = places[std::size_t(which)];
    if (const char* named = std::getenv(variable); named && *named) return native_path(named);
    if (which != WindowsFolder::profile) return windows_folder(WindowsFolder::profile) / below_profile;
    const char* told = std::getenv("USER");                   // asked first by Wine too
    const std::string name = told ? told : user().name;
    return windows_folder().parent_path() / "users" / (name.empty() ? "wine" : name);
}

}
