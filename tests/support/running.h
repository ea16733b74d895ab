#pragma once
#include "platform/processes.h"
#include "support/folder.h"
#include "support/soon.h"

// A program whose arguments can be read: the system tells them a moment after its start.
inline platform::Process run_program(platform::Command command) {
    auto process = platform::Process::start(command).value();
    soon([&] { return !text_in("/proc/" + std::to_string(process.id().pid) + "/cmdline").empty(); });
    return process;
}
