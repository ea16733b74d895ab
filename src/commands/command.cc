/*
 * Reads a command's JSON arguments into the places prepared for them, then checks the calling
 * window, and words what is refused. Refusals that carry a status or details are packed into a
 * JSON text for the page.
 */
#include "commands/command.h"
#include <fmt/format.h>

namespace commands::detail {
namespace {

std::string reason(const Command& command, const json::Refusal& refused) {
    switch (refused.reason) {
        case json::Refusal::Reason::no_object:
            return fmt::format("command {} expected a value for key {} but the IPC call used a bytes payload", command.name, refused.key);
        case json::Refusal::Reason::missing: return fmt::format("command {} missing required key {}", command.name, refused.key);
        case json::Refusal::Reason::wrong: break;
    }
    return refused.problem;
}

}

Error told(Error refusal) {
    if (!refusal.status && refusal.details.empty()) return refusal;
    // Details that are no JSON object are replaced by an empty one. The keys below are set
    // afterwards and so win over details of the same name.
    auto document = json::read<json::Object>(refusal.details).value_or(json::Object());
    document["code"] = refusal.code;
    document["message"] = std::move(refusal.text);
    if (refusal.status) document["status"] = std::uint64_t(refusal.status);
    refusal.text = json::compact(json::Value(std::move(document)));
    return refusal;
}

Result<> admit(const Command& command, Invocation& call, std::span<void* const> wanted) {
    std::array<json::Argument, most_keys> arguments;
    // Key, type and target belong together by their index. There is room for each, as a row cannot
    // hold more than most_keys keys.
    for (std::size_t i = 0; i < wanted.size(); ++i) arguments[i] = {command.keys[i], command.types[i], wanted[i]};
    const auto refused = json::read_arguments(call.arguments, std::span(arguments).first(wanted.size()));
    // Only a wrong value gets the command's own sentence; a missing key is still named.
    if (refused && refused->reason == json::Refusal::Reason::wrong && !command.unknown.empty())
        return fail(std::string(command.unknown));
    if (refused)
        return fail(fmt::format("invalid args `{}` for command `{}`: {}", refused->key, command.name, reason(command, *refused)));
    // Who may call it at all is the gate's question.
    if (command.elsewhere.empty() || command.is_for(call.window.label)) return {};
    // Reached by a page that the gate let through just to be told this.
    return fail(std::string(command.elsewhere));
}

}
