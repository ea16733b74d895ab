#include "commands/command.h"
#include <algorithm>
#include <fmt/format.h>

namespace commands::detail {

Result<> admit(const Command& command, Invocation& call, std::span<json::Argument> wanted) {
    for (std::size_t i = 0; i < wanted.size(); ++i) wanted[i].key = command.keys[i];
    if (auto refused = json::read_arguments(call.arguments, wanted)) {
        auto reason = refused->missing ? fmt::format("command {} missing required key {}", command.name, refused->key) : refused->problem;
        return fail(fmt::format("invalid args `{}` for command `{}`: {}", refused->key, command.name, reason));
    }
    if (!command.elsewhere.empty() && std::ranges::find(command.windows, call.window.label) == command.windows.end())
        return fail(std::string(command.elsewhere));
    return {};
}

}
