#pragma once
#include "base/workers.h"
#include "files/files.h"
#include "shell/shell.h"
#include <atomic>
#include <semaphore>
#include <set>

namespace shell {

// The web view's player reads no scheme of the program's own. So videos reach it by a small web server that only this
// computer can ask, and only with a window's key: it passes each request on to the handler of their scheme, piece by
// piece, as if the window's page had asked.
class MediaPort {
public:
    explicit MediaPort(MediaHandler handler);                 // called from threads of the port's own
    ~MediaPort() { end(); }
    MediaPort(const MediaPort&) = delete;

    // What the window's page puts before "raradu-media/…". Nothing plays when the system refuses a port.
    std::string admit(const std::string& window);
    void forget(const std::string& window);                   // its key is worth nothing from now on
    void end();                                               // cuts all connections; the handler is not called again

private:
    void listen(std::stop_token stop);
    void serve(int connection);
    void answer(int connection);
    std::string window_of(std::string_view key);

    const MediaHandler handler;
    const files::File listener;
    const std::uint16_t port;
    std::atomic<bool> has_ended = false;
    std::mutex mutex;                                         // guards the two below
    std::map<std::string, std::string> windows;               // by key
    std::set<int> connections;
    std::counting_semaphore<16> seats{16};                    // the system lets all others wait
    std::optional<Workers> players{16};
    Worker door;
};

}
