/*
 * Sends each call to one of two single-threaded queues, where it passes the gate before it is
 * answered on the spot or handed to the task workers. Rows are found by name in a map filled once
 * by the constructor.
 */
#include "commands/dispatcher.h"
#include "commands/gate.h"
#include "commands/operations.h"
#include "shell/access.h"
#include <fmt/format.h>

namespace commands {
namespace {

bool is_operation(const shell::Call& call) { return call.command.starts_with("plugin:"); }

}

Dispatcher::Dispatcher(const States& states, std::span<const std::span<const Command>> tables) : states(states) {
    // The map holds views of the names and pointers to the rows, so the tables must outlive it.
    // The first row of a name stays, which gives the shell's operations precedence.
    for (auto& operation : shell_operations) commands.emplace(operation.name, &operation);
    for (auto table : tables)
        for (auto& command : table) commands.emplace(command.name, &command);
}

void Dispatcher::call(shell::Call call) {
    Workers& thread = is_operation(call) ? of_shell : in_order;
    thread.run([this, call = std::move(call)]() mutable {
        if (auto refused = admit(call); !refused) call.answer(std::unexpected(std::move(refused.error())));
        else start(std::move(call));
    });
}

const Command* Dispatcher::find(std::string_view name) const {
    const auto found = commands.find(name);
    return found == commands.end() ? nullptr : found->second;
}

Result<> Dispatcher::admit(const shell::Call& call) const {
    if (is_operation(call)) return shell::admit_operation(call.command, call.window);
    // Stands in for a name that no table has. It needs a sign-in, so a signed-out page hears about
    // that first, and start answers that the command is not found.
    static constexpr Command unknown = Command().in_chat();
    const Command* command = find(call.command);
    if (command_allowed(call.window, command ? *command : unknown, states.find<Account>())) return {};
    return fail("Sign in to Tolvu before using your library.");
}

void Dispatcher::start(shell::Call call) {
    const Command* command = find(call.command);
    if (!command) return call.answer(fail(fmt::format("Command {} not found", call.command)));
    if (command->run == Run::at_once) return call.answer(run(*command, call));
    tasks.run([this, command, call = std::move(call)] { call.answer(run(*command, call)); });
}

Answer Dispatcher::run(const Command& command, const shell::Call& call) const {
    const Window window{call.window};
    // The token reports a stop as soon as the destructor asks for one, which lets long tasks end
    // early.
    Invocation invocation{states, window, call.arguments, exit.get_token()};
    // An exception becomes an answer, so the page is not left waiting. It gets the row's sentence,
    // and the exception's text goes to stderr.
    try {
        return command.answer(command, invocation);
    } catch (const std::exception& broken) {
        fmt::print(stderr, "{} ended early: {}\n", command.name, broken.what());
        return fail(std::string(command.interrupted));
    }
}

}
