/*
 * Lets real programs connect to a port on the loopback address and checks whom accept() lets in.
 * Visitors are forked children, which show by staying or ending whether their line was closed. The
 * second case lowers the limit on descriptors around single calls, to see that a shortage puts a
 * visitor off and does not lose him.
 */
#include "platform/local_port.h"
#include "support/soon.h"
#include <arpa/inet.h>
#include <doctest/doctest.h>
#include <poll.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// A program of that user which comes to the port and stays, says no more, or has gone again.
enum class Manner : std::uint8_t { stays, only_listens, leaves };
// The parent only keeps the process number; the child does all the rest and leaves through _exit,
// so it never runs on into the tests. The destructor kills and collects it, whatever it was doing.
struct Visitor {
    Visitor(std::uint16_t port, uid_t user, Manner manner) : process(::fork()) {
        if (process) return;
        if (::setuid(user)) ::_exit(1);
        const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
        const sockaddr_in place{
            .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
        if (::connect(socket, reinterpret_cast<const sockaddr*>(&place), sizeof place)) ::_exit(1);
        // The port's side reads an end of data here, just as with a visitor who left, though this
        // one still waits for an answer.
        if (manner == Manner::only_listens) ::shutdown(socket, SHUT_WR);
        char answer;
        // recv blocks while the line is open and gives 0 when the other side closes it, so a
        // visitor who is sent away ends by himself.
        if (manner != Manner::leaves && ::recv(socket, &answer, 1, 0) > 0) ::pause();
        ::_exit(0);
    }
    ~Visitor() {
        ::kill(process, SIGKILL);
        ::waitpid(process, nullptr, 0);
    }
    bool has_left() const {
        siginfo_t end{};
        // WNOWAIT leaves the ended child for the destructor to collect. With WNOHANG the call also
        // succeeds when nothing has ended, and then si_pid stays 0.
        return !::waitid(P_PID, id_t(process), &end, WEXITED | WNOWAIT | WNOHANG) && end.si_pid;
    }
    const pid_t process;
};

}

TEST_CASE("a port of ours lets in the player's own programs, and sends away those of other users at once") {
    const files::File door = platform::open_local_port(4);
    const std::uint16_t port = platform::port_of(door);
    CHECK_FALSE(platform::accept(door).value());              // nobody came yet
    // Waits until a connection stands in the queue, so an empty answer afterwards means that the
    // visitor was turned away and not that he was late.
    const auto let_in = [&] {
        pollfd waiting{door.fd(), POLLIN, 0};
        REQUIRE(::poll(&waiting, 1, 60'000) == 1);
        return platform::accept(door).value();
    };
    for (const auto manner : {Manner::stays, Manner::only_listens}) {
        const Visitor own(port, ::getuid(), manner);
        CHECK(let_in());
    }
    {   // the system counts the lines of those who hung up as its own
        const Visitor gone(port, ::getuid(), Manner::leaves);
        // Without this wait accept() could meet the visitor while he is still there.
        REQUIRE(soon([&] { return gone.has_left(); }));
        CHECK_FALSE(let_in());
    }
    if (::getuid() != 0) return;                              // nobody else can become another user
    const Visitor other(port, 65'534, Manner::stays);
    CHECK_FALSE(let_in());
    CHECK(soon([&] { return other.has_left(); }));
}

TEST_CASE("a program that comes while the launcher has no free descriptor gets in once there is one") {
    const files::File door = platform::open_local_port(4), visitor(::socket(AF_INET, SOCK_STREAM, 0));
    const sockaddr_in place{.sin_family = AF_INET, .sin_port = htons(platform::port_of(door)),
                            .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    // The system completes the connection by itself and queues it, so this returns before anyone
    // calls accept().
    REQUIRE(::connect(visitor.fd(), reinterpret_cast<const sockaddr*>(&place), sizeof place) == 0);
    rlimit usual{};
    ::getrlimit(RLIMIT_NOFILE, &usual);
    // dup takes the lowest free number. The limit is one above the highest number allowed: if 7 is
    // next, a limit of 7 leaves no descriptor and 8 leaves one.
    const int next = ::dup(door.fd());
    ::close(next);
    for (const int free : {0, 1}) {                           // one is too few to ask whose program it is
        const rlimit low{rlim_t(next + free), usual.rlim_max};
        ::setrlimit(RLIMIT_NOFILE, &low);
        // The usual limit comes back before the checks, which may need descriptors themselves.
        const auto came = platform::accept(door);
        ::setrlimit(RLIMIT_NOFILE, &usual);
        // A shortage counts as nobody having come, not as an error, and the visitor stays for a
        // later call.
        REQUIRE(came);
        CHECK_FALSE(*came);
    }
    CHECK(platform::accept(door).value());
    platform::shut(door);
    // A port that was shut gives an error even when descriptors are short, where an open one gave
    // none. The second round also puts the usual limit back.
    for (const rlim_t most : {rlim_t(next), usual.rlim_cur}) {
        const rlimit now{most, usual.rlim_max};
        ::setrlimit(RLIMIT_NOFILE, &now);
        CHECK_FALSE(platform::accept(door));                  // nobody can come any more
    }
}
