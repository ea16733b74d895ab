#include "platform/local_port.h"
#include "support/soon.h"
#include <arpa/inet.h>
#include <doctest/doctest.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// A program of that user which comes to the port and stays, or has gone again.
struct Visitor {
    Visitor(std::uint16_t port, uid_t user, bool stays) : process(::fork()) {
        if (process) return;
        if (::setuid(user)) ::_exit(1);
        const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
        const sockaddr_in place{
            .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
        if (::connect(socket, reinterpret_cast<const sockaddr*>(&place), sizeof place)) ::_exit(1);
        if (stays) ::pause();
        ::_exit(0);
    }
    ~Visitor() {
        ::kill(process, SIGKILL);
        ::waitpid(process, nullptr, 0);
    }
    bool has_left() const { siginfo_t end{}; return !::waitid(P_PID, id_t(process), &end, WEXITED | WNOWAIT); }
    const pid_t process;
};

}

TEST_CASE("a port of ours knows the player's own programs from those of other users") {
    const files::File door = platform::open_local_port(4);
    const std::uint16_t port = platform::port_of(door);
    const auto let_in = [&] {
        files::File visitor;
        CHECK(soon([&] { return bool(visitor = files::File(::accept4(door.fd(), nullptr, nullptr, SOCK_CLOEXEC))); }));
        return visitor;
    };
    {
        const Visitor own(port, ::getuid(), true);
        CHECK(platform::is_own_program(let_in().fd()));
    }
    {   // the system counts the lines of those who hung up as its own
        const Visitor gone(port, ::getuid(), false);
        REQUIRE(gone.has_left());
        CHECK_FALSE(platform::is_own_program(let_in().fd()));
    }
    if (::getuid() != 0) return;                              // nobody else can become another user
    const Visitor other(port, 65'534, true);
    CHECK_FALSE(platform::is_own_program(let_in().fd()));
}
