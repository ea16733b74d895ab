#include "platform/output_log.h"
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/wait.h>
#include <unistd.h>
extern "C" {                                                  // which the header forgets
#include <sys/pidfd.h>
}

namespace platform {

OutputLog::OutputLog(files::File log, std::uint64_t most) : file(std::move(log)), room(most) {
    if (auto made = files::make_pipe()) pipe = std::move(*made);
}

void OutputLog::connect(Command& command) const { command.output = command.errors = pipe.to.fd(); }

// Leaves it to others to take note of that.
static bool has_ended(pid_t child) {
    siginfo_t end{};
    return ::waitid(P_PID, id_t(child), &end, WEXITED | WNOHANG | WNOWAIT) != 0 || end.si_pid == child;
}

void OutputLog::follow(const Process& program, const std::stop_token& stop) {
    constexpr int patience = 500;                             // milliseconds, in which a request to stop is noticed
    const pid_t child = pid_t(program.id().pid);
    const files::File end(::pidfd_open(child, 0));            // only wakes sooner: there may be no free descriptor
    pollfd waiting[] = {{pipe.from.fd(), POLLIN, 0}, {end.fd(), POLLIN, 0}};
    while (!has_ended(child)) {
        if (::poll(waiting, 2, patience) == 0 && stop.stop_requested()) break;
        if (waiting[0].revents) pass_on();
    }
    int left = 0;                                             // what it said last
    ::ioctl(pipe.from.fd(), FIONREAD, &left);
    for (std::size_t passed = 1; left > 0 && passed > 0; left -= int(passed)) passed = pass_on();
}

std::size_t OutputLog::pass_on() {
    std::array<std::byte, 4096> piece;
    const auto count = ::read(pipe.from.fd(), piece.data(), piece.size());
    if (count <= 0) return 0;
    const auto kept = std::min(std::uint64_t(count), room);
    (void)file.write(std::span(piece).first(kept));
    room -= kept;
    return std::size_t(count);
}

}
