#include "app/instance.h"
#include "base/clock.h"
#include "base/digest.h"
#include "base/text.h"
#include "platform/local_port.h"
#include <cstring>
#include <fmt/format.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

namespace app {
namespace {

constexpr std::size_t largest_message = 65'536, secret_size = 64;

struct Name { sockaddr_un address{}; socklen_t size; };

// A socket of the system's own name space: it needs no file and goes with its process. Whoever can tell its name in
// advance can take it first, so each launcher makes one up and writes it into the lock file.
Name name_of(std::string_view secret) {
    Name name;
    name.address.sun_family = AF_UNIX;
    const std::string text = fmt::format("tolvu-launcher-{}", secret);
    std::memcpy(name.address.sun_path + 1, text.data(), text.size());
    name.size = offsetof(sockaddr_un, sun_path) + 1 + text.size();
    return name;
}

files::File new_socket() { return files::File(::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0)); }

void be_patient(const files::File& socket, int seconds) {
    const timeval limit{seconds, 0};
    setsockopt(socket.fd(), SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    setsockopt(socket.fd(), SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit);
}

// False when nobody took the arguments: the other launcher is about to end, or has not come far enough yet. Anyone on
// the machine may take the name when it is free again.
bool hand_over(const Name& name, const Arguments& arguments) {
    auto socket = new_socket();
    be_patient(socket, 10);
    if (::connect(socket.fd(), reinterpret_cast<const sockaddr*>(&name.address), name.size) != 0 ||
        !platform::is_own_program(socket))
        return false;
    std::string message;
    for (auto& argument : arguments) message += argument + '\0';
    if (message.size() > largest_message) message.clear();
    char taken;
    return ::send(socket.fd(), message.data(), message.size(), MSG_NOSIGNAL) == ssize_t(message.size()) &&
           ::recv(socket.fd(), &taken, 1, 0) == 1;
}

}

Result<Instance::Role> Instance::claim(const files::Path& folder, const Arguments& arguments) {
    const files::Path file = folder / "launcher.lock";
    auto opened = files::write_over(file);
    if (!opened) return fail("Could not create local app storage.");
    lock = std::move(*opened);
    ::fchmod(lock.fd(), 0600);
    for (auto patience = steady_now() + std::chrono::seconds(15); ::flock(lock.fd(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;) {
        const std::string secret = files::read_whole(file, secret_size).value_or("");
        // An earlier version, which the player left in the tray, has the folder's name.
        if (hand_over(name_of(secret), arguments) || hand_over(name_of(sha256_hex(folder.native())), arguments))
            return Role::handed_over;
        if (steady_now() > patience) return fail("Tolvu is running already, but does not answer.");
        ::usleep(50'000);
    }
    socket = new_socket();
    const std::string secret = random_hex_token();
    const Name name = name_of(secret);
    if (::bind(socket.fd(), reinterpret_cast<const sockaddr*>(&name.address), name.size) != 0 ||
        ::listen(socket.fd(), 16) != 0 || lock.write(bytes_of(secret)))
        socket = {};
    return Role::first;
}

void Instance::listen(Worker& thread, std::function<void(const Arguments&)> started) {
    if (!socket) return;
    thread.keep("tolvu-instance", [this, started = std::move(started)](std::stop_token stop) {
        std::stop_callback wake(stop, [this] { platform::shut(socket); });
        std::string message;
        while (const auto other = platform::accept(socket)) {
            if (!*other) continue;
            be_patient(*other, 2);
            message.resize(largest_message);
            const auto size = ::recv(other->fd(), message.data(), message.size(), 0);
            if (size < 0) continue;
            message.resize(size);
            Arguments arguments;
            for (auto argument : split(message, '\0')) arguments.emplace_back(argument);
            arguments.pop_back();                             // after the last separator
            ::send(other->fd(), "!", 1, MSG_NOSIGNAL);
            started(arguments);
        }
    }, std::chrono::milliseconds(100));
}

}
