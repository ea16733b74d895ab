#pragma once
#include "files/files.h"
#include "net/client.h"
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <set>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <thread>

// A small web server on the loopback address, for tests and for trying the launcher without its service.
namespace support {

// Signs certificates for every host that it is asked for.
class Authority {
public:
    Authority();                                              // a new one
    Authority(std::string_view certificate, std::string_view key);            // one that was kept, as PEM texts
    std::string certificate() const;
    std::string key() const;

private:
    friend class WebServer;
    struct Inside;
    std::shared_ptr<Inside> inside;
};

struct Asked {
    std::string method, host, path, query;                    // the path as it came, without the query
    net::Headers headers;
    std::string body;
    std::string header(std::string_view name) const;          // empty when missing
    std::string field(std::string_view name) const;           // of the query, or of a form in the body
};

struct Reply {
    // What goes wrong: no answer; no answer and the line is cut; the body breaks off in the middle; it stops coming
    // there; it comes byte by byte; or the body is all that is sent, without a head.
    enum class Fault : std::uint8_t { none, silent, hangs_up, cut_off, stalls, trickles, headless };

    int status = 200;
    std::string body = {};
    net::Headers headers = {};                                // a "Content-Length" here stands in place of the true one
    Fault fault = Fault::none;
    std::size_t pace = 0;                                     // bytes a second; 0 is as fast as it goes
};

// The whole content, or the range that was asked for.
Reply file_reply(const Asked& asked, std::string content, std::string type = "application/octet-stream");

// Speaks TLS and plain HTTP on the same port, whichever the caller begins with.
class WebServer {
public:
    using Handler = std::function<Reply(const Asked&)>;       // called by many threads at once
    // Port 0 takes a free one. Throws std::system_error when the port is taken.
    WebServer(Authority authority, std::uint16_t port, Handler handler);
    ~WebServer();
    std::uint16_t port() const { return own_port; }

    // Held by all threads that answer a caller. Whoever copies this process takes it first: locks of the TLS library that
    // another thread holds at that moment would stay taken in the copy.
    static inline std::shared_mutex answering;

private:
    struct Line;
    void accept();
    void serve(Line& line);

    const Authority authority;
    const Handler handler;
    int listener = -1;
    std::uint16_t own_port = 0;
    std::mutex mutex;
    std::condition_variable all_closed;
    std::set<int> open;
    std::thread accepting;
};

// A line to a port of this machine; nothing when nobody listens there.
files::File connect_to(std::uint16_t port);
// Sends bytes to a port of this machine, and answers all that comes back until the other side hangs up.
std::string exchange(std::uint16_t port, std::string_view bytes);
// What a browser does with an address of this machine.
std::string browse(std::string_view address);

}
