#include "platform/program_version.h"
#include "base/clock.h"
#include "platform/processes.h"
#include <sys/mman.h>
#include <thread>

namespace platform {

using namespace std::chrono_literals;

namespace {

// The system starts no file that is open for writing, and a program that another thread is just starting still holds
// all that are open here.
Result<Process> start(const Command& command) {
    for (const auto patience = steady_now() + 100ms;; std::this_thread::sleep_for(2ms))
        if (auto process = Process::start(command); process || steady_now() > patience) return process;
}

}

std::optional<std::string> version_of(const files::Path& program) {
    const files::File output(::memfd_create("version", MFD_CLOEXEC));
    // Each function that the program uses is looked for at once, not when it is called first.
    auto process = start({.program = program,
                          .arguments = {"--version"},
                          .environment = {{"LD_BIND_NOW", "1"}},
                          .output = output.fd()});
    if (!process) return std::nullopt;
    for (const auto patience = steady_now() + 10s; !process->has_ended(); std::this_thread::sleep_for(2ms))
        if (steady_now() > patience) return process->stop(), std::nullopt;
    if (process->exit_code() != 0) return std::nullopt;

    std::string said(64, '\0');
    said.resize(output.read_at(0, std::as_writable_bytes(std::span(said))).value_or(0));
    if (!said.ends_with('\n')) return std::nullopt;
    said.pop_back();
    return said;
}

}
