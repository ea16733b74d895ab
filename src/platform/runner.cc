#include "platform/runner.h"
#include "json/read.h"
#include "platform/folders.h"
#include <cstdlib>

namespace platform {
namespace {

struct Runner {
    std::vector<std::string> command = {"wine"};
    static const json::Record table;
};
constinit const json::Record Runner::table = {"Runner", json::strict, {json::required("command", &Runner::command)}};

std::optional<Runner> find_runner(const files::Path& file) {
    if (files::kind_of(file) == files::Kind::missing) return Runner();
    const auto text = files::read_whole(file, 65'536);
    auto runner = text ? json::read<Runner>(*text) : fail("");
    if (!runner || runner->command.empty()) return std::nullopt;
    return std::move(*runner);
}

}

Result<Process> start_windows_program(const Command& program, const files::Path& configuration_folder) {
    auto runner = find_runner(configuration_folder / "runner.json");
    if (!runner) return fail("Could not start the game.");
    Command command = program;
    command.arguments.insert(command.arguments.begin(), program.program);
    command.arguments.insert(command.arguments.begin(), runner->command.begin() + 1, runner->command.end());
    command.program = runner->command[0];
    return Process::start(command);
}

files::Path windows_folder() {
    if (const char* named = std::getenv("SystemRoot")) return named;
    const char* prefix = std::getenv("WINEPREFIX");
    return (prefix && *prefix ? files::Path(prefix) : folder(Folder::home) / ".wine") / "drive_c" / "windows";
}

}
